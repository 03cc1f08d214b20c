/*
 * Looks up which cipher, generation mechanism and range of key lengths in bytes belong to a
 * PKCS#11 key type, and computes a key's check value. FindSecretKeyType reports an unknown type as
 * null, GetSecretKeyType as an exception; both results point into a constant table and stay valid.
 */
#include "pkcs11/objects/secret_key_types.h"

#include "crypto/keys/symmetric_ciphers.h"
#include "pkcs11/api/p11_exception.h"

namespace {

constexpr CK_ULONG kCheckValueLength = 3;

// Gives the table a plain function for each cipher, so that a row can create its key object
// without a switch over types.
template <typename Cipher>
std::unique_ptr<CKeySymetric> Make()
{
    return std::make_unique<Cipher>();
}

constexpr secret_key_type kSecretKeyTypes[] = {
    {CKK_DES, Make<CDES>, CKM_DES_KEY_GEN, 8, 8},
    {CKK_DES2, Make<CDES>, CKM_DES2_KEY_GEN, 16, 16},
    {CKK_DES3, Make<CDES>, CKM_DES3_KEY_GEN, 24, 24},
    {CKK_AES, Make<CAES>, CKM_AES_KEY_GEN, 16, 32},
    {CKK_CAMELLIA, Make<CCAMELLIA>, CKM_CAMELLIA_KEY_GEN, 16, 32},
};

} // namespace

const secret_key_type* FindSecretKeyType(CK_KEY_TYPE keyType)
{
    for (const secret_key_type& row : kSecretKeyTypes)
        if (row.keyType == keyType)
            return &row;
    return nullptr;
}

const secret_key_type& GetSecretKeyType(CK_KEY_TYPE keyType)
{
    const secret_key_type* row = FindSecretKeyType(keyType);
    if (row == nullptr)
        throw CP11Exception(CKR_KEY_TYPE_INCONSISTENT);
    return *row;
}

// Encrypts one block in place and keeps its first 3 bytes, of 16 for AES. The key is left in ECB
// mode and set up for encryption, so a caller that goes on using it must set its own mode again.
CSecureBytes ComputeCheckValue(CKeySymetric& key)
{
    uint64_t length = 0;
    if (!key.SetParam(SYM_P_MODE, SYM_MODE_ECB) || !key.Init(SYM_DIR_ENCRYPT) ||
        !key.GetParam(SYM_P_BLOCK_SIZE, &length))
        throw CP11Exception(key.GetLastError());
    CSecureBytes block(length);
    if (!key.Process(block.data(), block.size(), block.data(), &length))
        throw CP11Exception(key.GetLastError());
    block.resize(kCheckValueLength);
    return block;
}
