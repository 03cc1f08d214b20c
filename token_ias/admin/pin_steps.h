/// Steps that logins and the administration of PINs have in common. Failures are thrown as CP11Exception.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "md/pins/pin_quality.h"
#include "pkcs11/api/cryptoki.h"
#include "token/pins/pin_arguments.h"
#include "token_ias/admin/pin_parts.h"

class CMDWrapper;

// --- sessions

/// Makes all sessions public and hides the private objects.
void ShowLoggedOut(const pin_parts& parts);

// --- the role, 3 to 7, that the next C_InitPIN or C_SetPIN addresses

void SelectRole(CP11CardToken& token, unsigned long role);
/// The lowest of those that are selected; ROLE_UNDEFINED when none is.
unsigned long GetSelectedRole(const CP11CardToken& token);
void ClearSelectedRoles(CP11CardToken& token);

// --- changes on the card

/// Throws the result of a dialog that has not ended well.
void RequireDialog(CK_RV result);

/// Presets the tries of a PIN command: the wrapper writes them only when it knows of them.
constexpr uint8_t kTriesNotReported = 254;
static_assert(kTriesNotReported != kRefusedByPolicy);

/// The code for a change or an unblocking that has failed with this error of the wrapper. `triesLeft` is what the
/// wrapper reported; `triesBefore` what the checked PIN had before.
[[nodiscard]] CK_RV GetPinChangeFailure(unsigned long error, uint8_t triesLeft, uint8_t triesBefore);

/// Leaves the role verified on the card.
void ChangePin(CMDWrapper& wrapper, unsigned long role, const CSecureBytes& oldPin, const CSecureBytes& newPin,
               uint8_t triesBefore);

/// Has the holder change a PIN that still has its first value. Gives the new one; nothing after a change on the PIN
/// pad.
CSecureBytes ChangeInitialPin(const pin_parts& parts, CMDWrapper& wrapper, unsigned long role, uint8_t triesBefore);
