/*
 * Stores what a symmetric operation needs, and finds the mbed TLS cipher by algorithm and key
 * length. Setting a key only fills m_key; the cipher context takes it over in Init, so a new key
 * counts from the next Init on. The cipher table also serves as the list of key lengths that are
 * accepted, for keys that are set and for keys that are generated.
 */
#include "crypto/keys/key_symetric.h"

#include "common/bytes/secure_bytes.h"
#include "common/random_source.h"

#include <algorithm>
#include <cstring>

namespace {

struct cipher_row
{
    uint64_t algorithm;
    uint64_t keyLength;
    mbedtls_cipher_type_t ecb;
    mbedtls_cipher_type_t cbc;
};

// The key length alone tells the DES variants apart: 8 bytes are single DES, 16 are triple DES
// with two keys, 24 with three. No length may exceed kMaxKey, because a length found here is
// copied into m_key without another test.
constexpr cipher_row kCiphers[] = {
    {SYM_ALG_AES, 16, MBEDTLS_CIPHER_AES_128_ECB, MBEDTLS_CIPHER_AES_128_CBC},
    {SYM_ALG_AES, 24, MBEDTLS_CIPHER_AES_192_ECB, MBEDTLS_CIPHER_AES_192_CBC},
    {SYM_ALG_AES, 32, MBEDTLS_CIPHER_AES_256_ECB, MBEDTLS_CIPHER_AES_256_CBC},
    {SYM_ALG_DES, 8, MBEDTLS_CIPHER_DES_ECB, MBEDTLS_CIPHER_DES_CBC},
    {SYM_ALG_DES, 16, MBEDTLS_CIPHER_DES_EDE_ECB, MBEDTLS_CIPHER_DES_EDE_CBC},
    {SYM_ALG_DES, 24, MBEDTLS_CIPHER_DES_EDE3_ECB, MBEDTLS_CIPHER_DES_EDE3_CBC},
    {SYM_ALG_CAMELLIA, 16, MBEDTLS_CIPHER_CAMELLIA_128_ECB, MBEDTLS_CIPHER_CAMELLIA_128_CBC},
    {SYM_ALG_CAMELLIA, 24, MBEDTLS_CIPHER_CAMELLIA_192_ECB, MBEDTLS_CIPHER_CAMELLIA_192_CBC},
    {SYM_ALG_CAMELLIA, 32, MBEDTLS_CIPHER_CAMELLIA_256_ECB, MBEDTLS_CIPHER_CAMELLIA_256_CBC},
};

const cipher_row* FindCipher(uint64_t algorithm, uint64_t keyLength)
{
    const auto* row = std::find_if(std::begin(kCiphers), std::end(kCiphers), [&](const cipher_row& candidate) {
        return candidate.algorithm == algorithm && candidate.keyLength == keyLength;
    });
    return row == std::end(kCiphers) ? nullptr : row;
}

} // namespace

CKeySymetric::CKeySymetric(symmetric_algorithm algorithm, uint64_t blockSize)
    : CKeyContext(KEY_CTX_T_SYMETRIC), m_algorithm(algorithm), m_blockSize(blockSize)
{
    // Makes the context fit for mbedtls_cipher_free, which Reset and Init call even if no cipher
    // was ever set up.
    mbedtls_cipher_init(&m_cipher);
}

CKeySymetric::~CKeySymetric() { Reset(); }

void CKeySymetric::Reset()
{
    mbedtls_cipher_free(&m_cipher); // it keeps what it made from the key
    SecureWipe(m_key, sizeof m_key);
    m_keyLength = 0;
    SecureWipe(m_iv, sizeof m_iv);
    m_hasIv = false;
    SecureWipe(m_pending, sizeof m_pending);
    m_pendingLength = 0;
    m_mode = SYM_MODE_ECB;
    m_padding = SYM_PADDING_ON;
    m_direction = 0;
    // Makes Final refuse until new data has come.
    m_busy = false;
    SetUserData(nullptr);
    Report(KEY_OK);
}

bool CKeySymetric::SetAttribute(uint64_t id, const void* bytes, uint64_t length)
{
    switch (id) {
    case SYM_A_IV:
        // For AES, 16 bytes set the IV, and null with length 0 takes it away. A pointer with
        // length 0 fails here, while null with length 16 passes on to the next test.
        if (length != m_blockSize && (bytes != nullptr || length != 0))
            return Report(KEY_MECHANISM_PARAM_INVALID);
        if (bytes == nullptr && length != 0)
            return Report(KEY_ARGUMENTS_BAD);
        m_hasIv = bytes != nullptr;
        if (m_hasIv)
            memmove(m_iv, bytes, length);
        return Report(KEY_OK);
    case SYM_A_VALUE:
        if (bytes == nullptr || FindCipher(m_algorithm, length) == nullptr)
            return Report(KEY_SIZE_RANGE);
        memmove(m_key, bytes, length);
        m_keyLength = length;
        return Report(KEY_OK);
    default:
        return CKeyContext::SetAttribute(id, bytes, length);
    }
}

bool CKeySymetric::GetAttribute(uint64_t id, void* buffer, uint64_t* length)
{
    switch (id) {
    case SYM_A_IV:
        // After CBC work this is the chaining value that Crypt wrote back, not the IV that was
        // set.
        return ReportValue(m_iv, m_hasIv ? m_blockSize : 0, buffer, length);
    case SYM_A_VALUE:
        return ReportValue(m_key, m_keyLength, buffer, length);
    default:
        return CKeyContext::GetAttribute(id, buffer, length);
    }
}

bool CKeySymetric::SetParam(uint64_t id, uint64_t value)
{
    switch (id) {
    case SYM_P_MODE:
        // An unknown mode is stored without complaint; Init is where it is refused.
        m_mode = value & 0xFF;
        return Report(KEY_OK);
    case SYM_P_PADDING:
        // A value of 1 has no bit in this range and so means SYM_PADDING_OFF; 0x100 turns padding
        // on.
        m_padding = value & 0xFF00;
        return Report(KEY_OK);
    default:
        return Report(KEY_ATTRIBUTE_TYPE_INVALID);
    }
}

bool CKeySymetric::GetParam(uint64_t id, uint64_t* value)
{
    switch (id) {
    case SYM_P_ALGORITHM:
        *value = m_algorithm;
        break;
    case SYM_P_MODE:
        *value = m_mode;
        break;
    case SYM_P_DIRECTION:
        *value = m_direction;
        break;
    case SYM_P_PADDING:
        *value = m_padding;
        break;
    case SYM_P_BLOCK_SIZE:
        *value = m_blockSize;
        break;
    default:
        return Report(KEY_ATTRIBUTE_TYPE_INVALID);
    }
    return Report(KEY_OK);
}

bool CKeySymetric::GenerateKey(uint64_t length)
{
    if (FindCipher(m_algorithm, length) == nullptr)
        return Report(KEY_SIZE_RANGE);
    // A failed fill may have overwritten the former key, so the length drops to 0 and no key
    // counts as present. The table has no row of length 0, so a length other than 0 proves success
    // below.
    m_keyLength = FillRandom(m_key, length) ? length : 0;
    return Report(m_keyLength != 0 ? KEY_OK : KEY_GENERAL_ERROR);
}

const mbedtls_cipher_info_t* CKeySymetric::GetCipherInfo(bool chained) const
{
    // Needs a key length that the table holds, as the row is used without a test. SetAttribute and
    // GenerateKey store no other length except 0, and Init asks HasKey first.
    const cipher_row* row = FindCipher(m_algorithm, m_keyLength);
    return mbedtls_cipher_info_from_type(chained ? row->cbc : row->ecb);
}
