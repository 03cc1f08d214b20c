/*
 * Gives the PIN operations their common frame. An operation holds the card's lock as a member,
 * along with the manager and wrapper that its dialogs use, and RunToEnd runs its steps and
 * refreshes the token's PIN flags whether they succeed or fail.
 */
#include "token_ias/admin/pin_operation.h"

#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/session_rules.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/login_state.h"

CPinOperation::CPinOperation(const pin_parts& parts, CUIToken* verifier)
    : pin_parts(parts), manager(verifier != nullptr ? CUIPinManager(verifier) : CUIPinManager()),
      wrapper(card.MakeDialogWrapper()), m_lock(card.Lock())
{
    // Runs after the members are set up, so the card is already locked.
    login.deauthenticateSigPin();
}

void CPinOperation::RunToEnd(const std::function<void()>& steps)
{
    const auto refreshFlags = [&] { GetFailureOf([&] { login.updateTokenPinInfo(); }); };
    RunReported(steps, [&](CK_RV) { refreshFlags(); });
    refreshFlags();
    manager.Clear();
}

CK_STATE CPinOperation::GetSessionState(CK_SESSION_HANDLE hSession) const
{
    const CK_STATE state = token.GetSession(hSession)->GetULong(SESSION_A_STATE);
    // Only a read/write public session can be raised to a security officer's by the card's
    // emulation flag; other states are returned as they are.
    if (state != CKS_RW_PUBLIC_SESSION || !card.HasException(CKF_EX_SO_EMULATION))
        return state;
    LogPrint(LOG_INFO, "SO session state emulation active!\n");
    return CKS_RW_SO_FUNCTIONS;
}

unsigned long CPinOperation::PrepareDialog(unsigned long role)
{
    return (IsSignatureRole(role) ? MD_PIN_FLAG_SIGNATURE : 0) | dialogs.AttachPinPad(manager);
}

CSecureBytes CPinOperation::AskForNewPin(unsigned long role, unsigned long flags)
{
    RequireDialog(dialogs.ChangeAuthenticator(&manager, role, flags, nullptr, nullptr));
    return GetDialogValue(manager, UI_PIN_PP_VALUE_NEW);
}

void CPinOperation::EndLogin(bool hadLoggedInSessions)
{
    CCleanUp cleanUp;
    cleanUp.Run([&] { login.EndLogin(false); });
    if (hadLoggedInSessions)
        cleanUp.Run([&] { ShowLoggedOut(*this); });
    cleanUp.ReportFirstFailure();
}

void CPinOperation::NoteNewPin(unsigned long role)
{
    // Only this role's PIN touches the cache and the noted refusals, which would otherwise still
    // speak of the old PIN.
    if (role != ROLE_3)
        return;
    login.GetPinCache().clearPinCache();
    login.ForgetRefusedSignaturePins();
}
