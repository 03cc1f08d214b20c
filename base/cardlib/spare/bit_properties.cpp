#include "base/cardlib/spare/bit_properties.h"

#include <cstring>

namespace cardlib {
namespace {

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "a flag is the first bytes of a number");

bool IsFlag(const bit_property& property) { return property.width == 1; }
size_t GetValueSize(const bit_property& property) { return IsFlag(property) ? sizeof(uint16_t) : sizeof(uint64_t); }
uint64_t GetLargestValue(const bit_property& property) { return (1u << property.width) - 1; }

} // namespace

BKMD_RESULT GetProperty(const uint8_t* bytes, const bit_property& property, void* value, size_t* size)
{
    if (value == nullptr || size == nullptr || *size < GetValueSize(property))
        return SCARD_E_INVALID_VALUE;
    const uint64_t number = bytes[property.byte] >> property.shift & GetLargestValue(property);
    *size = GetValueSize(property);
    memcpy(value, &number, *size);
    return 0;
}

BKMD_RESULT SetProperty(uint8_t* bytes, const bit_property& property, const void* value, size_t size)
{
    if (bytes == nullptr || value == nullptr || size < GetValueSize(property) ||
        (IsFlag(property) && size != GetValueSize(property)))
        return SCARD_E_INVALID_VALUE;
    uint64_t number = 0;
    memcpy(&number, value, GetValueSize(property));
    if (IsFlag(property))
        number = number != 0;
    if (number > GetLargestValue(property))
        return SCARD_E_INVALID_VALUE;
    uint8_t& byte = bytes[property.byte];
    byte = static_cast<uint8_t>((byte & ~(GetLargestValue(property) << property.shift)) | number << property.shift);
    return 0;
}

} // namespace cardlib
