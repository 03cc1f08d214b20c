/// Random bytes for callers of the crypto room.
#pragma once

#include <cstdint>

class CRandom
{
public:
    /// False without a buffer, and when the system gives none: look at the result. The newer generation also refuses to
    /// draw no bytes.
    [[nodiscard]] static bool GenerateRandom(void* buffer, uint64_t length);
};
