/// What the token reads from a certificate object to decide about its container.
#pragma once

#include "pkcs11/objects/object.h"

/// Whether its container becomes the default one: it is for smart-card logon or for an enrolment agent.
/// CKR_DATA_INVALID when the value is no certificate.
[[nodiscard]] bool checkCertIfSetDefaultContainer(const CP11Object& certificate);

/// Whether its CKA_ID may give way to its key's: it has none, or the one that follows from its public key.
[[nodiscard]] bool checkCertificateId(const CP11Object& certificate);

/// Whether it is a qualified certificate for electronic seals; false for a value that is no certificate.
[[nodiscard]] bool isSealCertificate(const CP11Object& certificate);
