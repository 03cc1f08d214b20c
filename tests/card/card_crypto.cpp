#include "tests/card/card_crypto.h"

#include <mbedtls/aes.h>
#include <mbedtls/cmac.h>
#include <mbedtls/des.h>
#include <mbedtls/md.h>

#include <algorithm>
#include <stdexcept>

namespace {

void check(int result)
{
    if (result != 0)
        throw std::runtime_error("mbed TLS refused a cipher step of the simulated card: " + std::to_string(result));
}

Bytes aes(int mode, const Bytes& key, Bytes iv, const Bytes& data)
{
    iv.resize(16);
    Bytes output(data.size());
    mbedtls_aes_context context;
    mbedtls_aes_init(&context);
    const auto bits = static_cast<unsigned>(key.size() * 8);
    int result = mode == MBEDTLS_AES_ENCRYPT ? mbedtls_aes_setkey_enc(&context, key.data(), bits)
                                             : mbedtls_aes_setkey_dec(&context, key.data(), bits);
    if (result == 0)
        result = mbedtls_aes_crypt_cbc(&context, mode, data.size(), iv.data(), data.data(), output.data());
    mbedtls_aes_free(&context);
    check(result);
    return output;
}

Bytes tripleDes(int mode, Bytes key, Bytes iv, const Bytes& data)
{
    if (key.size() == 16) // the third key is the first
        key += slice(key, 0, 8);
    iv.resize(8);
    Bytes output(data.size());
    mbedtls_des3_context context;
    mbedtls_des3_init(&context);
    int result = mode == MBEDTLS_DES_ENCRYPT ? mbedtls_des3_set3key_enc(&context, key.data())
                                             : mbedtls_des3_set3key_dec(&context, key.data());
    if (result == 0)
        result = mbedtls_des3_crypt_cbc(&context, mode, data.size(), iv.data(), data.data(), output.data());
    mbedtls_des3_free(&context);
    check(result);
    return output;
}

} // namespace

Bytes sha256(const Bytes& data)
{
    Bytes hash(32);
    check(mbedtls_md(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), data.data(), data.size(), hash.data()));
    return hash;
}

Bytes aesEncrypt(const Bytes& key, const Bytes& iv, const Bytes& data)
{
    return aes(MBEDTLS_AES_ENCRYPT, key, iv, data);
}

Bytes aesDecrypt(const Bytes& key, const Bytes& iv, const Bytes& data)
{
    return aes(MBEDTLS_AES_DECRYPT, key, iv, data);
}

Bytes aesMac(const Bytes& key, const Bytes& data)
{
    const auto type = key.size() == 16   ? MBEDTLS_CIPHER_AES_128_ECB
                      : key.size() == 24 ? MBEDTLS_CIPHER_AES_192_ECB
                                         : MBEDTLS_CIPHER_AES_256_ECB;
    Bytes mac(16);
    check(mbedtls_cipher_cmac(mbedtls_cipher_info_from_type(type), key.data(), key.size() * 8, data.data(), data.size(),
                              mac.data()));
    mac.resize(8);
    return mac;
}

Bytes tripleDesEncrypt(const Bytes& key, const Bytes& data, const Bytes& iv)
{
    return tripleDes(MBEDTLS_DES_ENCRYPT, key, iv, data);
}

Bytes tripleDesDecrypt(const Bytes& key, const Bytes& data) { return tripleDes(MBEDTLS_DES_DECRYPT, key, {}, data); }

Bytes CardRandom::draw(size_t size)
{
    while (m_pool.size() < size) {
        Bytes block = m_seed;
        for (int shift = 24; shift >= 0; shift -= 8)
            block.push_back(static_cast<uint8_t>(m_counter >> shift));
        ++m_counter;
        m_pool += sha256(block);
    }
    const Bytes drawn = slice(m_pool, 0, size);
    m_pool.erase(m_pool.begin(), m_pool.begin() + size);
    return drawn;
}

int CardRandom::fill(void* self, unsigned char* output, size_t size)
{
    const Bytes drawn = static_cast<CardRandom*>(self)->draw(size);
    std::copy(drawn.begin(), drawn.end(), output);
    return 0;
}
