/// Steps that the operations on PINs have in common. The caller holds the card; failures are thrown as CP11Exception.
#pragma once

#include "base/cardlib/cardlib.h"
#include "base/token_eid/admin/pin_parts.h"
#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

#include <functional>

class CP11Session;

namespace eid {

/// CKR_ARGUMENTS_BAD when a value is missing and no dialog may ask for it.
void RequireValuesOrGui(const CCardAccess& card, bool hasValues);

/// A read-write public session counts as the security officer's while that login is emulated.
CK_STATE GetEffectiveState(const CCardAccess& card, const CP11Session& session);

/// The owner PIN of the role, as it is now; CKR_DEVICE_ERROR when the card has none.
BKMD_PIN_INFO RequirePinEntry(CCardAccess& card, uint32_t role, bool refresh);

/// `who` is "User" or "Admin".
void LogPinState(const char* who, bool isSet);

/// Gives the target a new value, with the value of the presented role. `triesBefore` are those of that role, or
/// kTriesNotReported.
void Unblock(CCardAccess& card, uint32_t presentedRole, const CSecureBytes& presented, int triesBefore,
             const BKMD_PIN_INFO& target, const CSecureBytes& fresh);
/// For a user's PIN that was never set. Without a value, the holder is asked for it.
void SetFirstUserPin(const pin_parts& parts, const BKMD_PIN_INFO& user, CSecureBytes pin);

/// Which PINs are set is part of the card's static information: has it read again.
void ForgetStaticInfo(CCardAccess& card);

/// Runs steps that can spend tries or set a PIN, and leaves no role authenticated by them. When they fail, the PIN
/// flags of the token still follow the card.
void RunKeepingFlags(const pin_parts& parts, const std::function<void()>& steps);

} // namespace eid
