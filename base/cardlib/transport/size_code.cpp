#include "base/cardlib/transport/size_code.h"

#include "common/bytes/byte_block.h"

uint64_t BKMD_GetBigEndian(const uint8_t* bytes, size_t length)
{
    uint64_t value = 0;
    for (size_t i = 0; i < length; ++i)
        value = value << 8 | bytes[i];
    return value;
}

void BKMD_PutBigEndian(uint8_t* bytes, uint64_t value, size_t length)
{
    for (; length > 0; value >>= 8)
        bytes[--length] = static_cast<uint8_t>(value);
}

void BKMD_ReverseBytes(uint8_t* bytes, size_t length)
{
    if (bytes != nullptr)
        ReverseBytes(bytes, length);
}

uint64_t BKMD_DecodeSize(const uint8_t* code) { return BKMD_GetBigEndian(code, 2) + code[2] * kSizeCodeUnit; }

BKMD_RESULT BKMD_EncodeSize(uint8_t* code, uint64_t size)
{
    if (size > kLargestCodedSize)
        return SCARD_E_INVALID_VALUE;
    BKMD_PutBigEndian(code, size % kSizeCodeUnit, 2);
    code[2] = static_cast<uint8_t>(size / kSizeCodeUnit);
    return 0;
}
