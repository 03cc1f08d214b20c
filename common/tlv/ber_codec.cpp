/*
 * Converts BER tags, lengths, integers and object identifiers between values and octets. The
 * encoders run the same code with or without output, so a caller can measure first and then write.
 * Long tag numbers and identifier arcs share the base-128 form, and ReadBerElement joins the tag
 * and length decoders to mark out one element within its bounds.
 */
#include "common/tlv/ber_codec.h"

#include "common/bytes/hex_text.h"

#include <cstdio>
#include <cstring>

namespace {

/// Seven bits an octet, the most significant first; all but the last have the top bit.
size_t EncodeBase128(uint64_t value, uint8_t* output)
{
    // Zero still takes one octet. The octets are filled from the last backwards: 300 is 2 * 128 +
    // 44 and becomes 82 2C.
    size_t size = 1;
    for (uint64_t rest = value >> 7; rest != 0; rest >>= 7)
        ++size;
    if (output != nullptr)
        for (size_t i = size; i-- > 0; value >>= 7)
            output[i] = static_cast<uint8_t>((value & 0x7F) | (i + 1 < size ? 0x80 : 0));
    return size;
}

void WriteBigEndian(uint32_t value, size_t size, uint8_t* output)
{
    for (size_t i = size; i-- > 0; value >>= 8)
        output[i] = static_cast<uint8_t>(value);
}

/// A decimal arc at `*text`, which moves behind it.
bool ReadArc(const char** text, const char* end, uint64_t* value)
{
    // The limit is tested after each digit, so the 64-bit value can't wrap however long the text
    // is. Reading stops at the first character that is no digit, and no digit at all is a failure.
    const char* const start = *text;
    *value = 0;
    for (; *text != end && **text >= '0' && **text <= '9'; ++*text) {
        *value = *value * 10 + static_cast<uint64_t>(**text - '0');
        if (*value > UINT32_MAX)
            return false;
    }
    return *text != start;
}

} // namespace

size_t EncodeBerTag(const CBerTag& tag, uint8_t* output)
{
    // Numbers up to 30 fit in the first octet; 0x1F there announces that the number follows in
    // base 128.
    const bool isShort = tag.number < 0x1F;
    if (output != nullptr)
        *output = static_cast<uint8_t>(tag.cls | tag.constructed | (isShort ? tag.number : 0x1F));
    return isShort ? 1 : 1 + EncodeBase128(tag.number, output != nullptr ? output + 1 : nullptr);
}

size_t DecodeBerTag(const void* octets, size_t available, CBerTag* tag)
{
    if (octets == nullptr || available == 0)
        return 0;
    const auto* bytes = static_cast<const uint8_t*>(octets);
    tag->cls = bytes[0] & 0xC0;
    tag->constructed = bytes[0] & 0x20;
    tag->number = bytes[0] & 0x1F;
    if (tag->number != 0x1F)
        return 1;
    // 7F 49 arrives here with class 0x40 and the constructed bit set, and gives number 73. If no
    // octet without the top bit turns up, the tag is cut short and the result is 0.
    tag->number = 0;
    for (size_t i = 1; i < available; ++i) {
        tag->number = tag->number << 7 | (bytes[i] & 0x7F);
        if ((bytes[i] & 0x80) == 0)
            return i + 1;
    }
    return 0;
}

bool ParseBerTag(std::string_view hexText, CBerTag* tag)
{
    uint8_t octets[16];
    int64_t size = HexToBytes(hexText.data(), hexText.size(), octets, sizeof octets);
    // A size beyond the buffer is cut to it, so the decoder never reads past `octets`.
    if (size > static_cast<int64_t>(sizeof octets))
        size = sizeof octets;
    return size > 0 && DecodeBerTag(octets, static_cast<size_t>(size), tag) > 0;
}

size_t EncodeBerLength(uint32_t length, uint8_t* output)
{
    if (length < 0x80) {
        if (output != nullptr)
            *output = static_cast<uint8_t>(length);
        return 1;
    }
    // The first octet holds 0x80 plus the count of length octets, and the fewest possible follow:
    // 300 becomes 82 01 2C.
    const size_t size = length > 0xFFFFFF ? 4 : length > 0xFFFF ? 3 : length > 0xFF ? 2 : 1;
    if (output != nullptr) {
        *output = static_cast<uint8_t>(0x80 + size);
        WriteBigEndian(length, size, output + 1);
    }
    return 1 + size;
}

