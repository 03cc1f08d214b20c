#include "crypto/keys/ecc_key.h"

#include "common/bytes/hex_text.h"
#include "common/random_source.h"
#include "crypto/keys/ec_curve_table.h"
#include "crypto/keys/ecc_key_numbers.h"

#include <algorithm>
#include <cstring>
#include <mbedtls/ecdsa.h>

namespace {

constexpr uint8_t kUncompressed = 0x04;
constexpr uint64_t kMaxHash = 64;

/// r and s of a signature.
struct signature_numbers
{
    signature_numbers()
    {
        mbedtls_mpi_init(&r);
        mbedtls_mpi_init(&s);
    }
    ~signature_numbers()
    {
        mbedtls_mpi_free(&r);
        mbedtls_mpi_free(&s);
    }

    mbedtls_mpi r;
    mbedtls_mpi s;
};

} // namespace

CECC::CECC() : CKeyAsymetric(kKeyFamilyEcc), m_numbers(std::make_unique<numbers>()) {}
CECC::~CECC() = default;

void CECC::Clear()
{
    m_numbers = std::make_unique<numbers>();
    CKeyAsymetric::Clear();
}

uint64_t CECC::GetKeyBytes() const { return (m_keyBits + 7) / 8; }

bool CECC::SetAttribute(uint64_t id, const void* bytes, uint64_t length)
{
    if (bytes == nullptr || length == 0)
        return Report(KEY_ARGUMENTS_BAD);
    if (id == ECC_A_COFACTOR)
        return Report(KEY_OK);

    const auto* data = static_cast<const uint8_t*>(bytes);
    int failed = 0;
    if (mbedtls_mpi* number = m_numbers->FindNumber(id)) {
        failed = mbedtls_mpi_read_binary(number, data, length);
    } else if (mbedtls_ecp_point* point = m_numbers->FindPoint(id)) {
        mbedtls_ecp_point_free(point); // a refused point must not leave the old one to verify with
        const uint64_t half = (length - 1) / 2;
        failed = (id == ECC_A_PUBLIC_POINT && data[0] != kUncompressed) ||
                 mbedtls_mpi_read_binary(&point->X, data + 1, half) != 0 ||
                 mbedtls_mpi_read_binary(&point->Y, data + 1 + half, half) != 0 || mbedtls_mpi_lset(&point->Z, 1) != 0;
    } else {
        return CKeyAsymetric::SetAttribute(id, bytes, length);
    }

    if (id == ECC_A_PRIME)
        m_keyBits = mbedtls_mpi_bitlen(&m_numbers->p);
    if (id != ECC_A_PRIVATE_VALUE && id != ECC_A_PUBLIC_POINT)
        m_numbers->ForgetGroup();
    return Report(failed ? KEY_DATA_INVALID : KEY_OK);
}

bool CECC::GetAttribute(uint64_t id, void* buffer, uint64_t* length)
{
    CSecureBytes value;
    const bool read = Run([&] {
        if (const mbedtls_mpi* number = m_numbers->FindNumber(id)) {
            value.resize(mbedtls_mpi_size(number));
            mbedtls_mpi_write_binary(number, value.data(), value.size());
        } else if (const mbedtls_ecp_point* point = m_numbers->FindPoint(id)) {
            value.assign(1, 0);
            if (mbedtls_mpi_cmp_int(&point->Z, 0) == 0)
                return; // infinity
            const uint64_t width = mbedtls_mpi_size(&m_numbers->p);
            value.resize(1 + 2 * width);
            value[0] = kUncompressed;
            Require(mbedtls_mpi_write_binary(&point->X, value.data() + 1, width) == 0 &&
                        mbedtls_mpi_write_binary(&point->Y, value.data() + 1 + width, width) == 0,
                    KEY_DATA_INVALID);
        } else {
            Require(id == ECC_A_COFACTOR, KEY_ATTRIBUTE_TYPE_INVALID);
            value.assign(1, 1);
        }
    });
    return read && ReportValue(value.data(), value.size(), buffer, length);
}

bool CECC::GetParam(uint64_t id, uint64_t* value)
{
    if (id != ECC_P_KEY_BITS)
        return CKeyAsymetric::GetParam(id, value);
    *value = m_keyBits;
    return Report(KEY_OK);
}

bool CECC::SetAttributeHex(uint64_t id, const char* hexText)
{
    const size_t digits = hexText != nullptr ? strlen(hexText) : 0;
    CSecureBytes bytes(digits / 2);
    if (HexToBytes(hexText, digits, bytes.data(), bytes.size(), "") < 0)
        return Report(KEY_ARGUMENTS_BAD);
    return SetAttribute(id, bytes.data(), bytes.size());
}

