/*
 * Wraps AES-CBC, a shortened AES-CMAC and a comparison in constant time into single calls that
 * keep no state between them.
 */
#include "ias/transport/aes.h"

#include "crypto/aes_cmac.h"

extern "C" { // the header of mbed TLS 2.28 does not say so itself
#include <mbedtls/constant_time.h>
}

bool aes_cbc(symmetric_direction direction, const CSecureBytes& key, const uint8_t* iv, const void* data,
             uint64_t length, void* output)
{
    constexpr uint8_t kZeros[kAesBlock] = {};
    CAES aes;
    // Process gets the address of this function's own copy of the length, so the caller's stays as
    // it is.
    return aes.SetAttribute(SYM_A_VALUE, key.data(), key.size()) && aes.SetParam(SYM_P_MODE, SYM_MODE_CBC) &&
           aes.SetAttribute(SYM_A_IV, iv != nullptr ? iv : kZeros, kAesBlock) && aes.Init(direction) &&
           aes.Process(data, length, output, &length);
}

bool aes_mac(const CSecureBytes& key, std::initializer_list<CByteRun> runs, uint8_t* mac)
{
    aes_cmac_context context;
    uint8_t whole[kCmacLength];
    // The key length is given in bits: 16 bytes make 128.
    if (!aes_cmac_init(&context, key.data(), static_cast<uint32_t>(8 * key.size())))
        return false;
    for (const CByteRun& run : runs)
        aes_cmac_update(&context, static_cast<const uint8_t*>(run.data), static_cast<int32_t>(run.size));
    if (!aes_cmac_final(&context, whole))
        return false;
    // Only the first 8 bytes of the CMAC go out, and on failure `mac` is left untouched.
    memcpy(mac, whole, kIasMacLength);
    return true;
}

bool is_same_secret(const void* first, const void* second, size_t length)
{
    return mbedtls_ct_memcmp(first, second, length) == 0;
}
