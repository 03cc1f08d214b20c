/// C_InitPIN: sets a user's PIN that never was, or unblocks it.
#include "base/token_eid/admin/pin_administration.h"
#include "base/token_eid/admin/pin_steps.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/login/pin_tries.h"
#include "pinui/ui_pin_params.h"
#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/pin_arguments.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"

namespace eid {

namespace {

/// Null on a card without one, unless the user's PIN is blocked, which nothing could mend then.
const BKMD_PIN_INFO* FindAdminEntry(CCardAccess& card, const BKMD_PIN_INFO& user)
{
    const BKMD_PIN_INFO* admin = card.getRoleInfo(card.FindAdminRole(), BK_MD_PIN_TYPE_OWNER_PIN, false);
    if (admin != nullptr) {
        LogPinState("Admin", !admin->notInitialised);
        return admin;
    }
    LogPrint(user.triesLeft == 0 ? LOG_ERROR : LOG_WARNING, "Admin role(PIN) not found !\n");
    Require(user.triesLeft != 0, CKR_PIN_LOCKED);
    return nullptr;
}

void UnblockUser(CCardAccess& card, const BKMD_PIN_INFO& user, const BKMD_PIN_INFO* admin, const pin_answer& values)
{
    if (admin != nullptr)
        Unblock(card, admin->roleMask, values.current, static_cast<int>(admin->triesLeft), user, values.fresh);
    else
        Unblock(card, BK_MD_ROLE_USER, values.current, kTriesNotReported, user, values.fresh);
}

void UnblockByDialog(const pin_parts& parts, const BKMD_PIN_INFO& user, const BKMD_PIN_INFO* admin)
{
    const BKMD_PIN_INFO* checked = admin != nullptr && !admin->notInitialised ? admin : nullptr;
    const pin_answer answer =
        parts.dialogs.Ask({UI_PIN_PP_OP_UNBLOCK | UI_PIN_PP_TYPE_PIN, checked, &user, parts.dialogs.HasPinPad()});
    if (!answer.fresh.empty())
        UnblockUser(parts.card, user, admin, answer);
}

/// With the PIN that the security officer's login has left in the session.
void UnblockByLogin(const pin_parts& parts, const CP11Session& session, const BKMD_PIN_INFO& user,
                    const BKMD_PIN_INFO& admin, const CSecureBytes& pin)
{
    CK_ULONG length = 0;
    const uint8_t* encrypted = session.GetEncryptedPin(&length);
    const pin_answer values{DecryptPin(encrypted, length), pin};
    Require(!values.current.empty(), CKR_GENERAL_ERROR);
    parts.login.GetAuthenticator().RequireNoPinChange(admin);

    const CK_RV failure = GetFailureOf([&] { UnblockUser(parts.card, user, &admin, values); });
    if (failure == CKR_PIN_INCORRECT || failure == CKR_PIN_LOCKED) {
        // Another program has changed it. Sent again and again, it would block the administrator's PIN for good.
        parts.login.ForgetLogin();
        GetFailureOf([&] { parts.login.ShowLoggedOut(); });
    }
    Require(failure == CKR_OK, failure);
}

void InitialisePin(const pin_parts& parts, CK_SESSION_HANDLE hSession, const CSecureBytes& pin)
{
    RequireValuesOrGui(parts.card, !pin.empty());
    const CP11Session& session = *parts.token.GetSession(hSession);
    const CK_STATE state = GetEffectiveState(parts.card, session);
    const BKMD_PIN_INFO user = RequirePinEntry(parts.card, BK_MD_ROLE_USER, true);
    LogPinState("User", !user.notInitialised);
    const BKMD_PIN_INFO* admin = FindAdminEntry(parts.card, user);
    if (admin != nullptr && !admin->notInitialised && !user.notInitialised)
        Require(state == CKS_RW_SO_FUNCTIONS, CKR_USER_NOT_LOGGED_IN, kInvalidSessionState, hSession, state);

    RunKeepingFlags(parts, [&] {
        if (user.notInitialised)
            SetFirstUserPin(parts, user, pin);
        else if (pin.empty())
            UnblockByDialog(parts, user, admin);
        else if (admin != nullptr)
            UnblockByLogin(parts, session, user, *admin, pin);
        else
            UnblockUser(parts.card, user, nullptr, {pin, pin});
        // The card has the new PIN, and keeps it when something fails from here on.
        if (!user.notInitialised) // Other programs may hold the old one.
            GetFailureOf([&] { parts.card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_PIN); });
        ForgetStaticInfo(parts.card);
        GetFailureOf([&] { parts.login.updateTokenPinInfo(); });
    });
}

} // namespace

void CPinAdministration::InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    const auto work = [&] {
        const CCardLock lock = m_parts.card.Lock();
        InitialisePin(m_parts, hSession, CopyPinArgument(pPin, ulPinLen));
    };
    m_parts.token.runOperation(__func__, work, hSession, pPin, ulPinLen);
}

} // namespace eid
