/// The rows that a token's mechanism table is made of, and what keys may be used for.
#pragma once

#include "pkcs11/api/cryptoki.h"

constexpr CK_KEY_TYPE kAnyKeyType = ~0UL;

struct mechanism_row
{
    CK_MECHANISM_TYPE type;
    CK_FLAGS flags;
    CK_ULONG minKeySize; // bits for RSA and EC, bytes for the symmetric ciphers
    CK_ULONG maxKeySize;
    CK_KEY_TYPE keyType;
};

// The flags of the rows that a card serves.
constexpr CK_FLAGS kCardGenerates = CKF_HW | CKF_GENERATE_KEY_PAIR;
constexpr CK_FLAGS kCardSigns = CKF_HW | CKF_SIGN | CKF_VERIFY;
constexpr CK_FLAGS kCardEncrypts = CKF_HW | CKF_ENCRYPT | CKF_DECRYPT | CKF_WRAP | CKF_UNWRAP;

constexpr mechanism_row RsaRow(CK_MECHANISM_TYPE type, CK_FLAGS flags = kCardSigns)
{
    return {type, flags, 512, 4096, CKK_RSA};
}

// The purposes for CP11CardToken::setAllowedMechanisms.
constexpr CK_FLAGS kEcPublicKeyPurposes = CKF_VERIFY | CKF_VERIFY_RECOVER;
constexpr CK_FLAGS kEcPrivateKeyPurposes = CKF_SIGN | CKF_SIGN_RECOVER;
constexpr CK_FLAGS kPublicKeyPurposes = kEcPublicKeyPurposes | CKF_ENCRYPT | CKF_WRAP;
constexpr CK_FLAGS kPrivateKeyPurposes = kEcPrivateKeyPurposes | CKF_DECRYPT | CKF_UNWRAP;
constexpr CK_FLAGS kSecretKeyPurposes = CKF_ENCRYPT | CKF_DECRYPT | CKF_WRAP | CKF_UNWRAP;

/// Keys of double length go with the mechanisms of triple DES.
constexpr CK_KEY_TYPE ToCipherKeyType(CK_KEY_TYPE keyType) { return keyType == CKK_DES2 ? CKK_DES3 : keyType; }
