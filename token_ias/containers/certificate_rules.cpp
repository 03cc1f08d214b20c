#include "token_ias/containers/certificate_rules.h"

#include "crypto/digest.h"
#include "token/certificate_fields.h"
#include "token/containers/member_attributes.h"
#include "token/method_frame.h"
#include "token/require.h"
#include "token_ias/ias_dialect.h"

#include <cstring>

namespace {

constexpr uint64_t kDefaultContainerUsages = X509_EXTENDED_SMARTCARD_LOGON | X509_EXTENDED_REQUEST_AGENT;

/// Null when the value is no certificate.
asn_x509_ptr ParseIfPossible(const CP11Object& certificate)
{
    try {
        return ParseCertificate(certificate, CKR_DATA_INVALID);
    } catch (const CP11Exception&) {
        return nullptr;
    }
}

} // namespace

bool checkCertIfSetDefaultContainer(const CP11Object& certificate)
{
    bool isDefault = false;
    CMethodFrame(kIasDialect, __func__, &certificate, &isDefault).FailsWith(kDashFailure).Run([&] {
        const std::vector<uint8_t> record =
            GetCertificateField(*ParseCertificate(certificate, CKR_DATA_INVALID), X509_USAGE);
        if (record.empty())
            return;
        asn_x509_usage usage;
        Require(record.size() == sizeof usage, CKR_DATA_INVALID,
                "Unexpected 'CERT_A_EXT_KEY_USAGE' attribute value %i.\n", static_cast<int>(record.size()));
        memcpy(&usage, record.data(), sizeof usage);
        isDefault = (usage.extended_key_usage & kDefaultContainerUsages) != 0;
        if (isDefault)
            LogPrint(LOG_INFO, "Cert should be default 0x%x.\n", static_cast<unsigned>(usage.extended_key_usage));
    });
    return isDefault;
}

bool checkCertificateId(const CP11Object& certificate)
{
    if (certificate.GetULong(CKA_CERTIFICATE_TYPE) != CKC_X_509)
        return false;
    if (IsEmpty(certificate, CKA_ID))
        return true;
    const asn_x509_ptr parsed = ParseIfPossible(certificate);
    if (parsed == nullptr)
        return false;
    const std::vector<uint8_t> key = GetCertificateKey(*parsed).value;
    uint8_t digest[MBEDTLS_MD_MAX_SIZE];
    const uint64_t length = CSHA1(key.data(), key.size()).GetResult(digest, DIGEST_FORMAT_RAW);
    return !key.empty() && HasValue(*certificate.FindAttribute(CKA_ID), digest, length);
}

bool isSealCertificate(const CP11Object& certificate)
{
    const asn_x509_ptr parsed = ParseIfPossible(certificate);
    uint64_t isSeal = 0;
    return parsed != nullptr && asn_x509_get(parsed.get(), X509_IS_SEAL, &isSeal) > 0 && isSeal != 0;
}
