/// Message digests: MD5, SHA-1 and the SHA-2 family.
#pragma once

#include <cstdint>
#include <mbedtls/md.h>
#include <memory>

/// What a digest is called in `CDigest::GetType`, and in the last byte of the mechanisms of asymmetric keys.
enum digest_type : uint64_t
{
    DIGEST_NONE = 0,
    DIGEST_MD5 = 1,
    DIGEST_SHA1 = 2,
    DIGEST_SHA224 = 3,
    DIGEST_SHA256 = 4,
    DIGEST_SHA384 = 5,
    DIGEST_SHA512 = 6,
    DIGEST_LAST = DIGEST_SHA512,
};

enum digest_format : uint64_t
{
    DIGEST_FORMAT_RAW = 0,
    DIGEST_FORMAT_HEX_UPPER = 1,
    DIGEST_FORMAT_HEX_LOWER = 2,
    DIGEST_FORMAT_HEX_UPPER_COLON = 3, // AB:CD:EF
    DIGEST_FORMAT_HEX_LOWER_COLON = 4,
    DIGEST_FORMAT_DIGEST_INFO = 5, // the DER form that PKCS#1 v1.5 signs
};

enum digest_state : uint64_t
{
    DIGEST_STATE_UPDATED = 0,
    DIGEST_STATE_RESET = 1, // no data yet
    DIGEST_STATE_FINAL = 2, // the result is valid
};

/// What mbed TLS calls a digest type; MBEDTLS_MD_NONE for any other number.
mbedtls_md_type_t GetMbedTlsDigest(uint64_t type);

/// Writes the DER form of a digest that PKCS#1 v1.5 signs, when there is an output, and returns its length.
uint64_t WriteDigestInfo(mbedtls_md_type_t type, const uint8_t* digest, uint8_t length, uint8_t* output);

class CDigest
{
public:
    virtual ~CDigest();
    CDigest(const CDigest&) = delete;
    CDigest& operator=(const CDigest&) = delete;

    /// Null for a type that is not in `digest_type`.
    static std::unique_ptr<CDigest> Create(uint64_t type);

    void Reset();
    /// The digest of one buffer: reset, update and final.
    void Digest(const void* data, uint64_t length);
    /// Does nothing, not even to the state, when there is no data.
    void Update(const void* data, uint64_t length);
    void Final();

    /// Writes the result, when there is an output, and returns its length; 0 for an unknown format.
    /// Texts end with a zero, which only the length told without an output counts.
    uint64_t GetResult(void* output, uint64_t format) const;

    uint64_t GetState() const { return m_state; }
    uint64_t GetType() const { return m_type; }

protected:
    explicit CDigest(digest_type type);

private:
    const uint64_t m_type;
    mbedtls_md_context_t m_context;
    uint64_t m_state = DIGEST_STATE_RESET;
    uint8_t m_result[MBEDTLS_MD_MAX_SIZE] = {};
};

/// The digests by name, ready for data; made with a buffer, they hold its digest.
template <digest_type Type>
class CDigestOf final : public CDigest
{
public:
    CDigestOf() : CDigest(Type) {}
    CDigestOf(const void* data, uint64_t length) : CDigest(Type) { Digest(data, length); }
};

using CMD5 = CDigestOf<DIGEST_MD5>;
using CSHA1 = CDigestOf<DIGEST_SHA1>;
using CSHA224 = CDigestOf<DIGEST_SHA224>;
using CSHA256 = CDigestOf<DIGEST_SHA256>;
using CSHA384 = CDigestOf<DIGEST_SHA384>;
using CSHA512 = CDigestOf<DIGEST_SHA512>;
