/// RSA keys: their numbers, checks, and new ones.
#include "crypto/keys/rsa_key.h"

#include "common/random_source.h"
#include "crypto/mbedtls_rsa.h"

namespace {

constexpr mbedtls_mpi mbedtls_rsa_context::*kNumbers[] = {
    &mbedtls_rsa_context::N, &mbedtls_rsa_context::E,  &mbedtls_rsa_context::D,  &mbedtls_rsa_context::P,
    &mbedtls_rsa_context::Q, &mbedtls_rsa_context::DP, &mbedtls_rsa_context::DQ, &mbedtls_rsa_context::QP};

/// Null for an id that names no number.
mbedtls_mpi* FindNumber(mbedtls_rsa_context& rsa, uint64_t id)
{
    return id >= RSA_A_MODULUS && id <= RSA_A_COEFFICIENT ? &(rsa.*kNumbers[id - RSA_A_MODULUS]) : nullptr;
}

/// What mbed TLS has computed from the numbers must not outlive them.
void ForgetDerived(mbedtls_rsa_context& rsa)
{
    for (mbedtls_mpi* number : {&rsa.RN, &rsa.RP, &rsa.RQ, &rsa.Vi, &rsa.Vf})
        mbedtls_mpi_free(number);
}

} // namespace

void CRSA::free_context::operator()(mbedtls_rsa_context* context) const
{
    mbedtls_rsa_free(context);
    delete context;
}

CRSA::context_ptr CRSA::MakeContext()
{
    context_ptr rsa(new mbedtls_rsa_context);
    mbedtls_rsa_init(rsa.get());
    return rsa;
}

CRSA::CRSA() : CKeyAsymetric(kKeyFamilyRsa), m_rsa(MakeContext()) {}
CRSA::~CRSA() = default;

bool CRSA::SetAttribute(uint64_t id, const void* bytes, uint64_t length)
{
    if (bytes == nullptr || length == 0)
        return Report(KEY_ARGUMENTS_BAD);
    mbedtls_mpi* number = FindNumber(*m_rsa, id);
    if (number == nullptr)
        return CKeyAsymetric::SetAttribute(id, bytes, length);

    ForgetDerived(*m_rsa);
    const int failed = mbedtls_mpi_read_binary(number, static_cast<const uint8_t*>(bytes), length);
    m_rsa->len = mbedtls_mpi_size(&m_rsa->N);
    return Report(failed ? KEY_DATA_INVALID : KEY_OK);
}

bool CRSA::GetAttribute(uint64_t id, void* buffer, uint64_t* length)
{
    const mbedtls_mpi* number = FindNumber(*m_rsa, id);
    if (number == nullptr)
        return CKeyAsymetric::GetAttribute(id, buffer, length);
    CSecureBytes value;
    const bool read = Run([&] {
        value.resize(mbedtls_mpi_size(number));
        mbedtls_mpi_write_binary(number, value.data(), value.size());
    });
    return read && ReportValue(value.data(), value.size(), buffer, length);
}

bool CRSA::SetParam(uint64_t id, uint64_t value)
{
    if (id != RSA_P_MODULUS_BITS)
        return CKeyAsymetric::SetParam(id, value);
    m_modulusBits = value;
    return Report(value != 0 ? KEY_OK : KEY_DATA_INVALID);
}

bool CRSA::GetParam(uint64_t id, uint64_t* value)
{
    if (id != RSA_P_MODULUS_BITS)
        return CKeyAsymetric::GetParam(id, value);
    *value = m_modulusBits;
    return Report(KEY_OK);
}

uint64_t CRSA::GetKeyBytes() const { return m_rsa->len != 0 ? m_rsa->len : m_modulusBits / 8; }

void CRSA::Clear()
{
    m_rsa = MakeContext();
    CKeyAsymetric::Clear();
}

bool CRSA::CheckPrivateKey()
{
    return Report(mbedtls_rsa_check_privkey(m_rsa.get()) == 0 ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

bool CRSA::CheckPublicKey()
{
    return Report(mbedtls_rsa_check_pubkey(m_rsa.get()) == 0 ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

bool CRSA::GenerateKey()
{
    return Run([&] {
        uint8_t bytes[4] = {};
        Require(m_modulusBits != 0 && mbedtls_mpi_write_binary(&m_rsa->E, bytes, sizeof bytes) == 0,
                KEY_ATTRIBUTE_TYPE_INVALID);
        // mbed TLS would search for primes for hours above the largest number that it keeps, and for ever with an even
        // exponent.
        const uint32_t exponent = uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
        Require(m_modulusBits <= MBEDTLS_MPI_MAX_BITS && exponent <= INT32_MAX && exponent % 2 == 1,
                KEY_TYPE_INCONSISTENT);

        context_ptr rsa = MakeContext(); // a failure leaves the numbers that are set
        Require(mbedtls_rsa_gen_key(rsa.get(), FillRandomForMbedTls, nullptr, static_cast<unsigned>(m_modulusBits),
                                    static_cast<int>(exponent)) == 0,
                KEY_TYPE_INCONSISTENT);
        m_rsa = std::move(rsa);
    });
}
