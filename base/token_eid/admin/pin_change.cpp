/// C_SetPIN: changes the PIN of the user or the administrator, or sets a user's PIN that never was.
#include "base/token_eid/admin/pin_administration.h"
#include "base/token_eid/admin/pin_steps.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/login/pin_tries.h"
#include "pinui/ui_pin_params.h"
#include "token/card_token.h"
#include "token/pins/pin_arguments.h"
#include "token/pins/pin_flags.h"
#include "token/require.h"
#include "token/session_rules.h"

namespace eid {

namespace {

/// The PIN that a session in this state changes.
BKMD_PIN_INFO ChoosePin(const pin_parts& parts, CK_STATE state)
{
    const auto requireUnlocked = [&](CK_FLAGS locked) {
        CheckPinFlags(parts.token, parts.login, [&](CK_FLAGS flags) { Require(!(flags & locked), CKR_PIN_LOCKED); });
    };
    if (state == CKS_RW_SO_FUNCTIONS) {
        const uint32_t role = parts.card.FindAdminRole(true);
        requireUnlocked(CKF_SO_PIN_LOCKED);
        return RequirePinEntry(parts.card, role, false);
    }
    Require(state == CKS_RW_PUBLIC_SESSION || state == CKS_RW_USER_FUNCTIONS, CKR_SESSION_READ_ONLY);
    requireUnlocked(CKF_USER_PIN_LOCKED);
    return RequirePinEntry(parts.card, BK_MD_ROLE_USER, true);
}

void ChangePin(const pin_parts& parts, const BKMD_PIN_INFO& pin, bool isOfficer, pin_answer values)
{
    if (values.current.empty() || values.fresh.empty()) {
        const uint64_t type = isOfficer ? UI_PIN_PP_TYPE_PUK : UI_PIN_PP_TYPE_PIN;
        values = parts.dialogs.Ask({UI_PIN_PP_OP_CHANGE | type, &pin, &pin, parts.dialogs.HasPinPad()});
    }
    if (values.current.empty() || values.fresh.empty()) // the PIN pad has changed it
        return;
    int tries = kTriesNotReported;
    const BKMD_RESULT result = BKMD_ChangeAuthenticator(
        parts.card.GetContext(), pin.roleMask, BKMD_AUTHENTICATION_PIN, values.current.data(), values.current.size(),
        values.fresh.data(), values.fresh.size(), pin.tryLimit, &tries, false);
    RequireSuccess(result, "BKMD_ChangeAuthenticator", GetChangeFailure(tries, static_cast<int>(pin.triesLeft)));
}

/// Tells other programs of the change. The administrator may lack the right to do so.
void RaisePinCounter(CCardAccess& card, bool isOfficer)
{
    if (BKMD_OperationChangeCache(card.GetContext(), BK_MD_OPERATION_CHANGE_CACHE_PIN) != 0)
        LogPrint(isOfficer ? LOG_WARNING : LOG_ERROR, "BKMD_OperationChangeCache function call failed.\n");
}

/// The card has its new PIN: whatever fails from here on, the old one must not stay held. The failures are only logged:
/// told of one, the holder would go on with the old PIN, and lose its tries.
void FinishChange(const pin_parts& parts, bool wasSet, bool isOfficer)
{
    const bool wasLoggedIn = parts.login.IsLoggedIn();
    if (wasSet)
        RaisePinCounter(parts.card, isOfficer);
    else
        ForgetStaticInfo(parts.card);
    GetFailureOf([&] { parts.login.EndLogin(); });
    if (wasLoggedIn)
        GetFailureOf([&] { parts.login.MakeSessionsPublic(); });
    GetFailureOf([&] { parts.login.updateTokenPinInfo(); });
    GetFailureOf([&] { parts.card.tokenCacheSynchronize(BK_MD_OPERATION_CHANGE_CACHE_PIN); });
}

void SetPin(const pin_parts& parts, CK_SESSION_HANDLE hSession, const pin_answer& values)
{
    RequireValuesOrGui(parts.card, !values.current.empty() && !values.fresh.empty());
    const CK_STATE state = GetEffectiveState(parts.card, *parts.token.GetSession(hSession));
    const bool isOfficer = state == CKS_RW_SO_FUNCTIONS;
    const BKMD_PIN_INFO pin = ChoosePin(parts, state);
    const bool isSet = isOfficer || !pin.notInitialised;
    LogPinState("User", isSet);
    RunKeepingFlags(parts, [&] {
        if (isSet)
            ChangePin(parts, pin, isOfficer, values);
        else
            SetFirstUserPin(parts, pin, values.fresh);
        FinishChange(parts, isSet, isOfficer);
    });
}

} // namespace

void CPinAdministration::SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen,
                                CK_UTF8CHAR_PTR pNewPin, CK_ULONG ulNewLen)
{
    const auto work = [&] {
        const CCardLock lock = m_parts.card.Lock();
        SetPin(m_parts, hSession, {CopyPinArgument(pOldPin, ulOldLen), CopyPinArgument(pNewPin, ulNewLen)});
    };
    m_parts.token.runOperation(__func__, work, hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}

} // namespace eid
