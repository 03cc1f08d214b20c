/*
 * Takes an asymmetric key through an operation: Init matches the mechanism with the key family and
 * the kind of operation, Update or Process collects data, and Final hands a message to Sign,
 * Verify, Encrypt or Decrypt. Data flows into m_digest when the mechanism hashes it and piles up
 * in m_input otherwise; HashesData decides that in Init, Collect and Final alike. The steps throw
 * through Require, and Run turns that into the code that GetLastError tells.
 */
#include "crypto/keys/key_asymetric.h"

#include <cstring>

namespace {

// Gives a digest number its place in a 32-bit set. The number has to stay below 32, as a wider
// shift is undefined.
constexpr uint32_t Bit(uint64_t digest) { return 1u << digest; }
constexpr uint32_t kNoDigest = Bit(DIGEST_NONE);
constexpr uint32_t kSha =
    Bit(DIGEST_SHA1) | Bit(DIGEST_SHA224) | Bit(DIGEST_SHA256) | Bit(DIGEST_SHA384) | Bit(DIGEST_SHA512);

/// The digests that a mechanism goes with, for signatures and for encryption.
struct mechanism_row
{
    uint64_t scheme;
    uint32_t signing;
    uint32_t encryption;
};

constexpr mechanism_row kMechanisms[] = {
    {KEY_MECH_RSA_RAW, kNoDigest, kNoDigest},
    {KEY_MECH_RSA_PKCS1, kNoDigest | Bit(DIGEST_MD5) | kSha, kNoDigest},
    {KEY_MECH_RSA_OAEP, 0, kSha},
    {KEY_MECH_RSA_PSS, kNoDigest | kSha, 0},
    {KEY_MECH_ECDSA, kNoDigest | kSha, 0},
};

// The member pointer picks the column, signing or encryption. The range of the digest is tested
// before Bit shifts by it.
bool IsMechanismFor(uint32_t mechanism_row::*use, uint64_t scheme, uint64_t digest)
{
    for (const mechanism_row& row : kMechanisms)
        if (row.scheme == scheme)
            return digest <= DIGEST_LAST && (row.*use & Bit(digest)) != 0;
    return false;
}

uint64_t Copy(const CSecureBytes& bytes, void* buffer)
{
    if (buffer != nullptr && !bytes.empty())
        memcpy(buffer, bytes.data(), bytes.size());
    return bytes.size();
}

} // namespace

bool CKeyAsymetric::SetParam(uint64_t id, uint64_t value)
{
    if (id != KEY_P_MECHANISM)
        return Report(KEY_ATTRIBUTE_TYPE_INVALID);
    // 0x1040003, for example, splits into the scheme 0x1040000, which is KEY_MECH_RSA_PSS, and the
    // digest number 3.
    const uint64_t scheme = value & ~uint64_t{0xFF};
    const uint64_t digest = value & 0xFF;
    // One fitting use is enough here, because the operation isn't known yet. Init tests the
    // mechanism again for the use at hand.
    if (!IsMechanismFor(&mechanism_row::signing, scheme, digest) &&
        !IsMechanismFor(&mechanism_row::encryption, scheme, digest))
        return Report(KEY_MECHANISM_INVALID);
    m_mechanism = value;
    return Report(KEY_OK);
}

bool CKeyAsymetric::GetParam(uint64_t id, uint64_t* value)
{
    if (id != KEY_P_MECHANISM && id != KEY_P_KEY_BYTES)
        return Report(KEY_ATTRIBUTE_TYPE_INVALID);
    *value = id == KEY_P_MECHANISM ? m_mechanism : GetKeyBytes();
    return Report(KEY_OK);
}

void CKeyAsymetric::Clear()
{
    m_mechanism = 0;
    m_operation = 0;
    m_state = 0;
    m_digest.reset();
    m_input = CSecureBytes();
    m_output = CSecureBytes();
    SetUserData(nullptr);
}

