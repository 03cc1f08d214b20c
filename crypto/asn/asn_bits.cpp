#include "crypto/asn/asn_codecs.h"
#include "crypto/asn/asn_internal.h"

#include <climits>
#include <cstring>

namespace {

/// The first octet tells how many bits of the last one are filling.
bool IsBitString(const uint8_t* content, uint64_t length)
{
    return content != nullptr && length > 0 && content[0] <= 7 && (content[0] == 0 || length > 1);
}

} // namespace

int asn_encode_bits(const void* input, uint64_t length, uint8_t* output)
{
    if (!asn_is_input(input, length) || length >= INT_MAX)
        return -1;
    if (output != nullptr) {
        output[0] = 0;
        asn_encode_octets(input, length, output + 1);
    }
    return static_cast<int>(length) + 1;
}

int asn_decode_bits(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return IsBitString(content, length) ? asn_give_value(content + 1, length - 1, output, size) : -1;
}

int asn_encode_bit_array(const void* input, uint64_t length, uint8_t* output)
{
    if (!asn_is_input(input, length) || length > INT_MAX)
        return -1;
    const auto* bits = static_cast<const uint8_t*>(input);
    for (uint64_t i = 0; i < length; ++i)
        if (bits[i] > 1)
            return -1;

    const uint64_t octets = (length + 7) / 8;
    if (output != nullptr) {
        memset(output, 0, octets + 1);
        output[0] = static_cast<uint8_t>(octets * 8 - length);
        for (uint64_t i = 0; i < length; ++i)
            output[1 + i / 8] |= static_cast<uint8_t>(bits[i] << (7 - i % 8));
    }
    return static_cast<int>(octets) + 1;
}

int asn_decode_bit_array(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    if (!IsBitString(content, length) || size == nullptr)
        return -1;
    const uint64_t count = 8 * (length - 1) - content[0];
    if (count > INT_MAX || (output != nullptr && *size < count))
        return -1;
    if (output != nullptr)
        for (uint64_t i = 0; i < count; ++i)
            static_cast<uint8_t*>(output)[i] = content[1 + i / 8] >> (7 - i % 8) & 1;
    *size = count;
    return static_cast<int>(count);
}
