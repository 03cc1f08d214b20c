/// The ciphers of the simulated cards, straight from mbed TLS: the system's own classes are what the cards test.
#pragma once

#include "tests/card/bytes.h"

#include <mbedtls/ecp.h>

Bytes sha256(const Bytes& data);

/// Whole blocks, no padding. An empty vector stands for zeros.
Bytes aesEncrypt(const Bytes& key, const Bytes& iv, const Bytes& data);
Bytes aesDecrypt(const Bytes& key, const Bytes& iv, const Bytes& data);
/// The first 8 bytes of the AES-CMAC.
Bytes aesMac(const Bytes& key, const Bytes& data);

/// CBC with a key of 16 or 24 bytes; whole blocks, no padding. An empty vector stands for zeros.
Bytes tripleDesEncrypt(const Bytes& key, const Bytes& data, const Bytes& iv = {});
Bytes tripleDesDecrypt(const Bytes& key, const Bytes& data);

/// Random bytes that a seed repeats.
class CardRandom
{
public:
    /// The first bytes may be given, to meet a known answer.
    explicit CardRandom(Bytes seed, Bytes first = {}) : m_seed(std::move(seed)), m_pool(std::move(first)) {}

    Bytes draw(size_t size);
    /// For mbed TLS, with the source as `self`.
    static int fill(void* self, unsigned char* output, size_t size);

private:
    Bytes m_seed;
    Bytes m_pool;
    uint32_t m_counter = 0;
};

// Points are 04 X Y, signatures r and s, all in the full length of the field.

Bytes drawPrivateValue(mbedtls_ecp_group_id curve, CardRandom& random);
/// Empty when the private value is out of range.
Bytes publicPoint(mbedtls_ecp_group_id curve, const Bytes& privateValue);
bool isOnCurve(mbedtls_ecp_group_id curve, const Bytes& point);
/// Without a random source always the same signature (RFC 6979).
Bytes ecdsaSign(mbedtls_ecp_group_id curve, const Bytes& privateValue, const Bytes& hash, CardRandom* random = nullptr);
bool ecdsaVerify(mbedtls_ecp_group_id curve, const Bytes& point, const Bytes& hash, const Bytes& signature);
/// The x-coordinate of the common point; empty for a bad point.
Bytes agreeOnKey(mbedtls_ecp_group_id curve, const Bytes& privateValue, const Bytes& point);

struct CurveParameters
{
    Bytes p;
    Bytes a;
    Bytes b;
    Bytes g;
    Bytes order;
    Bytes cofactor;
};
CurveParameters curveParameters(mbedtls_ecp_group_id curve);
