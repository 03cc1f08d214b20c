/// Detached signatures of program files: RSA with PKCS#1 v1.5 and SHA-256, over the file's name and then its contents.
#pragma once

#include <cstddef>
#include <cstdint>

class CBlob;

/// Where signatures are looked for first, before the folder of the file itself.
constexpr char kSignatureFolder[] = "/usr/local/etc/vandor/sigs/x64/";

enum class EFileSignature
{
    Good,
    Bad,
    UnreadableKey, // no RSA key in DER
    BrokenKey,     // its numbers make no RSA key
};

/// The key in DER.
[[nodiscard]] EFileSignature JudgeFileSignature(const uint8_t* publicKey, size_t keySize, const char* name,
                                                const CBlob& contents, const CBlob& signature);
/// Whether it is good.
[[nodiscard]] bool VerifyFileSignature(const uint8_t* publicKey, size_t keySize, const char* name,
                                       const CBlob& contents, const CBlob& signature);
