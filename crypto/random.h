/// Random bytes for callers of the crypto room.
#pragma once

#include <cstdint>

class CRandom
{
public:
    /// False without a buffer, for no bytes, and when the system gives none: look at the result.
    [[nodiscard]] static bool GenerateRandom(void* buffer, uint64_t length);
};
