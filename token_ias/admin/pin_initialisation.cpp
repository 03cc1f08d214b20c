#include "token_ias/admin/pin_initialisation.h"

#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"
#include "token_ias/admin/pin_administration.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/login/login_state.h"
#include "token_ias/variant/pin_changes.h"

CPinInitialisation::CPinInitialisation(const pin_parts& parts, CK_SESSION_HANDLE hSession, const CK_UTF8CHAR* pPin,
                                       CK_ULONG ulPinLen)
    : CPinOperation(parts, &parts.dialogs), session(hSession), role(std::max(GetSelectedRole(token), ROLE_USER)),
      newPin(CopyPinArgument(pPin, ulPinLen))
{}

void CPinInitialisation::Run()
{
    Require(dialogs.IsGuiEnabled() || !newPin.empty() || dialogs.HasPinPad(), CKR_ARGUMENTS_BAD);
    const CK_STATE state = GetSessionState(session);
    isAdminPinSet = IsPinSet(wrapper, ROLE_ADMIN);
    const bool isPinSet = IsPinSet(wrapper, role, CKR_USER_TYPE_INVALID);
    adminPinState = GetPinState(wrapper, ROLE_ADMIN);
    if (isAdminPinSet && isPinSet)
        checkRight(state);

    if (!newPin.empty())
        Require(adminPinState.isChanged, CKR_PIN_EXPIRED);
    else if (isPinSet)
        askForUnblocking();
    else
        askForFirstPin(*this, PrepareDialog(role));

    if (newPin.empty()) // only a PIN pad sets the PIN by itself
        Require(dialogs.HasPinPad(), CKR_FUNCTION_FAILED);
    else if (isPinSet)
        unblockPin(*this);
    else
        writeFirstPin(*this);
    NoteNewPin(role);
}

void CPinInitialisation::checkRight(CK_STATE state)
{
    if (state == CKS_RW_SO_FUNCTIONS)
        return;
    LogPrint(LOG_ERROR, kInvalidSessionState, session, state);
    Require(wrapper.MS3DesStatus(), CKR_USER_NOT_LOGGED_IN);
}

void CPinInitialisation::AskForFirstPin(unsigned long flags)
{
    // A PIN pad sends the command itself, and only its entry for unblocking puts the unblocking PIN into it.
    const bool needsUnblockingPin = dialogs.HasPinPad() && !(flags & MD_PIN_FLAG_NOT_INITIALIZED);
    if (needsUnblockingPin && IsUnblockingPinSet(wrapper, role))
        askForUnblocking();
    else
        newPin = AskForNewPin(role, flags);
}

void CPinInitialisation::askForUnblocking()
{
    const unsigned long byAdminKey = wrapper.MS3DesStatus() ? MD_PIN_FLAG_ANY_UNBLOCK_STATE : 0;
    if (!dialogs.HasPinPad())
        attachUnblockingVerifier();
    RequireDialog(dialogs.UnblockAuthenticator(&manager, role, PrepareDialog(role) | byAdminKey, nullptr, nullptr));
    m_enteredUnblockingPin = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
    newPin = GetDialogValue(manager, UI_PIN_PP_VALUE_NEW);
}

void CPinInitialisation::attachUnblockingVerifier()
{
    const unsigned long unblockingRole = GetUnblockingRole(wrapper, role);
    const std::optional<pin_state> state = FindPinState(wrapper, unblockingRole);
    // To check a PIN whose first change is due would open a second dialog; the change comes after this one.
    if (state && state->isChanged)
        manager.InitInterface(&dialogs, unblockingRole);
    else
        manager.SetToken(nullptr);
}

CSecureBytes CPinInitialisation::GetUnblockingPin()
{
    if (!isAdminPinSet)
        return {};
    if (m_enteredUnblockingPin)
        return *m_enteredUnblockingPin;

    CTokenAuthenticator& held = login.GetAuthenticator();
    if (held.GetRole() != ROLE_ADMIN)
        return {};
    held.RequireNotRefused();
    if (role != ROLE_USER) {
        // Where another PIN unblocks this one, the security officer's would only spend that PIN's tries.
        const bool serves = held.HasPin() && !held.IsSessionPin() && GetUnblockingRole(wrapper, role) == ROLE_ADMIN;
        return serves ? held.GetPin() : CSecureBytes();
    }
    CK_ULONG length = 0;
    const uint8_t* encrypted = token.GetSession(session)->GetEncryptedPin(&length);
    CSecureBytes pin = DecryptPin(encrypted, length);
    Require(length == 0 || !pin.empty(), CKR_GENERAL_ERROR, "PUK decryption failed!\n");
    return pin;
}

void CPinInitialisation::Unblock(const CSecureBytes& unblockingPin)
{
    Require(!unblockingPin.empty(), CKR_USER_NOT_LOGGED_IN);
    const std::optional<pin_state> before = FindPinState(wrapper, GetUnblockingRole(wrapper, role));
    uint8_t triesLeft = kTriesNotReported;
    const bool isDone = wrapper.UnblockRolePin(role, unblockingPin.data(), unblockingPin.size(), newPin.data(),
                                               newPin.size(), &triesLeft);
    const unsigned long error = wrapper.GetLastError();
    if (before && !before->isChanged)
        cleanUpAfterFirstChange();
    if (isDone) {
        if (!before || before->isChanged) // else the wrapper has told them of that change
            tellOtherPrograms(unblockingPin);
        return;
    }
    const CK_RV failure = GetPinChangeFailure(error, triesLeft, adminPinState.triesLeft);
    const bool isRefused = failure == CKR_PIN_INCORRECT || (failure == CKR_PIN_LOCKED && error == kScardWrongChv);
    if (isRefused && !m_enteredUnblockingPin) // The PIN of the login has been changed since.
        login.GetAuthenticator().NoteRefusal(failure);
    throw CP11Exception(failure);
}

/// They may hold the old PIN. Only somebody who is authenticated can raise the card's PIN counter, and the unblocking
/// PIN has just proved to be right.
void CPinInitialisation::tellOtherPrograms(const CSecureBytes& unblockingPin)
{
    GetFailureOf([&] {
        CTokenAuthenticator authenticator(&token, card);
        const unsigned long unblockingRole = GetUnblockingRole(wrapper, role);
        Require(authenticator.Init(unblockingRole, unblockingPin.data(), unblockingPin.size(), false),
                CKR_GENERAL_ERROR);
        const CAuthenticatorWorker verification(authenticator, true);
        card.TellOfChangedPin();
    });
}

/// The wrapper has had the unblocking PIN changed: that leaves it verified, and raises the card's PIN counter.
void CPinInitialisation::cleanUpAfterFirstChange()
{
    card.ReadCacheFile(MD_OPERATION_CHANGE_CACHE_PIN);
    GetFailureOf([&] { login.GetAuthenticator().DeAuthenticate(true); });
}

void CPinAdministration::InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    const auto work = [&] {
        CPinInitialisation operation(m_parts, hSession, pPin, ulPinLen);
        operation.RunToEnd([&] { operation.Run(); });
    };
    m_parts.token.runOperation(__func__, work, hSession, pPin, ulPinLen);
}
