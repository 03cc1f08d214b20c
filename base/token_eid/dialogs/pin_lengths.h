/// The lengths that a dialog or a PIN pad lets the holder enter.
#pragma once

#include "base/cardlib/cardlib.h"
#include "token/card_token.h"

namespace eid {

struct pin_lengths
{
    uint64_t shortest;
    uint64_t longest;
};

/// Those of the PIN entry, when there is one and the card has told them; else those of the token.
inline pin_lengths GetPinLengths(const CP11CardToken& token, const BKMD_PIN_INFO* entry)
{
    if (entry != nullptr && entry->lengthLimitsValid)
        return {entry->minimumLength, entry->maximumLength};
    return {token.GetULong(TOKEN_A_MIN_PIN_LEN), token.GetULong(TOKEN_A_MAX_PIN_LEN)};
}

} // namespace eid
