/// The numbers of an RSA key, as an object and as a software key name them.
#pragma once

#include "crypto/keys/rsa_key.h"
#include "pkcs11/api/cryptoki.h"

struct rsa_component
{
    CK_ATTRIBUTE_TYPE attribute;
    uint64_t keyAttribute;
    const char* name;
};

/// The first two are the public key.
constexpr size_t kPublicRsaComponents = 2;
constexpr rsa_component kRsaComponents[] = {
    {CKA_MODULUS, RSA_A_MODULUS, "CKA_MODULUS"},
    {CKA_PUBLIC_EXPONENT, RSA_A_PUBLIC_EXPONENT, "CKA_PUBLIC_EXPONENT"},
    {CKA_PRIVATE_EXPONENT, RSA_A_PRIVATE_EXPONENT, "CKA_PRIVATE_EXPONENT"},
    {CKA_PRIME_1, RSA_A_PRIME_1, "CKA_PRIME_1"},
    {CKA_PRIME_2, RSA_A_PRIME_2, "CKA_PRIME_2"},
    {CKA_EXPONENT_1, RSA_A_EXPONENT_1, "CKA_EXPONENT_1"},
    {CKA_EXPONENT_2, RSA_A_EXPONENT_2, "CKA_EXPONENT_2"},
    {CKA_COEFFICIENT, RSA_A_COEFFICIENT, "CKA_COEFFICIENT"},
};
