/// Tags, lengths and object identifiers in the form that the card layers ask for.
#include "common/bytes/hex_text.h"
#include "common/tlv/tlv.h"

#include <cstring>

int c_tlv::decode_tag(const void* octets, uint64_t available, uint32_t* cls, uint32_t* constructed, uint64_t* number)
{
    CBerTag tag;
    const size_t size = DecodeBerTag(octets, available, &tag);
    if (size > 0) {
        report(cls, tag.cls);
        report(constructed, tag.constructed);
        report(number, tag.number);
    }
    return static_cast<int>(size);
}

int c_tlv::encode_tag(uint32_t cls, uint32_t constructed, uint64_t number, uint8_t* buffer)
{
    return static_cast<int>(EncodeBerTag({cls, constructed, number}, buffer));
}

int c_tlv::encode_tag_text(const char* tag, uint8_t* buffer)
{
    CBerTag parsed;
    if (!parse_tag_text(tag, &parsed.cls, &parsed.constructed, &parsed.number))
        return 0;
    return static_cast<int>(EncodeBerTag(parsed, buffer));
}

int c_tlv::decode_length(const void* octets, uint64_t available, int32_t* length)
{
    int32_t decoded = 0;
    const size_t size = DecodeBerLength(octets, available, &decoded);
    if (size > 0)
        report(length, decoded);
    return static_cast<int>(size);
}

int c_tlv::encode_length(uint32_t length, uint8_t* buffer) { return static_cast<int>(EncodeBerLength(length, buffer)); }

int c_tlv::hex_to_bytes(const char* hex_text, uint64_t length, uint8_t* buffer)
{
    const int64_t size = hex_text != nullptr ? HexToBytes(hex_text, length, nullptr, 0) : 0;
    if (size <= 0)
        return 0;
    return static_cast<int>(HexToBytes(hex_text, length, buffer, static_cast<size_t>(size)));
}

int c_tlv::int_size(int32_t value) { return static_cast<int>(EncodeBerInt(value, nullptr)); }

int c_tlv::oid_text_to_der(const char* text, uint64_t length, uint8_t* buffer)
{
    if (text == nullptr && length == 0)
        return 0;
    const size_t size = text != nullptr ? EncodeBerOid(text, length, nullptr) : 0;
    if (size == 0)
        return -1;
    return static_cast<int>(EncodeBerOid(text, length, buffer));
}

int c_tlv::oid_der_to_text(const void* octets, uint64_t length, char* buffer, uint64_t* size)
{
    if (octets == nullptr || length == 0 || size == nullptr)
        return -1;
    char text[kBerOidTextSize];
    const uint64_t needed = DecodeBerOid(octets, length, text) + 1;
    if (buffer != nullptr && *size >= needed)
        memcpy(buffer, text, needed);
    *size = needed;
    return static_cast<int>(length);
}

namespace {

/// The content octets of a text, or nothing for a null text; false when it is malformed.
bool convert_oid(const char* text, CByteBlock& octets)
{
    if (text == nullptr)
        return true;
    const size_t length = strlen(text);
    const size_t size = EncodeBerOid(text, length, nullptr);
    if (size == 0 || !octets.Resize(size))
        return false;
    EncodeBerOid(text, length, octets.GetData());
    return true;
}

} // namespace

bool c_tlv::set_oid(const char* text)
{
    CByteBlock octets;
    return convert_oid(text, octets) && set_item("06", octets.GetLength(), octets.GetData());
}

bool c_tlv::append_oid(const char* text)
{
    CByteBlock octets;
    return convert_oid(text, octets) && append_item("06", octets.GetLength(), octets.GetData());
}
