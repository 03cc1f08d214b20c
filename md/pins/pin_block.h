/// The form in which the card takes a PIN: a block of fixed length, with the PIN at its start.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

class c_ias_applet_pin;

constexpr uint8_t kNoPinRule = 0xFF;

/// The card's rules on the characters of a PIN.
struct CMDPinRules
{
    uint8_t maxAdjacentChars = kNoPinRule;
    uint8_t complexity1 = kNoPinRule;
    uint8_t complexity2 = kNoPinRule;

    static CMDPinRules Of(const c_ias_applet_pin& pin);

    /// Such a PIN is padded with a pattern: a run of 0xFF would break its rules.
    bool IsAnySet() const
    {
        return maxAdjacentChars != kNoPinRule || complexity1 != kNoPinRule || complexity2 != kNoPinRule;
    }
};

/// Fills `length` bytes with 0xFF or with the pattern F1 E1 F2 E2 ... F8 E8, and lays the PIN over their start. Throws
/// kScardInvalidChv for a PIN that is longer.
CSecureBytes MakePinBlock(CByteRun pin, size_t length, bool pattern);
