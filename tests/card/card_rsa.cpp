#include "tests/card/card_rsa.h"

namespace {

struct Number
{
    Number() { mbedtls_mpi_init(&value); }
    explicit Number(const Bytes& bytes) : Number() { mbedtls_mpi_read_binary(&value, bytes.data(), bytes.size()); }
    ~Number() { mbedtls_mpi_free(&value); }
    Number(const Number&) = delete;
    Number& operator=(const Number&) = delete;

    Bytes write(size_t size) const
    {
        Bytes bytes(size);
        mbedtls_mpi_write_binary(&value, bytes.data(), size);
        return bytes;
    }

    mbedtls_mpi value;
};

bool isEqual(const Number& first, const Number& second)
{
    return mbedtls_mpi_cmp_mpi(&first.value, &second.value) == 0;
}

} // namespace

bool CardRsa::load(const RsaComponents& given)
{
    const Number n(given.modulus), e(given.publicExponent), p(given.prime1), q(given.prime2);
    if (mbedtls_rsa_import(&m_context, &n.value, &p.value, &q.value, nullptr, &e.value) != 0 ||
        mbedtls_rsa_complete(&m_context) != 0 || mbedtls_rsa_check_privkey(&m_context) != 0)
        return false;
    Number dp, dq, qp;
    return mbedtls_rsa_export_crt(&m_context, &dp.value, &dq.value, &qp.value) == 0 &&
           isEqual(dp, Number(given.exponent1)) && isEqual(dq, Number(given.exponent2)) &&
           isEqual(qp, Number(given.coefficient));
}

bool CardRsa::loadPrimes(const Bytes& prime1, const Bytes& prime2)
{
    const Number e(Bytes{0x01, 0x00, 0x01}), p(prime1), q(prime2);
    return mbedtls_rsa_import(&m_context, nullptr, &p.value, &q.value, nullptr, &e.value) == 0 &&
           mbedtls_rsa_complete(&m_context) == 0;
}

bool CardRsa::generate(size_t bits, int publicExponent, CardRandom& random)
{
    return mbedtls_rsa_gen_key(&m_context, CardRandom::fill, &random, static_cast<unsigned>(bits), publicExponent) == 0;
}

RsaComponents CardRsa::components() const
{
    Number n, e, p, q, dp, dq, qp;
    mbedtls_rsa_export(&m_context, &n.value, &p.value, &q.value, nullptr, &e.value);
    mbedtls_rsa_export_crt(&m_context, &dp.value, &dq.value, &qp.value);
    const size_t size = mbedtls_rsa_get_len(&m_context);
    const size_t half = (size + 1) / 2;
    return {n.write(size),  e.write(mbedtls_mpi_size(&e.value)),
            p.write(half),  q.write(half),
            dp.write(half), dq.write(half),
            qp.write(half)};
}

Bytes CardRsa::applyPrivateKey(const Bytes& block, CardRandom& random)
{
    Bytes result(mbedtls_rsa_get_len(&m_context));
    const bool isDone = block.size() == result.size() &&
                        mbedtls_rsa_private(&m_context, CardRandom::fill, &random, block.data(), result.data()) == 0;
    return isDone ? result : Bytes{};
}

Bytes CardRsa::signPkcs1(mbedtls_md_type_t hash, const Bytes& data, CardRandom& random)
{
    mbedtls_rsa_set_padding(&m_context, MBEDTLS_RSA_PKCS_V15, MBEDTLS_MD_NONE);
    Bytes signature(mbedtls_rsa_get_len(&m_context));
    const bool isSigned =
        mbedtls_rsa_pkcs1_sign(&m_context, CardRandom::fill, &random, hash, static_cast<unsigned>(data.size()),
                               data.data(), signature.data()) == 0;
    return isSigned ? signature : Bytes{};
}

Bytes CardRsa::signPss(mbedtls_md_type_t hash, const Bytes& data, CardRandom& random)
{
    mbedtls_rsa_set_padding(&m_context, MBEDTLS_RSA_PKCS_V21, hash);
    Bytes signature(mbedtls_rsa_get_len(&m_context));
    const auto size = static_cast<unsigned>(data.size());
    const bool isSigned = mbedtls_rsa_rsassa_pss_sign_ext(&m_context, CardRandom::fill, &random, hash, size,
                                                          data.data(), static_cast<int>(size), signature.data()) == 0;
    return isSigned ? signature : Bytes{};
}

bool CardRsa::decipherPkcs1(const Bytes& data, Bytes& plain, CardRandom& random)
{
    mbedtls_rsa_set_padding(&m_context, MBEDTLS_RSA_PKCS_V15, MBEDTLS_MD_NONE);
    plain.resize(data.size());
    size_t length = 0;
    const int result = mbedtls_rsa_pkcs1_decrypt(&m_context, CardRandom::fill, &random, &length, data.data(),
                                                 plain.data(), plain.size());
    plain.resize(length);
    return result == 0;
}

bool CardRsa::decipherOaep(mbedtls_md_type_t hash, const Bytes& data, Bytes& plain, CardRandom& random)
{
    mbedtls_rsa_set_padding(&m_context, MBEDTLS_RSA_PKCS_V21, hash);
    plain.resize(data.size());
    size_t length = 0;
    const int result = mbedtls_rsa_pkcs1_decrypt(&m_context, CardRandom::fill, &random, &length, data.data(),
                                                 plain.data(), plain.size());
    plain.resize(length);
    return result == 0;
}
