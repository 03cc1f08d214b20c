/// Tests that tell text from other bytes.
#pragma once

#include <cstddef>
#include <cstdint>

/// Every character decodes, control characters and zeros too. An empty run is not valid.
bool IsValidUtf8(const void* data, size_t size);
/// The same without control characters, but for CR, LF and TAB.
bool IsUtf8Text(const void* data, size_t size);

/// What the UTF-16 and UCS-4 tests saw.
enum ETextMark : uint32_t
{
    TEXT_MARK_SMALL_UNITS = 0x2,        // more than half are below 0x100
    TEXT_MARK_CONTROLS = 0x4,           // blanks or line ends
    TEXT_MARK_SIGNATURE = 0x8,          // a byte-order mark
    TEXT_MARK_REVERSED_CONTROLS = 0x40, // blanks or line ends in the other byte order
    TEXT_MARK_REVERSED = 0x80,          // a byte-order mark of the other order
    TEXT_MARK_ODD = 0x200,              // an odd number of bytes
    TEXT_MARK_NULLS = 0x1000,           // a unit with a zero byte
};

enum class EZeroUnit
{
    Ordinary,
    Control, // a zero unit then means reversed controls, which text hasn't
};

/// A guess from the first 256 units, in the machine's byte order.
bool IsUtf16Text(const void* data, size_t size, EZeroUnit zeroUnit, uint32_t* marks = nullptr);
/// The same for 32-bit units; a zero unit counts as a control.
bool IsUcs4Text(const void* data, size_t size);