size_t DecodeBerLength(const void* octets, size_t available, int32_t* length)
{
    if (octets == nullptr || available == 0)
        return 0;
    const auto* bytes = static_cast<const uint8_t*>(octets);
    if (bytes[0] <= 0x80) {
        *length = bytes[0] == 0x80 ? -1 : bytes[0];
        return 1;
    }
    // The count of length octets is checked before any is read. When they are cut short, `*length`
    // stays untouched, and ReadBerElement relies on that.
    const size_t size = 1 + (bytes[0] & 0x7Fu);
    if (size > available)
        return 0;
    uint32_t value = 0;
    for (size_t i = 1; i < size; ++i)
        value = value << 8 | bytes[i];
    *length = static_cast<int32_t>(value);
    return size;
}

bool ReadBerElement(const void* octets, size_t available, CBerElement* element)
{
    const auto* bytes = static_cast<const uint8_t*>(octets);
    const size_t tagSize = DecodeBerTag(bytes, available, &element->tag);
    if (tagSize == 0)
        return false;
    // Starting at -1 lets one test below catch a missing length, the indefinite form and a length
    // that doesn't fit.
    int32_t length = -1;
    const size_t header = tagSize + DecodeBerLength(bytes + tagSize, available - tagSize, &length);
    // The header never exceeds `available`, so the subtraction can't wrap, whereas adding a large
    // length to the header could.
    if (length < 0 || static_cast<size_t>(length) > available - header)
        return false;
    element->octets = bytes;
    element->size = header + static_cast<size_t>(length);
    element->value = bytes + header;
    element->length = static_cast<size_t>(length);
    return true;
}

size_t EncodeBerInt(int32_t value, uint8_t* output)
{
    size_t size = 1;
    // An octet more is needed until the top bit of the form equals the sign: 127 is 7F, 128 needs
    // 00 80, and -128 is 80.
    while (size < 4 && value >> (8 * size - 1) != value >> 31)
        ++size;
    if (output != nullptr)
        WriteBigEndian(static_cast<uint32_t>(value), size, output);
    return size;
}

size_t EncodeBerOid(const char* text, size_t length, uint8_t* output)
{
    // `length` is only an upper bound; the text also ends at a zero character.
    const char* const end = text + strnlen(text, length);
    uint64_t first = 0;
    uint64_t arc = 0;
    if (!ReadArc(&text, end, &first) || text == end || !ReadArc(&++text, end, &arc))
        return 0;
    // The first two arcs share one number: 1.2.840 gives 42 and 840, thus 2A 86 48. The sum can
    // exceed 32 bits even when both arcs fit, so the loop tests it again. On failure some output
    // may already be written.
    arc += 40 * first;
    size_t size = 0;
    for (;;) {
        if (arc > UINT32_MAX)
            return 0;
        size += EncodeBase128(arc, output != nullptr ? output + size : nullptr);
        if (text == end)
            return size;
        if (!ReadArc(&++text, end, &arc))
            return 0;
    }
}

size_t DecodeBerOid(const void* octets, size_t length, char (&text)[kBerOidTextSize])
{
    const auto* bytes = static_cast<const uint8_t*>(octets);
    size_t used = 0;
    uint32_t value = 0;
    text[0] = 0;
    // A further arc adds at most 11 characters, so text that was 254 long grows to 265 and still
    // fits with its end. snprintf therefore never truncates, and `used` stays exact.
    for (size_t i = 0; i < length && used < 255; ++i) {
        value = value << 7 | (bytes[i] & 0x7F);
        if ((bytes[i] & 0x80) != 0 && i + 1 < length)
            continue;
        int printed;
        if (used == 0) {
            // The first arc is 0 or 1 only below 80, with 40 values each; everything above belongs
            // to 2. So 42 reads as 1.2 and 1079 as 2.999.
            const uint32_t first = value < 40 ? 0 : value < 80 ? 1 : 2;
            printed = snprintf(text, sizeof text, "%u.%u", first, value - 40 * first);
        } else {
            printed = snprintf(text + used, sizeof text - used, ".%u", value);
        }
        used += static_cast<size_t>(printed);
        value = 0;
    }
    return used;
}
