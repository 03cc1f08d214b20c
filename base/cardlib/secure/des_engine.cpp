#include "base/cardlib/secure/des_engine.h"

#include "common/bytes/secure_bytes.h"

#include <mbedtls/des.h>

namespace {

bool IsTripleDesKey(size_t length) { return length == kTwoKeyDesLength || length == kThreeKeyDesLength; }

/// The round keys of one call.
class BKMD_DES_CTX
{
public:
    BKMD_DES_CTX() { mbedtls_des3_init(&m_context); }
    ~BKMD_DES_CTX() { mbedtls_des3_free(&m_context); }

    BKMD_DES_CTX(const BKMD_DES_CTX&) = delete;
    BKMD_DES_CTX& operator=(const BKMD_DES_CTX&) = delete;

    /// A short key is repeated: K1 K2 K1 is two-key triple DES, and K1 K1 K1 is single DES.
    bool SetKey(const uint8_t* key, size_t length, bool encrypt)
    {
        uint8_t threeKeys[kThreeKeyDesLength];
        CScopedWipe wipe(threeKeys);
        for (size_t i = 0; i < sizeof threeKeys; ++i)
            threeKeys[i] = key[i % length];
        m_direction = encrypt ? MBEDTLS_DES_ENCRYPT : MBEDTLS_DES_DECRYPT;
        return (encrypt ? mbedtls_des3_set3key_enc : mbedtls_des3_set3key_dec)(&m_context, threeKeys) == 0;
    }

    bool RunEcb(uint8_t* data, size_t length)
    {
        for (uint8_t* block = data; block != data + length; block += kDesBlockLength)
            if (mbedtls_des3_crypt_ecb(&m_context, block, block) != 0)
                return false;
        return true;
    }

    bool RunCbc(uint8_t* data, size_t length, const uint8_t* iv)
    {
        uint8_t chain[kDesBlockLength] = {};
        CScopedWipe wipe(chain);
        if (iv != nullptr)
            memcpy(chain, iv, sizeof chain);
        return mbedtls_des3_crypt_cbc(&m_context, m_direction, length, chain, data, data) == 0;
    }

private:
    mbedtls_des3_context m_context;
    int m_direction = MBEDTLS_DES_ENCRYPT;
};

} // namespace

BKMD_RESULT BKMD_DES_Crypt(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length, const uint8_t* iv,
                           size_t, BKMD_DES_MODE mode, bool encrypt)
{
    if (length == nullptr || *length % kDesBlockLength != 0 ||
        (keyLength != kSingleDesKeyLength && !IsTripleDesKey(keyLength)))
        return SCARD_E_INVALID_VALUE;
    BKMD_DES_CTX context;
    if (key == nullptr || data == nullptr || !context.SetKey(key, keyLength, encrypt))
        return SCARD_E_UNEXPECTED;
    const bool done = mode == BK_MD_DES_CBC ? context.RunCbc(data, *length, iv) : context.RunEcb(data, *length);
    return done ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT BKMD_DES_TripleEcb(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length, bool encrypt)
{
    if (!IsTripleDesKey(keyLength))
        return SCARD_E_UNEXPECTED;
    return BKMD_DES_Crypt(key, keyLength, data, length, nullptr, 0, BK_MD_DES_ECB, encrypt);
}

BKMD_RESULT BKMD_DES_TripleCbc(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length, const uint8_t* iv,
                               size_t ivLength, bool encrypt)
{
    if (!IsTripleDesKey(keyLength))
        return SCARD_E_UNEXPECTED;
    return BKMD_DES_Crypt(key, keyLength, data, length, iv, ivLength, BK_MD_DES_CBC, encrypt);
}
