#include "base/token_eid/admin/pin_steps.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/login/pin_tries.h"
#include "pinui/ui_pin_params.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/session.h"
#include "token/require.h"

namespace eid {

void RequireValuesOrGui(const CCardAccess& card, bool hasValues)
{
    Require(hasValues || !card.HasException(CKF_EX_NO_GUI), CKR_ARGUMENTS_BAD, "GUI is not enabled (CKF_EX_NO_GUI)!\n");
}

CK_STATE GetEffectiveState(const CCardAccess& card, const CP11Session& session)
{
    const CK_STATE state = session.GetULong(SESSION_A_STATE);
    if (state != CKS_RW_PUBLIC_SESSION || !card.HasException(CKF_EX_SO_EMULATION))
        return state;
    LogPrint(LOG_INFO, "SO session state emulation active!\n");
    return CKS_RW_SO_FUNCTIONS;
}

BKMD_PIN_INFO RequirePinEntry(CCardAccess& card, uint32_t role, bool refresh)
{
    const BKMD_PIN_INFO* entry = card.getRoleInfo(role, BK_MD_PIN_TYPE_OWNER_PIN, refresh);
    Require(entry != nullptr, CKR_DEVICE_ERROR, "User role(PIN) not found !\n");
    return *entry;
}

void LogPinState(const char* who, bool isSet)
{
    LogPrint(LOG_INFO, "%s role(PIN) is %s initialized !\n", who, isSet ? "already" : "not");
}

void Unblock(CCardAccess& card, uint32_t presentedRole, const CSecureBytes& presented, int triesBefore,
             const BKMD_PIN_INFO& target, const CSecureBytes& fresh)
{
    int tries = kTriesNotReported;
    const BKMD_RESULT result = BKMD_Unblock(card.GetContext(), presentedRole, BKMD_AUTHENTICATION_PIN, presented.data(),
                                            presented.size(), target.roleMask, BKMD_AUTHENTICATION_PIN, fresh.data(),
                                            fresh.size(), target.tryLimit, &tries, false);
    RequireSuccess(result, "BKMD_Unblock", GetChangeFailure(tries, triesBefore));
}

void SetFirstUserPin(const pin_parts& parts, const BKMD_PIN_INFO& user, CSecureBytes pin)
{
    if (pin.empty()) {
        const uint64_t operation = UI_PIN_PP_OP_INITIALIZE | UI_PIN_PP_TYPE_PIN;
        pin = parts.dialogs.Ask({operation, nullptr, &user, parts.dialogs.HasPinPad()}).fresh;
    }
    if (pin.empty()) // the PIN pad has set it
        return;
    // No value is checked, so none can be wrong or blocked.
    const CK_RV failure =
        GetFailureOf([&] { Unblock(parts.card, BK_MD_ROLE_USER, pin, kTriesNotReported, user, pin); });
    Require(failure == CKR_OK, failure == CKR_PIN_LEN_RANGE ? failure : CKR_DEVICE_ERROR);
}

void ForgetStaticInfo(CCardAccess& card) { card.GetContext().info.staticValid = false; }

void RunKeepingFlags(const pin_parts& parts, const std::function<void()>& steps)
{
    const CK_RV failure = GetFailureOf(steps);
    // A card can take whoever has proved a PIN to change one for authenticated, and would stay open to every program.
    // Where nobody can have proved one, an authentication is another program's, and stays.
    const bool mayHaveProved =
        failure != CKR_FUNCTION_CANCELED && failure != CKR_PIN_INCORRECT && failure != CKR_PIN_LOCKED;
    if (mayHaveProved && BKMD_Deauthenticate(parts.card.GetContext(), BK_MD_ROLE_ALL) != 0)
        (void)BKMD_Deauthenticate(parts.card.GetContext(), BK_MD_ROLE_ALL); // one refusal is not the card's last word
    if (failure == CKR_OK)
        return;
    GetFailureOf([&] {
        // The card can have set a PIN although its answer was lost.
        parts.card.ReadInfo(BK_MD_INFO_TYPE_STATIC_INFO);
        parts.login.updateTokenPinInfo();
    });
    throw CP11Exception(failure);
}

} // namespace eid
