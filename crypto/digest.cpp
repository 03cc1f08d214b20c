#include "crypto/digest.h"

#include "common/bytes/hex_text.h"
#include "common/bytes/path_text.h"
#include "common/bytes/secure_bytes.h"

#include <cstring>
#include <iterator>
#include <mbedtls/oid.h>
#include <new>

/// DigestInfo ::= SEQUENCE { SEQUENCE { OBJECT IDENTIFIER, NULL }, OCTET STRING }, short enough for one-byte lengths.
uint64_t WriteDigestInfo(mbedtls_md_type_t type, const uint8_t* digest, uint8_t length, uint8_t* output)
{
    const char* oid = nullptr;
    size_t oidLength = 0;
    if (mbedtls_oid_get_oid_by_md(type, &oid, &oidLength) != 0)
        return 0;
    const auto oidByte = static_cast<uint8_t>(oidLength);
    const uint8_t head[] = {
        0x30, static_cast<uint8_t>(8 + oidByte + length), 0x30, static_cast<uint8_t>(4 + oidByte), 0x06, oidByte};
    const uint8_t middle[] = {0x05, 0x00, 0x04, length};

    if (output != nullptr) {
        memcpy(output, head, sizeof head);
        memcpy(output + sizeof head, oid, oidLength);
        memcpy(output + sizeof head + oidLength, middle, sizeof middle);
        memcpy(output + sizeof head + oidLength + sizeof middle, digest, length);
    }
    return sizeof head + oidLength + sizeof middle + length;
}

mbedtls_md_type_t GetMbedTlsDigest(uint64_t type)
{
    constexpr mbedtls_md_type_t kTypes[] = {MBEDTLS_MD_NONE,   MBEDTLS_MD_MD5,    MBEDTLS_MD_SHA1,  MBEDTLS_MD_SHA224,
                                            MBEDTLS_MD_SHA256, MBEDTLS_MD_SHA384, MBEDTLS_MD_SHA512};
    return type < std::size(kTypes) ? kTypes[type] : MBEDTLS_MD_NONE;
}

std::unique_ptr<CDigest> CDigest::Create(uint64_t type)
{
    if (GetMbedTlsDigest(type) == MBEDTLS_MD_NONE)
        return nullptr;
    return std::unique_ptr<CDigest>(new CDigest(static_cast<digest_type>(type)));
}

CDigest::CDigest(digest_type type) : m_type(type)
{
    mbedtls_md_init(&m_context);
    if (mbedtls_md_setup(&m_context, mbedtls_md_info_from_type(GetMbedTlsDigest(type)), 0) != 0)
        throw std::bad_alloc();
    Reset();
}

CDigest::~CDigest()
{
    mbedtls_md_free(&m_context);
    SecureWipe(m_result, sizeof m_result);
}

void CDigest::Reset()
{
    m_state = DIGEST_STATE_RESET;
    SecureWipe(m_result, sizeof m_result);
    mbedtls_md_starts(&m_context);
}

void CDigest::Digest(const void* data, uint64_t length)
{
    Reset();
    Update(data, length);
    Final();
}

void CDigest::Update(const void* data, uint64_t length)
{
    if (data == nullptr || length == 0)
        return;
    mbedtls_md_update(&m_context, static_cast<const uint8_t*>(data), length);
    m_state = DIGEST_STATE_UPDATED;
}

void CDigest::Final()
{
    mbedtls_md_finish(&m_context, m_result);
    m_state = DIGEST_STATE_FINAL;
}

uint64_t CDigest::GetResult(void* output, uint64_t format) const
{
    const uint8_t length = mbedtls_md_get_size(m_context.md_info);
    auto* text = static_cast<char*>(output);
    switch (format) {
    case DIGEST_FORMAT_RAW:
        if (output != nullptr)
            memcpy(output, m_result, length);
        return length;
    case DIGEST_FORMAT_HEX_UPPER:
    case DIGEST_FORMAT_HEX_UPPER_COLON:
        return BytesToHex(m_result, length, text, format == DIGEST_FORMAT_HEX_UPPER ? nullptr : ":");
    case DIGEST_FORMAT_HEX_LOWER:
    case DIGEST_FORMAT_HEX_LOWER_COLON: {
        const uint64_t written = BytesToHex(m_result, length, text, format == DIGEST_FORMAT_HEX_LOWER ? nullptr : ":");
        ToLowerAscii(text);
        return written;
    }
    case DIGEST_FORMAT_DIGEST_INFO:
        return WriteDigestInfo(GetMbedTlsDigest(m_type), m_result, length, static_cast<uint8_t*>(output));
    default:
        return 0;
    }
}
