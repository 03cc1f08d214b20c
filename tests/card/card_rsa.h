/// An RSA private key on a simulated card.
#pragma once

#include "crypto/mbedtls_rsa.h"
#include "tests/card/card_crypto.h"

struct RsaComponents
{
    Bytes modulus;
    Bytes publicExponent;
    Bytes prime1;
    Bytes prime2;
    Bytes exponent1;
    Bytes exponent2;
    Bytes coefficient;
};

class CardRsa
{
public:
    CardRsa() { mbedtls_rsa_init(&m_context); }
    ~CardRsa() { mbedtls_rsa_free(&m_context); }
    CardRsa(const CardRsa&) = delete;
    CardRsa& operator=(const CardRsa&) = delete;

    /// False when they don't make one key.
    bool load(const RsaComponents& components);
    /// With the public exponent 65537.
    bool loadPrimes(const Bytes& prime1, const Bytes& prime2);
    bool generate(size_t bits, int publicExponent, CardRandom& random);
    RsaComponents components() const;

    // Empty when the data doesn't fit the key, the hash or the padding.
    Bytes applyPrivateKey(const Bytes& block, CardRandom& random); // adds and removes no padding
    Bytes signPkcs1(mbedtls_md_type_t hash, const Bytes& data, CardRandom& random);
    Bytes signPss(mbedtls_md_type_t hash, const Bytes& data, CardRandom& random);
    bool decipherPkcs1(const Bytes& data, Bytes& plain, CardRandom& random);
    bool decipherOaep(mbedtls_md_type_t hash, const Bytes& data, Bytes& plain, CardRandom& random);

private:
    mbedtls_rsa_context m_context;
};
