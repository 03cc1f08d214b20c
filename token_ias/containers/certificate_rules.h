/// What the token reads from a certificate object to decide about its container.
#pragma once

#include "pkcs11/objects/object.h"

/// Whether it is a qualified certificate for electronic seals; false for a value that is no certificate.
[[nodiscard]] bool isSealCertificate(const CP11Object& certificate);
