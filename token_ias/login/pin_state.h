/// What the card tells about one of its PINs.
#pragma once

#include "pkcs11/api/cryptoki.h"
#include "token/pins/last_try.h"

#include <cstdint>
#include <optional>

class CMDWrapper;

struct pin_state
{
    uint8_t triesLeft;
    bool isChanged;   // false while the PIN must still be changed before its first use
    uint8_t maxTries; // 0 when the card doesn't tell

    bool MayHaveLostTries() const { return maxTries == 0 || triesLeft < maxTries; }
    bool IsOnLastTry() const { return ::IsOnLastTry(triesLeft, maxTries); }
};

/// Nothing when the card can't tell; the wrapper knows why.
std::optional<pin_state> FindPinState(CMDWrapper& wrapper, unsigned long role);

// These throw `ifAbsent` for a card that has no such PIN, and CKR_DEVICE_ERROR for other failures.
pin_state GetPinState(CMDWrapper& wrapper, unsigned long role, CK_RV ifAbsent = CKR_DEVICE_ERROR);
/// Whether the PIN has been given a value, other than the one that the card was delivered with.
bool IsPinSet(CMDWrapper& wrapper, unsigned long role, CK_RV ifAbsent = CKR_DEVICE_ERROR);

/// The role whose PIN unblocks this one; ROLE_UNDEFINED when there is none. Throws CKR_DEVICE_ERROR.
unsigned long GetUnblockingRole(CMDWrapper& wrapper, unsigned long role);
/// Whether there is such a role, and its PIN is set. Throws CKR_DEVICE_ERROR.
bool IsUnblockingPinSet(CMDWrapper& wrapper, unsigned long role);

/// Takes the PIN's verification back. Tries it twice, because the card would stay open to every program, and the token
/// refuse every later login. Throws CKR_DEVICE_ERROR.
void EndVerification(CMDWrapper& wrapper, unsigned long role);
