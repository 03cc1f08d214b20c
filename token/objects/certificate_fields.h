/// The X.509 certificate inside a certificate object, and its fields.
#pragma once

#include "crypto/certificates/x509.h"
#include "pkcs11/objects/object.h"

#include <vector>

/// The parsed CKA_VALUE. When it is missing or no certificate, that is logged and `failure` thrown.
[[nodiscard]] asn_x509_ptr ParseCertificate(const CP11Object& certificate, CK_RV failure);
/// Null, after the same lines in the log, when the value is no certificate.
[[nodiscard]] asn_x509_ptr ParseCertificateIfPossible(const CP11Object& certificate);

/// Empty for a field that the certificate lacks.
[[nodiscard]] std::vector<uint8_t> GetCertificateField(const asn_x509& certificate, uint32_t field);

struct certificate_key
{
    std::vector<uint8_t> value;    // the modulus without a sign octet, or the point; empty for another algorithm
    std::vector<uint8_t> exponent; // of an RSA key only
};

[[nodiscard]] certificate_key GetCertificateKey(const asn_x509& certificate);
