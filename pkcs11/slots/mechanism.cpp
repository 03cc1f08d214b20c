/*
 * Tells whether a mechanism is RSA-PSS, alone or combined with SHA-1 or a SHA-2 hash.
 */
#include "pkcs11/slots/mechanism.h"

bool CP11Mechanism::IsPSS() const
{
    switch (m_type) {
    case CKM_RSA_PKCS_PSS:
    case CKM_SHA1_RSA_PKCS_PSS:
    case CKM_SHA224_RSA_PKCS_PSS:
    case CKM_SHA256_RSA_PKCS_PSS:
    case CKM_SHA384_RSA_PKCS_PSS:
    case CKM_SHA512_RSA_PKCS_PSS:
        return true;
    default:
        return false;
    }
}