bool CECC::SetParamString(uint64_t id, const char* text)
{
    if (text != nullptr && id != ECC_P_CURVE_OID)
        return Report(KEY_OK);
    const asn_ec_curve* curve = asn_ec_find_curve(asn_ec_curve_by_oid_text(text));
    const bool loaded = curve != nullptr && curve->selectable && SetAttributeHex(ECC_A_PRIME, curve->p) &&
                        SetAttributeHex(ECC_A_COEFFICIENT_A, curve->a) &&
                        SetAttributeHex(ECC_A_COEFFICIENT_B, curve->b) && SetAttributeHex(ECC_A_GENERATOR, curve->g) &&
                        SetAttributeHex(ECC_A_ORDER, curve->n) && SetAttributeHex(ECC_A_COFACTOR, curve->h);
    return Report(loaded ? KEY_OK : KEY_ARGUMENTS_BAD);
}

bool CECC::CheckPrivateKey()
{
    const mbedtls_ecp_group* group = m_numbers->GetGroup();
    const bool good = group != nullptr && mbedtls_ecp_check_privkey(group, &m_numbers->d) == 0;
    return Report(good ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

bool CECC::CheckPublicKey()
{
    const mbedtls_ecp_group* group = m_numbers->GetGroup();
    const bool good = group != nullptr && mbedtls_ecp_check_pubkey(group, &m_numbers->q) == 0;
    return Report(good ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

bool CECC::GenerateKey()
{
    if (m_keyBits == 0)
        return Report(KEY_ATTRIBUTE_TYPE_INVALID);
    mbedtls_ecp_group* group = m_numbers->GetGroup();
    const bool done = group != nullptr &&
                      mbedtls_ecp_gen_keypair(group, &m_numbers->d, &m_numbers->q, FillRandomForMbedTls, nullptr) == 0;
    if (!done) { // no half of a pair
        mbedtls_mpi_free(&m_numbers->d);
        mbedtls_ecp_point_free(&m_numbers->q);
    }
    return Report(done ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

bool CECC::DerivePublicPoint()
{
    mbedtls_ecp_group* group = m_numbers->GetGroup();
    const bool done = group != nullptr && mbedtls_ecp_mul(group, &m_numbers->q, &m_numbers->d, &group->G,
                                                          FillRandomForMbedTls, nullptr) == 0;
    if (!done)
        mbedtls_ecp_point_free(&m_numbers->q);
    return Report(done ? KEY_OK : KEY_TYPE_INCONSISTENT);
}

void CECC::Sign(const key_message& message)
{
    const uint64_t width = GetKeyBytes();
    m_output.assign(2 * width, 0);
    if (IsPrepareOnly()) {
        // On a short curve a long digest needs more room than the signature.
        m_output.resize(std::max(2 * width, message.digest != DIGEST_NONE ? message.length : 0));
        if (message.digest != DIGEST_NONE)
            memcpy(m_output.data(), message.data, message.length);
        return;
    }
    Require(message.length <= kMaxHash, KEY_DATA_INVALID);
    mbedtls_ecp_group* group = m_numbers->GetGroup();
    signature_numbers signature;
    Require(group != nullptr &&
                mbedtls_ecdsa_sign(group, &signature.r, &signature.s, &m_numbers->d, message.data, message.length,
                                   FillRandomForMbedTls, nullptr) == 0 &&
                mbedtls_mpi_write_binary(&signature.r, m_output.data(), width) == 0 &&
                mbedtls_mpi_write_binary(&signature.s, m_output.data() + width, width) == 0,
            KEY_DATA_INVALID);
}

void CECC::Verify(const key_message& message)
{
    Require(m_output.size() <= 2 * GetKeyBytes(), KEY_SIGNATURE_LEN_RANGE);
    Require(message.length <= kMaxHash, KEY_DATA_INVALID);
    Require(m_output.size() % 2 == 0, KEY_SIGNATURE_INVALID); // Otherwise anybody could append a byte.
    const uint64_t half = m_output.size() / 2;
    mbedtls_ecp_group* group = m_numbers->GetGroup();
    signature_numbers signature;
    Require(group != nullptr && mbedtls_mpi_read_binary(&signature.r, m_output.data(), half) == 0 &&
                mbedtls_mpi_read_binary(&signature.s, m_output.data() + half, half) == 0 &&
                mbedtls_ecdsa_verify(group, message.data, message.length, &m_numbers->q, &signature.r, &signature.s) ==
                    0,
            KEY_SIGNATURE_INVALID);
}
