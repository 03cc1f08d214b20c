#include "common/bytes/text_test.h"
#include "crypto/asn/asn_codecs.h"
#include "crypto/asn/asn_internal.h"

#include <algorithm>
#include <cstring>

namespace {

bool IsDigit(uint8_t c) { return c >= '0' && c <= '9'; }

bool IsNumeric(uint8_t c) { return c == ' ' || IsDigit(c); }

bool IsPrintable(uint8_t c)
{
    return IsNumeric(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
           (c != 0 && strchr("'()+,-./:=?", c) != nullptr);
}

bool IsVisible(uint8_t c) { return c >= 0x20 && c <= 0x7E; }

bool IsIa5(uint8_t c) { return c < 0x80; }

bool AllIn(bool (*set)(uint8_t), const void* text, uint64_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(text);
    return asn_is_input(text, length) && std::all_of(bytes, bytes + length, set);
}

} // namespace

int asn_encode_utf8(const void* input, uint64_t length, uint8_t* output)
{
    return IsValidUtf8(input, length) ? asn_encode_octets(input, length, output) : -1;
}

int asn_decode_utf8(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return IsValidUtf8(content, length) ? asn_decode_octets(content, length, output, size) : -1;
}

int asn_encode_numeric(const void* input, uint64_t length, uint8_t* output)
{
    return AllIn(IsNumeric, input, length) ? asn_encode_octets(input, length, output) : -1;
}

int asn_decode_numeric(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return AllIn(IsNumeric, content, length) ? asn_decode_octets(content, length, output, size) : -1;
}

int asn_encode_printable(const void* input, uint64_t length, uint8_t* output)
{
    return AllIn(IsPrintable, input, length) ? asn_encode_octets(input, length, output) : -1;
}

int asn_decode_printable(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return AllIn(IsPrintable, content, length) ? asn_decode_octets(content, length, output, size) : -1;
}

int asn_encode_ia5(const void* input, uint64_t length, uint8_t* output)
{
    return AllIn(IsIa5, input, length) ? asn_encode_octets(input, length, output) : -1;
}

int asn_decode_ia5(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return AllIn(IsIa5, content, length) ? asn_decode_octets(content, length, output, size) : -1;
}

int asn_encode_visible(const void* input, uint64_t length, uint8_t* output)
{
    return AllIn(IsVisible, input, length) ? asn_encode_octets(input, length, output) : -1;
}

int asn_decode_visible(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return AllIn(IsVisible, content, length) ? asn_decode_octets(content, length, output, size) : -1;
}
