#include "crypto/keys/symmetric_ciphers.h"

#include <mbedtls/des.h>

bool CDES::SetAttribute(uint64_t id, const void* bytes, uint64_t length)
{
    if (!CKeySymetric::SetAttribute(id, bytes, length))
        return false;
    return Report(id == SYM_A_VALUE && !HasKey() ? KEY_TYPE_INCONSISTENT : KEY_OK);
}

bool CDES::GenerateKey(uint64_t length)
{
    if (!CKeySymetric::GenerateKey(length))
        return false;
    SetParity(m_key, m_keyLength);
    return true;
}

bool CDES::HasKey() const { return CKeySymetric::HasKey() && (!m_checkParity || CheckParity(m_key, m_keyLength)); }

bool CDES::CheckParity(const uint8_t* key, uint64_t length)
{
    for (uint64_t at = 0; at + MBEDTLS_DES_KEY_SIZE <= length; at += MBEDTLS_DES_KEY_SIZE)
        if (mbedtls_des_key_check_key_parity(key + at) != 0)
            return false;
    return true;
}

void CDES::SetParity(uint8_t* key, uint64_t length)
{
    for (uint64_t at = 0; at + MBEDTLS_DES_KEY_SIZE <= length; at += MBEDTLS_DES_KEY_SIZE)
        mbedtls_des_key_set_parity(key + at);
}
