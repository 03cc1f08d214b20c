/// The padding of secure messaging: the byte 80, then zeros to the end of a block.
#pragma once

#include "tests/card/card_command.h"

constexpr uint8_t kPaddingMark = 0x80;

inline Bytes pad(Bytes data, size_t blockLength)
{
    data.push_back(kPaddingMark);
    data.resize((data.size() + blockLength - 1) / blockLength * blockLength);
    return data;
}

/// Refuses data without padding with this status word.
inline Bytes unpad(Bytes data, uint16_t refusal)
{
    while (!data.empty() && data.back() == 0)
        data.pop_back();
    demand(!data.empty() && data.back() == kPaddingMark, refusal);
    data.pop_back();
    return data;
}
