#include "crypto/asn/asn_codecs.h"

#include "common/tlv/ber_codec.h"
#include "crypto/asn/asn_internal.h"
#include "crypto/asn/asn_time.h"

#include <climits>
#include <cstring>

const asn_codec asn_codec_table[kAsnCodecCount] = {
    {0, asn_encode_eoc, asn_decode_eoc},          {1, asn_encode_bool, asn_decode_bool},
    {2, asn_encode_int, asn_decode_int},          {3, asn_encode_bits, asn_decode_bits},
    {4, asn_encode_octets, asn_decode_octets},    {5, asn_encode_null, asn_decode_null},
    {6, asn_encode_oid, asn_decode_oid},          {12, asn_encode_utf8, asn_decode_utf8},
    {18, asn_encode_numeric, asn_decode_numeric}, {19, asn_encode_printable, asn_decode_printable},
    {20, asn_encode_octets, asn_decode_octets}, // T61String
    {21, asn_encode_octets, asn_decode_octets}, // VideotexString
    {22, asn_encode_ia5, asn_decode_ia5},         {23, asn_encode_utctime, asn_decode_utctime},
    {24, asn_encode_gentime, asn_decode_gentime}, {25, asn_encode_octets, asn_decode_octets}, // GraphicString
    {26, asn_encode_visible, asn_decode_visible}, {27, asn_encode_octets, asn_decode_octets}, // GeneralString
    {28, asn_encode_octets, asn_decode_octets},                                               // UniversalString
    {30, asn_encode_octets, asn_decode_octets},                                               // BMPString
};

const asn_codec* asn_find_codec(uint32_t tag)
{
    for (const asn_codec& codec : asn_codec_table)
        if (codec.tag == tag)
            return &codec;
    return nullptr;
}

int asn_give_value(const void* value, uint64_t length, void* output, uint64_t* size)
{
    if (size == nullptr || length > INT_MAX || (output != nullptr && *size < length))
        return -1;
    if (output != nullptr && length > 0)
        memcpy(output, value, length);
    *size = length;
    return static_cast<int>(length);
}

int asn_encode_eoc(const void*, uint64_t, uint8_t*) { return 0; }

int asn_decode_eoc(const uint8_t*, uint64_t, void* output, uint64_t* size)
{
    return asn_give_value(nullptr, 0, output, size);
}

int asn_encode_null(const void*, uint64_t, uint8_t*) { return 0; }

int asn_decode_null(const uint8_t*, uint64_t, void* output, uint64_t* size)
{
    return asn_give_value(nullptr, 0, output, size);
}

int asn_encode_bool(const void* input, uint64_t length, uint8_t* output)
{
    if (!asn_is_input(input, length))
        return -1;
    if (length == 0)
        return 0;
    if (output != nullptr)
        *output = *static_cast<const uint8_t*>(input) != 0 ? 0xFF : 0x00;
    return 1;
}

int asn_decode_bool(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    if (content == nullptr || length == 0)
        return -1;
    const uint8_t value = *content != 0;
    return asn_give_value(&value, sizeof value, output, size);
}

int asn_encode_int(const void* input, uint64_t length, uint8_t* output)
{
    uint32_t value = 0;
    if (input == nullptr && length == 0)
        return 0;
    if (input == nullptr || (length != 4 && length != 8))
        return -1;
    if (length == 8) {
        uint64_t wide;
        memcpy(&wide, input, sizeof wide);
        value = static_cast<uint32_t>(wide);
    } else
        memcpy(&value, input, sizeof value);
    return static_cast<int>(EncodeBerInt(static_cast<int32_t>(value), output));
}

int asn_decode_int(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    if (content == nullptr || length == 0)
        return -1;
    const bool negative = (content[0] & 0x80) != 0;
    if (negative && length > 4)
        return -1;
    uint32_t value = negative ? UINT32_MAX : 0;
    for (uint64_t i = 0; i < length; ++i)
        value = value << 8 | content[i];
    return asn_give_value(&value, sizeof value, output, size);
}

int asn_encode_uint(const void* input, uint64_t length, uint8_t* output)
{
    if (!asn_is_input(input, length) || length >= INT_MAX)
        return -1;
    if (length == 0)
        return 0;
    const int sign = *static_cast<const uint8_t*>(input) >= 0x80 ? 1 : 0;
    if (output != nullptr) {
        output[0] = 0;
        memcpy(output + sign, input, length);
    }
    return static_cast<int>(length) + sign;
}

int asn_decode_uint(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    const bool has_sign = content != nullptr && length > 1 && content[0] == 0 && content[1] >= 0x80;
    return has_sign ? asn_decode_octets(content + 1, length - 1, output, size)
                    : asn_decode_octets(content, length, output, size);
}

int asn_encode_octets(const void* input, uint64_t length, uint8_t* output)
{
    if (!asn_is_input(input, length) || length > INT_MAX)
        return -1;
    if (output != nullptr && length > 0)
        memcpy(output, input, length);
    return static_cast<int>(length);
}

int asn_decode_octets(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return asn_is_input(content, length) ? asn_give_value(content, length, output, size) : -1;
}

int asn_encode_oid(const void* input, uint64_t length, uint8_t* output)
{
    if (input == nullptr || length == 0 || length > INT_MAX)
        return -1;
    const size_t size = EncodeBerOid(static_cast<const char*>(input), length, output);
    return size > 0 ? static_cast<int>(size) : -1;
}

int asn_decode_oid(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    if (content == nullptr || length == 0)
        return -1;
    char text[kBerOidTextSize];
    return asn_give_value(text, DecodeBerOid(content, length, text) + 1, output, size);
}
