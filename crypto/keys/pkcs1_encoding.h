/// The encodings of PKCS#1 v2.1 without the RSA operation: for cards that do nothing else, and for software signatures.
#pragma once

#include "common/bytes/secure_bytes.h"

#include <mbedtls/md.h>

#include <optional>

// A block is as long as the modulus. Nothing comes back when the data doesn't fit the block or the digest.

/// EMSA-PKCS1-v1_5 of a digest, or with MBEDTLS_MD_NONE of the data as it is.
std::optional<CSecureBytes> EncodePkcs1Signature(mbedtls_md_type_t digest, const CSecureBytes& data, size_t blockSize);

/// EMSA-PSS with MGF1 of the same digest, and a random salt as long as the digest. Verifiers may insist on that length,
/// so it is never shortened: SHA-512 needs more than 1024 bits.
std::optional<CSecureBytes> EncodePss(mbedtls_md_type_t digest, const CSecureBytes& hash, size_t modulusBits);
/// With a salt of any length.
[[nodiscard]] bool IsPssEncodingOf(const CSecureBytes& block, mbedtls_md_type_t digest, const CSecureBytes& hash,
                                   size_t modulusBits);

/// EME-PKCS1-v1_5.
std::optional<CSecureBytes> EncodePkcs1Message(const CSecureBytes& message, size_t blockSize);

// The decoders take the same time for every block, and don't tell why one is refused: that would help an attacker to
// decrypt other messages.
std::optional<CSecureBytes> DecodePkcs1Message(const CSecureBytes& block);
/// EME-OAEP with an empty label.
std::optional<CSecureBytes> DecodeOaep(CSecureBytes block, mbedtls_md_type_t digest);
