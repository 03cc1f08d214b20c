/// Only card modules whose signature fits are opened.
#pragma once

#include "crypto/file_signature.h"
#include "pkcs11/api/cryptoki.h"

/// CKR_OK when a signature file verifies, CKR_SIGNATURE_INVALID when none of those checked does, CKR_DATA_INVALID when
/// there was nothing to check.
[[nodiscard]] CK_RV VerifyModuleSignature(const char* path, const char* signatureFolder = kSignatureFolder);
