/// RSA keys as PKCS#1 writes them. Numbers are big-endian and without a sign octet.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/asn/asn_release.h"

#include <cstdint>
#include <memory>
#include <vector>

struct asn_rsa_public_key
{
    std::vector<uint8_t> modulus;
    std::vector<uint8_t> exponent;
};

/// Null unless the input is exactly one RSAPublicKey.
asn_rsa_public_key* asn_rsa_public_key_init(const void* data, uint64_t length);
/// The DER size, 0 on failure; written when there is an output.
int asn_rsa_public_key_build(const asn_rsa_public_key* key, uint8_t* output = nullptr);
void asn_rsa_public_key_free(asn_rsa_public_key* key);
using asn_rsa_public_key_ptr = std::unique_ptr<asn_rsa_public_key, asn_release<asn_rsa_public_key_free>>;

struct asn_rsa_private_key
{
    CSecureBytes n;
    CSecureBytes e;
    CSecureBytes d;
    CSecureBytes p;
    CSecureBytes q;
    CSecureBytes dp;
    CSecureBytes dq;
    CSecureBytes qinv;
};

/// Null unless the input is exactly one RSAPrivateKey with two primes.
asn_rsa_private_key* asn_rsa_private_key_init(const void* data, uint64_t length);
/// The DER size, 0 on failure; written when there is an output.
int asn_rsa_private_key_build(const asn_rsa_private_key* key, uint8_t* output = nullptr);
void asn_rsa_private_key_free(asn_rsa_private_key* key);
using asn_rsa_private_key_ptr = std::unique_ptr<asn_rsa_private_key, asn_release<asn_rsa_private_key_free>>;
