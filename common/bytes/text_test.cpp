#include "common/bytes/text_test.h"

#include "common/bytes/utf_text.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace {

bool IsTextControl(uint8_t byte) { return byte == '\r' || byte == '\n' || byte == '\t'; }

bool IsOneOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::find(values.begin(), values.end(), value) != values.end();
}

template <typename Unit>
Unit ReadUnit(const uint8_t* data, bool reversed)
{
    uint8_t bytes[sizeof(Unit)];
    memcpy(bytes, data, sizeof bytes);
    if (reversed)
        std::reverse(bytes, bytes + sizeof bytes);
    Unit unit;
    memcpy(&unit, bytes, sizeof unit);
    return unit;
}

/// Unit is int32_t for UCS-4: its shifts keep the sign, so that a negative value counts as small and has no zero byte.
template <typename Unit>
uint32_t CollectMarks(const uint8_t* data, size_t size, EZeroUnit zeroUnit)
{
    constexpr size_t kMostUnits = 256;
    uint32_t marks = 0;
    if (size % 2 != 0)
        marks |= TEXT_MARK_ODD;
    if (data[size - 1] == 0)
        --size;
    size_t count = std::min(size / sizeof(Unit), kMostUnits);

    auto skip = [&](Unit mark) {
        if (count == 0 || ReadUnit<Unit>(data, false) != mark)
            return false;
        data += sizeof(Unit);
        --count;
        return true;
    };
    if (skip(static_cast<Unit>(0xFEFF)))
        marks |= TEXT_MARK_SIGNATURE;
    const bool reversed = skip(static_cast<Unit>(0xFFFE));
    if (reversed)
        marks |= TEXT_MARK_REVERSED;

    size_t small = 0;
    for (size_t i = 0; i < count; ++i) {
        const Unit unit = ReadUnit<Unit>(data + i * sizeof(Unit), reversed);
        const auto value = static_cast<uint32_t>(unit);
        small += unit <= 0xFF;
        if ((unit & 0xFF) == 0 || unit >> 8 == 0)
            marks |= TEXT_MARK_NULLS;
        if (IsOneOf(value, {0x0D, 0x0A, 0x09, 0x20, 0x3000}))
            marks |= TEXT_MARK_CONTROLS;
        if (IsOneOf(value, {0x0D00, 0x0A00, 0x0900, 0x2000}))
            marks |= TEXT_MARK_REVERSED_CONTROLS;
        if (value == 0 && zeroUnit == EZeroUnit::Control)
            marks |= TEXT_MARK_CONTROLS | TEXT_MARK_REVERSED_CONTROLS;
    }
    if (small > count / 2)
        marks |= TEXT_MARK_SMALL_UNITS;
    return marks;
}

bool IsTextByMarks(uint32_t marks)
{
    constexpr uint32_t kAgainst = TEXT_MARK_ODD | TEXT_MARK_REVERSED_CONTROLS;
    constexpr uint32_t kFor = TEXT_MARK_NULLS | TEXT_MARK_SIGNATURE | TEXT_MARK_CONTROLS | TEXT_MARK_SMALL_UNITS;
    return (marks & kAgainst) == 0 && (marks & kFor) != 0;
}

} // namespace

bool IsValidUtf8(const void* data, size_t size)
{
    if (data == nullptr || size == 0)
        return false;
    const auto* next = static_cast<const uint8_t*>(data);
    while (size > 0) {
        int used = DecodeUtf8Char(next, size);
        if (used <= 0)
            return false;
        next += used;
        size -= static_cast<size_t>(used);
    }
    return true;
}

bool IsUtf8Text(const void* data, size_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    return IsValidUtf8(data, size) &&
           std::none_of(bytes, bytes + size, [](uint8_t byte) { return byte < 0x20 && !IsTextControl(byte); });
}

bool IsUtf16Text(const void* data, size_t size, EZeroUnit zeroUnit, uint32_t* marks)
{
    uint32_t found = 0;
    if (data != nullptr && size >= sizeof(uint16_t))
        found = CollectMarks<uint16_t>(static_cast<const uint8_t*>(data), size, zeroUnit);
    if (marks != nullptr)
        *marks = found;
    return IsTextByMarks(found);
}

bool IsUcs4Text(const void* data, size_t size)
{
    return data != nullptr && size >= sizeof(int32_t) &&
           IsTextByMarks(CollectMarks<int32_t>(static_cast<const uint8_t*>(data), size, EZeroUnit::Control));
}
