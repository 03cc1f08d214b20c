/*
 * Parses the certificate object afresh on each call, and takes a missing or unreadable seal mark
 * as no.
 */
#include "token_ias/containers/certificate_rules.h"

#include "token/objects/certificate_fields.h"

bool isSealCertificate(const CP11Object& certificate)
{
    const asn_x509_ptr parsed = ParseCertificateIfPossible(certificate);
    uint64_t isSeal = 0;
    return parsed != nullptr && asn_x509_get(parsed.get(), X509_IS_SEAL, &isSeal) > 0 && isSeal != 0;
}
