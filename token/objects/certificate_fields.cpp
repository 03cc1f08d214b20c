#include "token/objects/certificate_fields.h"

#include "token/error_lines.h"
#include "token/require.h"

#include <algorithm>
#include <cstring>

asn_x509_ptr ParseCertificate(const CP11Object& certificate, CK_RV failure)
{
    CK_ULONG length = 0;
    const uint8_t* der = certificate.GetBytes(CKA_VALUE, &length);
    Require(length > 0, failure, kWrongValueLine);
    asn_x509* parsed = nullptr;
    if (asn_x509_init(der, length, &parsed) != 0) {
        LogPrint(LOG_ERROR, "Invalid 'CKA_VALUE' attribute value.\n");
        LogDump(LOG_DEBUG, der, length);
        throw CP11Exception(failure);
    }
    return asn_x509_ptr(parsed);
}

asn_x509_ptr ParseCertificateIfPossible(const CP11Object& certificate)
{
    try {
        return ParseCertificate(certificate, CKR_DATA_INVALID);
    } catch (const CP11Exception&) {
        return nullptr;
    }
}

std::vector<uint8_t> GetCertificateField(const asn_x509& certificate, uint32_t field)
{
    std::vector<uint8_t> value(std::max(asn_x509_get(&certificate, field), 0));
    if (!value.empty())
        value.resize(std::max(asn_x509_get(&certificate, field, value.data()), 0));
    return value;
}

certificate_key GetCertificateKey(const asn_x509& certificate)
{
    const std::vector<uint8_t> rsaKey = GetCertificateField(certificate, X509_RSA_KEY);
    if (rsaKey.empty())
        return {GetCertificateField(certificate, X509_EC_POINT), {}};
    asn_x509_rsa_key numbers;
    memcpy(&numbers, rsaKey.data(), sizeof numbers);
    return {{numbers.modulus.data, numbers.modulus.data + numbers.modulus.length},
            {numbers.exponent.data, numbers.exponent.data + numbers.exponent.length}};
}
