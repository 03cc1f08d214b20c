/// Properties that are a few bits of a byte string, and that callers pass as numbers of a stated size.
#pragma once

#include "base/cardlib/result_codes.h"

#include <cstddef>

namespace cardlib {

/// A property of one bit is passed as a uint16_t flag, a wider one as a uint64_t.
struct bit_property
{
    uint8_t byte;
    uint8_t shift;
    uint8_t width;
};

// A size that does not suit the property, and a value that it can't hold, are SCARD_E_INVALID_VALUE.

/// The size is the room on entry, and the size of the value afterwards.
[[nodiscard]] BKMD_RESULT GetProperty(const uint8_t* bytes, const bit_property& property, void* value, size_t* size);
[[nodiscard]] BKMD_RESULT SetProperty(uint8_t* bytes, const bit_property& property, const void* value, size_t size);

} // namespace cardlib
