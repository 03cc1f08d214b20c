/// The types of secret keys: their ciphers, generators and lengths.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/keys/key_symetric.h"
#include "pkcs11/api/cryptoki.h"

#include <memory>

struct secret_key_type
{
    CK_KEY_TYPE keyType;
    std::unique_ptr<CKeySymetric> (*make)();
    CK_MECHANISM_TYPE generator;
    CK_ULONG minLength; // in bytes, and in steps of 8
    CK_ULONG maxLength;

    bool HasLength(CK_ULONG length) const { return length >= minLength && length <= maxLength && length % 8 == 0; }
};

/// Null for any other type.
const secret_key_type* FindSecretKeyType(CK_KEY_TYPE keyType);
/// CKR_KEY_TYPE_INCONSISTENT for any other type.
const secret_key_type& GetSecretKeyType(CK_KEY_TYPE keyType);

/// CKA_CHECK_VALUE: the beginning of a block of zeros, encrypted with this key. Throws the key's error.
CSecureBytes ComputeCheckValue(CKeySymetric& key);
