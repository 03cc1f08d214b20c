/// Giving a PIN a value without knowing one: from the card's default PIN, or with the administrator's key. Failures are
/// thrown as CP11Exception.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

#include <functional>

class CMDWrapper;

/// Whether the card notes that the role's PIN still has its default value. Never on a card without default PINs.
[[nodiscard]] bool HasDefaultPin(CMDWrapper& wrapper, unsigned long role);
/// Writes that note; a card without default PINs needs none.
void NoteDefaultPin(CMDWrapper& wrapper, unsigned long role, bool isDefault);
/// CKR_FUNCTION_FAILED for a card or a role that has none.
[[nodiscard]] CSecureBytes MakeDefaultPin(CMDWrapper& wrapper, unsigned long role);

/// After a change from the default PIN: notes it, and undoes the verification that the change has left on the card.
void LeaveDefaultPin(CMDWrapper& wrapper, unsigned long role);
/// Does the same after `entry`, the dialog in which the PIN pad replaces the role's default PIN.
void LeaveDefaultPinOnPinPad(CMDWrapper& wrapper, unsigned long role, const std::function<void()>& entry);

/// For an authenticated administrator. CKR_PIN_LOCKED when the key can't unblock a locked PIN.
void SetPinWithAdminKey(CMDWrapper& wrapper, unsigned long role, const CSecureBytes& pin);
/// Whether the card lets the administrator's key do that.
[[nodiscard]] bool IsSettableWithAdminKey(CMDWrapper& wrapper, unsigned long role);
