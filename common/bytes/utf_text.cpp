#include "common/bytes/utf_text.h"

#include <cstring>

namespace {

constexpr uint32_t kLastCharacter = 0x10FFFF;

/// Units of a text that may lie at any address.
template <typename Unit>
class CUnits
{
public:
    CUnits(const void* text, size_t size) : m_next(static_cast<const uint8_t*>(text)), m_left(size / sizeof(Unit)) {}
    bool Next(uint32_t* value)
    {
        if (m_left == 0)
            return false;
        Unit unit;
        memcpy(&unit, m_next, sizeof unit);
        m_next += sizeof unit;
        --m_left;
        *value = unit;
        return true;
    }
    /// The same, but ends at a zero.
    bool NextOfString(uint32_t* value) { return Next(value) && *value != 0; }

private:
    const uint8_t* m_next;
    size_t m_left;
};

/// Writes units, or only counts them.
template <typename Unit>
class CUnitWriter
{
public:
    explicit CUnitWriter(void* output) : m_output(static_cast<uint8_t*>(output)) {}
    void Put(uint32_t value)
    {
        auto unit = static_cast<Unit>(value);
        if (m_output != nullptr)
            memcpy(m_output + m_size, &unit, sizeof unit);
        m_size += sizeof unit;
    }
    size_t Finish()
    {
        size_t size = m_size;
        Put(0);
        return m_output != nullptr ? size : m_size;
    }

private:
    uint8_t* m_output;
    size_t m_size = 0;
};

void PutUtf8(CUnitWriter<uint8_t>& writer, uint32_t value)
{
    if (value != 0 && value < 0x80) {
        writer.Put(value);
        return;
    }
    int tail = value < 0x800 ? 1 : value < 0x10000 ? 2 : 3;
    static const uint8_t kLeads[] = {0, 0xC0, 0xE0, 0xF0};
    writer.Put(kLeads[tail] | value >> 6 * tail);
    while (tail-- > 0)
        writer.Put(0x80 | (value >> 6 * tail & 0x3F));
}

bool PutUtf16(CUnitWriter<uint16_t>& writer, uint32_t value)
{
    if (value > kLastCharacter)
        return false;
    if (value > 0xFFFF) {
        writer.Put(0xD800 + ((value - 0x10000) >> 10));
        writer.Put(0xDC00 + (value & 0x3FF));
    } else {
        writer.Put(value);
    }
    return true;
}

/// How many bytes follow a lead byte, or -1.
int GetTailSize(uint8_t lead)
{
    if (lead < 0x80)
        return 0;
    if (lead < 0xC0 || lead > 0xFD)
        return -1;
    return lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : lead < 0xF8 ? 3 : lead < 0xFC ? 4 : 5;
}

/// As DecodeUtf8Char, but takes overlong forms too.
int DecodeSequence(const uint8_t* text, size_t size, uint32_t* value)
{
    if (size == 0)
        return 0;
    int tail = GetTailSize(text[0]);
    if (tail < 0)
        return UTF8_BAD_LEAD;
    if (size <= static_cast<size_t>(tail))
        return UTF8_TRUNCATED;
    *value = tail == 0 ? text[0] : text[0] & 0x3Fu >> tail;
    for (int i = 1; i <= tail; ++i) {
        if ((text[i] & 0xC0) != 0x80)
            return UTF8_BAD_CONTINUATION;
        *value = *value << 6 | (text[i] & 0x3F);
    }
    return tail + 1;
}

} // namespace

int DecodeUtf8Char(const void* text, size_t size, uint32_t* value)
{
    static const uint32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000, 0x200000, 0x4000000};
    uint32_t decoded = 0;
    int used = DecodeSequence(static_cast<const uint8_t*>(text), size, &decoded);
    if (used > 0 && decoded < kSmallest[used])
        return UTF8_OVERLONG;
    if (used > 0 && value != nullptr)
        *value = decoded;
    return used;
}

size_t Utf16ToUtf8(const void* text, size_t size, char* output)
{
    CUnits<uint16_t> units(text, size);
    CUnitWriter<uint8_t> writer(output);
    for (uint32_t value; units.Next(&value);)
        PutUtf8(writer, value);
    return writer.Finish();
}

size_t Ucs4ToUtf8(const void* text, size_t size, char* output)
{
    CUnits<uint32_t> units(text, size);
    CUnitWriter<uint8_t> writer(output);
    for (uint32_t value; units.NextOfString(&value);)
        PutUtf8(writer, value);
    return writer.Finish();
}

size_t Utf8ToUtf16(const void* text, size_t size, void* output)
{
    const auto* next = static_cast<const uint8_t*>(text);
    CUnitWriter<uint16_t> writer(output);
    while (size > 0) {
        uint32_t value = 0;
        int used = DecodeSequence(next, size, &value);
        if (used <= 0 || used > 4 || !PutUtf16(writer, value))
            return 0;
        next += used;
        size -= static_cast<size_t>(used);
    }
    return writer.Finish();
}

size_t Utf8ToUcs4(const void* text, size_t size, void* output)
{
    CUnits<uint8_t> bytes(text, size);
    CUnitWriter<uint32_t> writer(output);
    uint32_t value = 0;
    int missing = 0;
    for (uint32_t byte; bytes.NextOfString(&byte);) {
        if (byte < 0x80) {
            missing = 0;
            writer.Put(byte);
        } else if (byte >= 0xC0) {
            missing = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
            value = byte & 0x3Fu >> missing;
        } else if (missing > 0) {
            value = value << 6 | (byte & 0x3F);
            if (--missing == 0)
                writer.Put(value);
        }
    }
    return writer.Finish();
}

size_t Ucs4ToUtf16(const void* text, size_t size, void* output)
{
    CUnits<uint32_t> units(text, size);
    CUnitWriter<uint16_t> writer(output);
    for (uint32_t value; units.NextOfString(&value);)
        if (!PutUtf16(writer, value))
            return 0;
    return writer.Finish();
}

size_t Utf16ToUcs4(const void* text, size_t size, void* output)
{
    CUnits<uint16_t> units(text, size);
    CUnitWriter<uint32_t> writer(output);
    uint32_t high = 0;
    for (uint32_t value; units.NextOfString(&value);) {
        if (value >= 0xD800 && value < 0xDC00)
            high = value;
        else if (value >= 0xDC00 && value < 0xE000)
            writer.Put(((high & 0x3FF) << 10 | (value & 0x3FF)) + 0x10000);
        else
            writer.Put(value);
    }
    return writer.Finish();
}
