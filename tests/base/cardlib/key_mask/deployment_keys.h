/// A deployment with a key mask of its own. The mask of the test cards is all zeros, which hides what it does.
#pragma once

#include <cstdint>

namespace deployment {

inline constexpr uint8_t kEidKeyMask[] = {0x10, 0x20, 0x30, 0x40, 0x50, 0x60, 0x70, 0x80,
                                          0x90, 0xA0, 0xB0, 0xC0, 0xD0, 0xE0, 0xF0, 0xFF};

} // namespace deployment
