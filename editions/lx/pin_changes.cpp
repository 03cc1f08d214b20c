/// C_InitPIN and C_SetPIN on cards with default PINs and an administrator's key.
#include "token_ias/variant/pin_changes.h"

#include "editions/lx/pin_setting.h"
#include "token/require.h"
#include "token_ias/admin/pin_initialisation.h"
#include "token_ias/card/card_access.h"

void askForFirstPin(CPinInitialisation& operation, unsigned long flags)
{
    const bool isDefault = HasDefaultPin(operation.wrapper, operation.role);
    const auto ask = [&] { operation.AskForFirstPin(flags | (isDefault ? MD_PIN_FLAG_NOT_INITIALIZED : 0)); };
    if (isDefault && (flags & MD_PIN_FLAG_PINPAD))
        LeaveDefaultPinOnPinPad(operation.wrapper, operation.role, ask);
    else
        ask();
}

void writeFirstPin(CPinInitialisation& operation)
{
    CMDWrapper& wrapper = operation.wrapper;
    const unsigned long role = operation.role;
    if (HasDefaultPin(wrapper, ROLE_USER) || !operation.isAdminPinSet) {
        ChangePin(wrapper, role, MakeDefaultPin(wrapper, role), operation.newPin, operation.adminPinState.triesLeft);
        return LeaveDefaultPin(wrapper, role);
    }
    if (wrapper.MS3DesStatus()) {
        SetPinWithAdminKey(wrapper, role, operation.newPin);
    } else {
        const CSecureBytes officersPin = operation.GetUnblockingPin();
        Require(role != ROLE_USER || !officersPin.empty(), CKR_GENERAL_ERROR, "PUK decryption failed!\n");
        operation.Unblock(officersPin);
    }
    NoteDefaultPin(wrapper, role, false);
}

void unblockPin(CPinInitialisation& operation)
{
    if (!operation.wrapper.MS3DesStatus())
        return operation.Unblock(operation.GetUnblockingPin());
    SetPinWithAdminKey(operation.wrapper, operation.role, operation.newPin);
    operation.card.TellOfChangedPin();
}

void replaceAdminKey(CPinOperation& operation, unsigned long role, const CSecureBytes& newValue)
{
    if (role != ROLE_ADMIN || !operation.wrapper.MS3DesStatus())
        return;
    const bool isReplaced = operation.wrapper.MS3DesKeyChange(newValue.data(), newValue.size());
    throw CP11Exception(isReplaced ? CKR_OK : CKR_DEVICE_ERROR); // no PIN is changed, and the login goes on
}

bool changeDefaultPinOnPinPad(CPinOperation& operation, unsigned long role, unsigned long flags)
{
    if (!HasDefaultPin(operation.wrapper, role))
        return false;
    LeaveDefaultPinOnPinPad(operation.wrapper, role,
                            [&] { operation.AskForNewPin(role, flags | MD_PIN_FLAG_NOT_INITIALIZED); });
    return true;
}

void afterPinPadChange(CPinOperation& operation, unsigned long role) { NoteDefaultPin(operation.wrapper, role, false); }