bool CKeyAsymetric::Init(uint64_t operation)
{
    return Run([&] {
        // After Clear the mechanism is 0, which belongs to neither family, so a mechanism must be
        // set again before Init.
        Require((m_mechanism & kKeyFamilyMask) == m_family && GetKeyBytes() != 0, KEY_TYPE_INCONSISTENT);
        // Cuts off the flags above the operation: 0x80001001, signing with KEY_OP_PREPARE_ONLY,
        // becomes 0x1001. m_operation keeps the flags for IsPrepareOnly and IsPaddingOnly.
        const uint64_t code = operation & 0xFFFF;
        Require(code >= KEY_OP_SIGN && code <= KEY_OP_DECRYPT, KEY_FUNCTION_NOT_SUPPORTED);
        const auto use = code <= KEY_OP_VERIFY ? &mechanism_row::signing : &mechanism_row::encryption;
        Require(IsMechanismFor(use, GetScheme(), GetDigestType()), KEY_MECHANISM_INVALID);

        m_input = CSecureBytes();
        m_output = CSecureBytes();
        m_digest = HashesData() ? CDigest::Create(GetDigestType()) : nullptr;
        m_operation = operation;
        m_state = KEY_STATE_STARTED;
    });
}

bool CKeyAsymetric::Update(const void* data, uint64_t length)
{
    return Run([&] {
        // Data for encryption and decryption has to come in one piece through Process, which calls
        // Collect directly and doesn't pass this test.
        Require(!IsEncryption(), KEY_FUNCTION_NOT_SUPPORTED);
        Collect(data, length);
    });
}

void CKeyAsymetric::Collect(const void* data, uint64_t length)
{
    Require(data != nullptr || length == 0, KEY_ARGUMENTS_BAD);
    if (HashesData()) {
        // Final gives the digest up, so more data for a hashing mechanism is refused until Init
        // makes a new one.
        Require(m_digest != nullptr, KEY_GENERAL_ERROR);
        m_digest->Update(data, length);
    } else {
        const auto* bytes = static_cast<const uint8_t*>(data);
        m_input.insert(m_input.end(), bytes, bytes + length);
    }
    m_state &= ~KEY_STATE_STARTED;
}

bool CKeyAsymetric::Final(const void* signature, uint64_t length)
{
    return Run([&] {
        const uint64_t code = m_operation & 0xFFFF;
        const bool given = signature != nullptr && length != 0;
        const bool absent = signature == nullptr && length == 0;
        // A pointer without a length, or a length without a pointer, counts as neither given nor
        // absent, and fails for signing and verifying alike.
        Require((code != KEY_OP_SIGN || absent) && (code != KEY_OP_VERIFY || given), KEY_ARGUMENTS_BAD);

        // Declared outside the branch below because the message points into it until Sign or
        // Verify is done.
        uint8_t digest[MBEDTLS_MD_MAX_SIZE];
        key_message message = {m_input.data(), m_input.size(), DIGEST_NONE};
        if (HashesData()) {
            Require(m_digest != nullptr, KEY_GENERAL_ERROR);
            m_digest->Final();
            message = {digest, m_digest->GetResult(digest, DIGEST_FORMAT_RAW), m_digest->GetType()};
            m_digest.reset();
        } else {
            // Empty input is refused only without a digest; hashing no data still gives a digest
            // to sign.
            Require(!m_input.empty(), KEY_DATA_INVALID);
        }
        // Set before the key's own work, so the state reads complete even when that work fails.
        m_state |= KEY_STATE_COMPLETE;

        switch (code) {
        case KEY_OP_SIGN:
            return Sign(message);
        case KEY_OP_VERIFY: {
            const auto* bytes = static_cast<const uint8_t*>(signature);
            m_output.assign(bytes, bytes + length);
            return Verify(message);
        }
        case KEY_OP_ENCRYPT:
            return Encrypt(message);
        case KEY_OP_DECRYPT:
            return Decrypt(message);
        default:
            throw CKeyAsymetricException(KEY_FUNCTION_NOT_SUPPORTED);
        }
    });
}

bool CKeyAsymetric::Process(const void* data, uint64_t length, const void* signature, uint64_t signatureLength)
{
    // Collect gets a Run of its own: when it fails, Final is skipped and the code from Collect
    // stays in GetLastError.
    return Run([&] { Collect(data, length); }) && Final(signature, signatureLength);
}

// Only RSA keys encrypt.
void CKeyAsymetric::Encrypt(const key_message&) { throw CKeyAsymetricException(KEY_FUNCTION_NOT_SUPPORTED); }
void CKeyAsymetric::Decrypt(const key_message&) { throw CKeyAsymetricException(KEY_FUNCTION_NOT_SUPPORTED); }

uint64_t CKeyAsymetric::GetOutput(void* buffer) const { return Copy(m_output, buffer); }
uint64_t CKeyAsymetric::GetData(void* buffer) const { return Copy(m_input, buffer); }
