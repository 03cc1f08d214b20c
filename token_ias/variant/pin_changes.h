/// The steps of C_InitPIN and C_SetPIN that are different on cards with default PINs and an administrator key. Failures
/// are thrown as CP11Exception.
#pragma once

#include "common/bytes/secure_bytes.h"

class CPinInitialisation;
class CPinOperation;

// --- C_InitPIN

/// Fills `newPin` for a PIN that is not set, in a dialog with these MD_PIN_FLAG_ bits.
void askForFirstPin(CPinInitialisation& operation, unsigned long flags);
/// Writes `newPin` to a PIN that is not set.
void writeFirstPin(CPinInitialisation& operation);
/// Writes `newPin` to a PIN that is set.
void unblockPin(CPinInitialisation& operation);

// --- C_SetPIN

/// Called once the role is known. An edition that takes the new value for its administrator key ends the call here, by
/// throwing its result, which may be CKR_OK.
void replaceAdminKey(CPinOperation& operation, unsigned long role, const CSecureBytes& newValue);
/// Has the PIN pad replace the role's default PIN, in a dialog with these MD_PIN_FLAG_ bits. False when it has none.
[[nodiscard]] bool changeDefaultPinOnPinPad(CPinOperation& operation, unsigned long role, unsigned long flags);
/// The holder has changed the role's PIN on the PIN pad.
void afterPinPadChange(CPinOperation& operation, unsigned long role);
