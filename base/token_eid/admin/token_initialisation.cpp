/// C_InitToken: empties a card that allows it, and sets or checks the administrator's PIN.
#include "base/token_eid/admin/pin_administration.h"
#include "base/token_eid/admin/pin_steps.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/login/authenticator_worker.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/store/object_store.h"
#include "pinui/ui_pin_params.h"
#include "token/card_token.h"
#include "token/pins/pin_arguments.h"
#include "token/require.h"
#include "token/session_rules.h"

namespace eid {

namespace {

BKMD_PIN_INFO RequireAdminEntry(CCardAccess& card)
{
    const BKMD_PIN_INFO* entry = card.getRoleInfo(card.FindAdminRole(true), BK_MD_PIN_TYPE_OWNER_PIN, false);
    LogPrint(entry != nullptr ? LOG_INFO : LOG_ERROR, "Admin role(PIN) %sfound !\n", entry != nullptr ? "" : "not ");
    Require(entry != nullptr, CKR_DEVICE_ERROR);
    return *entry;
}

/// Open sessions must not go on showing the login and the objects of the card's last holder.
void ReloadObjects(const pin_parts& parts)
{
    if (parts.token.GetSessions().GetCount() == 0)
        return;
    CCleanUp cleanUp;
    cleanUp.Run([&] { parts.store.Release(); });
    cleanUp.Run([&] { parts.store.Build(); });
    cleanUp.Run([&] { parts.login.MakeSessionsPublic(); });
    cleanUp.ReportFirstFailure();
}

void Recycle(const pin_parts& parts)
{
    RequireSuccess(BKMD_FreeNonAuthenticated(parts.card.GetContext()), "BKMD_FreeNonAuthenticated");
    LogPrint(LOG_INFO, "Card was successfully recycled!\n");
    parts.login.ForgetLogin();
    ReloadObjects(parts);
    parts.card.ReadInfo(BK_MD_INFO_TYPE_STATIC_INFO); // no PIN is set any longer
}

void SetAdminPin(const pin_parts& parts, const BKMD_PIN_INFO& admin, bool recycles, CSecureBytes pin)
{
    // The PIN pad sets the PIN itself, so the card must be ready. A dialog can be cancelled before anything is lost.
    const bool hasPinPad = parts.dialogs.HasPinPad();
    if (recycles && hasPinPad)
        Recycle(parts);
    if (pin.empty())
        pin = parts.dialogs.Ask({UI_PIN_PP_OP_INITIALIZE | UI_PIN_PP_TYPE_PUK, nullptr, &admin, hasPinPad}).fresh;
    if (recycles && !hasPinPad)
        Recycle(parts);

    if (!pin.empty())
        Unblock(parts.card, admin.roleMask, pin, static_cast<int>(admin.triesLeft), admin, pin);
    ForgetStaticInfo(parts.card);
    parts.card.tokenCacheSynchronize(kAllCacheCounters);
    parts.card.updateTokenMemoryInfo();
}

/// Nothing after an entry on the PIN pad, whose session PIN must not pass for a login.
CSecureBytes AskForAdminPin(const pin_parts& parts, const BKMD_PIN_INFO& admin)
{
    CTokenAuthenticator& authenticator = parts.login.GetAuthenticator();
    const CTokenAuthenticator before = authenticator;
    CSecureBytes pin;
    const CK_RV failure = GetFailureOf([&] {
        const pin_question question{UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PUK, &admin, nullptr,
                                    parts.dialogs.HasPinPad()};
        pin = parts.dialogs.Ask(question).current;
        if (pin.empty())
            authenticator.DeAuthenticate();
    });
    authenticator = before;
    Require(failure == CKR_OK, failure);
    return pin;
}

void ProveAdminPin(const pin_parts& parts, const BKMD_PIN_INFO& admin, CSecureBytes pin)
{
    if (pin.empty())
        pin = AskForAdminPin(parts, admin);
    if (pin.empty())
        return;
    CTokenAuthenticator authenticator(&parts.token, parts.card);
    authenticator.Init(admin.roleMask, pin.data(), pin.size());
    const CAuthenticatorWorker verification(authenticator, true, false);
    authenticator.Clear(); // so that the worker deauthenticates every role
}

void InitialiseToken(const pin_parts& parts, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    const CCardLock lock = parts.card.Lock();
    const bool recycles = parts.token.GetULong(CKA_EID_TOKEN_NO_AUTH_RECYCLING) != 0;
    LogPrint(LOG_INFO, "CKA_EID_TOKEN_NO_AUTH_RECYCLING = %d\n", recycles);
    const CSecureBytes pin = CopyPinArgument(pPin, ulPinLen);
    RequireValuesOrGui(parts.card, !pin.empty());
    Require(parts.token.GetSessions().GetCount() == 0 || parts.card.HasException(CKF_EX_INIT_WITH_SESSIONS),
            CKR_SESSION_EXISTS);

    const BKMD_PIN_INFO admin = RequireAdminEntry(parts.card);
    const bool isSet = !recycles && !admin.notInitialised;
    LogPinState("Admin", isSet);
    RunKeepingFlags(parts, [&] {
        if (isSet)
            ProveAdminPin(parts, admin, pin);
        else
            SetAdminPin(parts, admin, recycles, pin);
        parts.login.updateTokenPinInfo();
    });
}

} // namespace

void CPinAdministration::InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    // Its entry line names the base class.
    LogEnter("CP11Token::InitToken(%p,0x%.8lx,%p)\n", pPin, ulPinLen, pLabel);
    m_parts.token.NoteWork();
    CK_RV failure = GetFailureOf([&] { InitialiseToken(m_parts, pPin, ulPinLen); });
    if (failure == CKR_OK)
        return LogLeave("CP11Token_eiD::InitToken( )\n");
    if (m_parts.card.isCardRemoved(failure))
        failure = CKR_DEVICE_REMOVED;
    LogLeaveAt(LOG_EXCEPTION, kBracketFailure, "CP11Token_eiD::InitToken", failure, GetCkrName(failure));
    throw CP11Exception(failure);
}

} // namespace eid
