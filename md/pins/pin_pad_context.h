/// What one PIN-pad operation remembers between the short-lived card wrappers that serve it.
#pragma once

#include "common/bytes/secure_bytes.h"

constexpr size_t kSessionPinLength = 8;

struct PinPadOperationCtx
{
    PinPadOperationCtx() = default;
    ~PinPadOperationCtx()
    {
        SecureWipe(challenge, sizeof challenge);
        SecureWipe(sessionPin, sizeof sessionPin);
    }

    PinPadOperationCtx(const PinPadOperationCtx&) = delete;
    PinPadOperationCtx& operator=(const PinPadOperationCtx&) = delete;

    unsigned long role = 0;
    unsigned long unblockRole = 0; // of the PIN that unblocks `role`
    unsigned long flags = 0;       // MD_PIN_FLAG_*

    uint8_t challenge[kSessionPinLength] = {};
    uint8_t sessionPin[kSessionPinLength] = {};
    uint64_t sessionPinLength = 0; // 0 until the card has given one

    // Whether the blocks of the two PINs are padded with the pattern, not with 0xFF.
    bool padRole = false;
    bool padUnblockRole = false;
};
