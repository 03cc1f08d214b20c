/// C_SetPIN: the change of a PIN by somebody who knows it.
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/pins/pin_flags.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/admin/pin_administration.h"
#include "token_ias/admin/pin_operation.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"
#include "token_ias/variant/pin_changes.h"

namespace {

class CPinChange : public CPinOperation
{
public:
    explicit CPinChange(const pin_parts& parts) : CPinOperation(parts, &parts.dialogs) {}

    void Run(CK_SESSION_HANDLE hSession, CSecureBytes oldPin, CSecureBytes newPin);

private:
    unsigned long chooseRole() const;
    unsigned long prepareChangeDialog(bool isFirstChange);
    void raisePinCounter();
    void cleanUpAfterChange(bool wasOnPinPad);

    CK_STATE m_state = CKS_RO_PUBLIC_SESSION;
    unsigned long m_role = ROLE_UNDEFINED;
};

void CPinChange::Run(CK_SESSION_HANDLE hSession, CSecureBytes oldPin, CSecureBytes newPin)
{
    Require(dialogs.IsGuiEnabled() || (!oldPin.empty() && !newPin.empty()) || dialogs.HasPinPad(), CKR_ARGUMENTS_BAD);
    m_state = GetSessionState(hSession);
    m_role = chooseRole();
    replaceAdminKey(*this, m_role, newPin);
    const pin_state pin = GetPinState(wrapper, m_role, CKR_ARGUMENTS_BAD);
    const bool isPinSet = IsPinSet(wrapper, m_role, CKR_ARGUMENTS_BAD);

    const bool needsDialog = (isPinSet && oldPin.empty()) || newPin.empty();
    const bool wasOnPinPad = needsDialog && dialogs.HasPinPad();
    if (needsDialog) {
        const unsigned long flags = prepareChangeDialog(!pin.isChanged);
        if (wasOnPinPad && !isPinSet) {
            if (changeDefaultPinOnPinPad(*this, m_role, flags))
                return cleanUpAfterChange(true);
            // The PIN pad's command for a first PIN would spend a try of that one, without asking for it.
            Require(!IsUnblockingPinSet(wrapper, m_role), CKR_PIN_LOCKED);
        }
        newPin = AskForNewPin(m_role, flags);
        oldPin = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
    }
    Require(newPin.empty() || (isPinSet && !wasOnPinPad), CKR_PIN_LOCKED);
    if (!wasOnPinPad) {
        Require(!oldPin.empty() && !newPin.empty(), CKR_FUNCTION_FAILED); // the dialog has given no value
        ChangePin(wrapper, m_role, oldPin, newPin, pin.triesLeft);
    }
    cleanUpAfterChange(wasOnPinPad);
}

unsigned long CPinChange::chooseRole() const
{
    if (const unsigned long selected = GetSelectedRole(token))
        return selected;
    if (m_state == CKS_RW_SO_FUNCTIONS) {
        CheckPinFlags(token, login, [](CK_FLAGS flags) { Require(!(flags & CKF_SO_PIN_LOCKED), CKR_PIN_LOCKED); });
        return ROLE_ADMIN;
    }
    Require(m_state == CKS_RW_PUBLIC_SESSION || m_state == CKS_RW_USER_FUNCTIONS, CKR_SESSION_READ_ONLY);
    CheckPinFlags(token, login, [](CK_FLAGS flags) { Require(!(flags & CKF_USER_PIN_LOCKED), CKR_PIN_LOCKED); });
    return login.GetRole() != ROLE_UNDEFINED ? login.GetRole() : ROLE_USER;
}

unsigned long CPinChange::prepareChangeDialog(bool isFirstChange)
{
    unsigned long flags = PrepareDialog(m_role);
    if (!dialogs.HasPinPad())
        dialogs.AttachVerifier(manager, m_role);
    if (isFirstChange) {
        manager.SetToken(nullptr); // to check the old PIN would open a second dialog
        flags |= MD_PIN_FLAG_FIRST_CHANGE;
    }
    return flags;
}

/// Tells other programs that the PINs they hold may be old.
void CPinChange::raisePinCounter()
{
    if (!wrapper.TellOfChangedPin())
        LogPrint(m_state == CKS_RW_SO_FUNCTIONS ? LOG_WARNING : LOG_ERROR, "UpdateCacheFile function call failed.\n");
}

/// The card has the new PIN. Whatever fails now, it must not stay verified, and the old PIN must not stay held. The
/// failures are only logged: told of one, the holder would go on with the old PIN, and lose its tries.
void CPinChange::cleanUpAfterChange(bool wasOnPinPad)
{
    NoteNewPin(m_role);
    if (wasOnPinPad) {
        GetFailureOf([&] { afterPinPadChange(*this, m_role); });
    } else {
        GetFailureOf([&] { login.updateTokenPinInfo(); });
        raisePinCounter();
    }
    GetFailureOf([&] { EndVerification(wrapper, m_role); });
    GetFailureOf([&] { EndLogin(IsLoggedInState(m_state)); });
    GetFailureOf([&] { login.updateTokenPinInfo(); });
    card.ReadCacheFile(MD_OPERATION_CHANGE_CACHE_PIN); // or the change would look like another program's
}

} // namespace

void CPinAdministration::SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen,
                                CK_UTF8CHAR_PTR pNewPin, CK_ULONG ulNewLen)
{
    const auto change = [&] {
        CPinChange operation(m_parts);
        operation.RunToEnd(
            [&] { operation.Run(hSession, CopyPinArgument(pOldPin, ulOldLen), CopyPinArgument(pNewPin, ulNewLen)); });
    };
    const auto work = [&] {
        RunReported(change, [&](CK_RV) { ClearSelectedRoles(m_parts.token); });
        ClearSelectedRoles(m_parts.token);
    };
    m_parts.token.runOperation(__func__, work, hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}
