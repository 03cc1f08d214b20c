#include "md/operations/card_algorithms.h"

#include "common/log/log.h"
#include "ias/ias_exception.h"
#include "md/refusal.h"

#include <string_view>

namespace {

// The high half of an identifier names the hash, the low half the scheme.

constexpr uint8_t kPssWithoutHash = 0x05;

constexpr struct
{
    std::string_view name;
    uint8_t identifier;
    const char* label; // in the log
} kSignatureAlgorithms[] = {
    {"RSA_PKCS1", 0x02, "algorithm_rsa_pkcs1_padding"},
    {"RSA_SHA1_PKCS1", 0x12, "algorithm_rsa_sha1_pkcs1_padding"},
    {"RSA_SHA224_PKCS1", 0x32, "algorithm_rsa_sha224_pkcs1_padding"},
    {"RSA_SHA256_PKCS1", 0x42, "algorithm_rsa_sha256_pkcs1_padding"},
    {"RSA_SHA384_PKCS1", 0x52, "algorithm_rsa_sha384_pkcs1_padding"},
    {"RSA_SHA512_PKCS1", 0x62, "algorithm_rsa_sha512_pkcs1_padding"},
    {"RSA_PSS", kPssWithoutHash, "algorithm_rsa_pss_padding"},
    {"RSA_SHA1_PSS", 0x15, "algorithm_rsa_sha1_pss_padding"},
    {"RSA_SHA224_PSS", 0x35, "algorithm_rsa_sha224_pss_padding"},
    {"RSA_SHA256_PSS", 0x45, "algorithm_rsa_sha256_pss_padding"},
    {"RSA_SHA384_PSS", 0x55, "algorithm_rsa_sha384_pss_padding"},
    {"RSA_SHA512_PSS", 0x65, "algorithm_rsa_sha512_pss_padding"},
    {"ECDSA_SHA1", 0x14, "algorithm_ecdsa_sha1"},
    {"ECDSA_SHA224", 0x34, "algorithm_ecdsa_sha224"},
    {"ECDSA_SHA256", 0x44, "algorithm_ecdsa_sha256"},
    {"ECDSA_SHA384", 0x54, "algorithm_ecdsa_sha384"},
    {"ECDSA_SHA512", 0x64, "algorithm_ecdsa_sha512"},
};

constexpr struct
{
    uint64_t hashLength;
    uint8_t identifier;
} kPssByLength[] = {{20, 0x15}, {28, 0x35}, {32, 0x45}, {48, 0x55}, {64, 0x65}};

// Callers know the names with this spelling of OAEP.
constexpr struct
{
    std::string_view name;
    uint8_t identifier;
} kDecryptionAlgorithms[] = {
    {"RSA_PKCS1_15_PAD", 0x1A},     {"RSA_PKCS_OEAP_SHA1", 0x1D},   {"RSA_PKCS_OEAP_SHA224", 0x3D},
    {"RSA_PKCS_OEAP_SHA256", 0x4D}, {"RSA_PKCS_OEAP_SHA384", 0x5D}, {"RSA_PKCS_OEAP_SHA512", 0x6D},
};

uint8_t RequirePssAlgorithm(uint64_t hashLength)
{
    for (const auto& row : kPssByLength)
        if (row.hashLength == hashLength)
            return row.identifier;
    throw c_ias_exception(kScardUnexpected);
}

} // namespace

uint8_t RequireSignatureAlgorithm(const char* name, uint64_t dataLength)
{
    for (const auto& row : kSignatureAlgorithms)
        if (row.name == name) {
            LogPrint(LOG_INFO, "Algorithm [%s].\n", row.label);
            return row.identifier == kPssWithoutHash ? RequirePssAlgorithm(dataLength) : row.identifier;
        }
    Refuse(kScardUnexpected, "Invalid parameter [pszAlgId=%s].\n", name);
}

uint8_t RequireDecryptionAlgorithm(const char* name)
{
    for (const auto& row : kDecryptionAlgorithms)
        if (row.name == name)
            return row.identifier;
    Refuse(kScardUnexpected, "Invalid parameter [pMechanism=%s].\n", name);
}
