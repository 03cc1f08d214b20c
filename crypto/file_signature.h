/// Detached signatures of program files: RSA with PKCS#1 v1.5 and SHA-256, over the file's name and then its contents.
#pragma once

#include <cstddef>
#include <cstdint>

class CBlob;

/// The key in DER.
[[nodiscard]] bool VerifyFileSignature(const uint8_t* publicKey, size_t keySize, const char* name,
                                       const CBlob& contents, const CBlob& signature);
