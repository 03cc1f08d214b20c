#include "crypto/aes_cmac.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>
#include <cstring>
#include <functional>

namespace {

bool HasKey(const aes_cmac_context& context) { return context.aes.nr != 0; }

/// Encrypts one block onto the chaining value.
void Chain(aes_cmac_context* context, const uint8_t* block)
{
    uint8_t unused[kCmacLength];
    mbedtls_aes_crypt_cbc(&context->aes, MBEDTLS_AES_ENCRYPT, kCmacLength, context->x, block, unused);
}

/// Multiplication by x in the field of 2^128 elements.
void Double(const uint8_t* input, uint8_t* output)
{
    const uint8_t carry = input[0] >> 7;
    for (int i = 0; i < kCmacLength - 1; ++i)
        output[i] = static_cast<uint8_t>(input[i] << 1 | input[i + 1] >> 7);
    output[kCmacLength - 1] = static_cast<uint8_t>(input[kCmacLength - 1] << 1 ^ carry * 0x87);
}

} // namespace

aes_cmac_context::~aes_cmac_context() { SecureWipe(this, sizeof *this); }

bool aes_cmac_init(aes_cmac_context* context, const uint8_t* key, uint32_t key_bits)
{
    SecureWipe(context, sizeof *context);
    if (mbedtls_aes_setkey_enc(&context->aes, key, key_bits) != 0)
        return false;

    Chain(context, context->x); // the encrypted zero block
    Double(context->x, context->k1);
    Double(context->k1, context->k2);
    SecureWipe(context->x, sizeof context->x);
    return true;
}

void aes_cmac_update(aes_cmac_context* context, const uint8_t* data, int32_t length)
{
    if (!HasKey(*context))
        return;
    while (length > 0) {
        if (context->pending_count == kCmacLength) {
            Chain(context, context->pending);
            context->pending_count = 0;
        }
        const int32_t count = std::min(length, kCmacLength - context->pending_count);
        memcpy(context->pending + context->pending_count, data, static_cast<size_t>(count));
        context->pending_count += count;
        data += count;
        length -= count;
    }
}

bool aes_cmac_final(aes_cmac_context* context, uint8_t* mac)
{
    if (!HasKey(*context))
        return false;
    const uint8_t* subkey = context->k1;
    if (context->pending_count < kCmacLength) {
        context->pending[context->pending_count] = 0x80;
        std::fill(context->pending + context->pending_count + 1, context->pending + kCmacLength, uint8_t{0});
        subkey = context->k2;
    }
    // In place: beside the message, the result would give the subkey away.
    std::transform(subkey, subkey + kCmacLength, context->pending, context->pending, std::bit_xor<>());
    Chain(context, context->pending);
    memcpy(mac, context->x, kCmacLength);
    return true;
}
