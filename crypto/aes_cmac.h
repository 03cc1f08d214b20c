/// AES-CMAC (RFC 4493) over a message that comes in pieces.
#pragma once

#include <cstdint>
#include <mbedtls/aes.h>

constexpr int32_t kCmacLength = 16;

struct aes_cmac_context
{
    aes_cmac_context() { mbedtls_aes_init(&aes); }
    ~aes_cmac_context(); // wipes the keys
    aes_cmac_context(const aes_cmac_context&) = delete;
    aes_cmac_context& operator=(const aes_cmac_context&) = delete;

    mbedtls_aes_context aes;
    uint8_t k1[kCmacLength] = {}; // goes into a last block that is full
    uint8_t k2[kCmacLength] = {}; // goes into one that is padded
    uint8_t pending[kCmacLength] = {};
    int32_t pending_count = 0;   // a full block waits too, as it may be the last
    uint8_t x[kCmacLength] = {}; // the chaining value
};

/// Starts a MAC. False for a key that has not 128, 192 or 256 bits; the context then has no key.
[[nodiscard]] bool aes_cmac_init(aes_cmac_context* context, const uint8_t* key, uint32_t key_bits);
void aes_cmac_update(aes_cmac_context* context, const uint8_t* data, int32_t length);
/// Writes the 16 bytes of the MAC. False without a key, and then nothing is written. The next MAC needs a new start.
[[nodiscard]] bool aes_cmac_final(aes_cmac_context* context, uint8_t* mac);
