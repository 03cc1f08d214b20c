/// What RSA and EC keys share: mechanisms, operations, and the data they collect.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/digest.h"
#include "crypto/keys/key_context.h"

#include <memory>
#include <new>

/// The low 16 bits tell the operation.
enum key_operation : uint64_t
{
    KEY_OP_SIGN = 0x1001,
    KEY_OP_VERIFY = 0x1002,
    KEY_OP_ENCRYPT = 0x1003,
    KEY_OP_DECRYPT = 0x1004,
    /// With signing or decryption: hash and arrange the data, and leave the private key's part to the card.
    KEY_OP_PREPARE_ONLY = 0x80000000,
    /// With RSA, for a card that only raises a block to its exponent: make the whole block, or take it apart.
    KEY_OP_PADDING_ONLY = 0x40000000,
    KEY_OP_EXTERNAL = KEY_OP_PADDING_ONLY,
};

/// The last byte adds the digest that the key computes itself: a `digest_type`. Without one the data is used as it is.
enum key_mechanism : uint64_t
{
    KEY_MECH_RSA_RAW = 0x1000000,
    KEY_MECH_RSA_PKCS1 = 0x1010000,
    KEY_MECH_RSA_OAEP = 0x1020000, // the digest is OAEP's own
    KEY_MECH_RSA_PSS = 0x1040000,
    KEY_MECH_ECDSA = 0x2000000,
};

constexpr uint64_t kKeyFamilyMask = 0xF000000;
constexpr uint64_t kKeyFamilyRsa = 0x1000000;
constexpr uint64_t kKeyFamilyEcc = 0x2000000;

enum key_param : uint64_t
{
    KEY_P_MECHANISM = 1,
    KEY_P_KEY_BYTES = 2, // read only
};

enum key_state : uint64_t
{
    KEY_STATE_STARTED = 1,  // no data yet
    KEY_STATE_COMPLETE = 2, // Final has taken the data
};

/// Carries a failure from the step that notices it to the operation that reports it; never leaves a key.
class CKeyAsymetricException
{
public:
    explicit CKeyAsymetricException(uint64_t code) : m_code(code) {}
    uint64_t GetCode() const { return m_code; }

private:
    uint64_t m_code;
};

/// Load the key, set the mechanism, call Init; then Process, or for signatures Update as often as needed and Final.
class CKeyAsymetric : public CKeyContext
{
public:
    bool SetParam(uint64_t id, uint64_t value) override;
    bool GetParam(uint64_t id, uint64_t* value) override;

    /// Forgets the key, the operation and the user data.
    virtual void Clear();

    [[nodiscard]] virtual bool CheckPrivateKey() = 0;
    [[nodiscard]] virtual bool CheckPublicKey() = 0;
    [[nodiscard]] virtual bool GenerateKey() = 0;

    [[nodiscard]] bool Init(uint64_t operation);
    /// For signatures only.
    [[nodiscard]] bool Update(const void* data, uint64_t length);
    /// The signature is given to verify it, and only then.
    [[nodiscard]] bool Final(const void* signature = nullptr, uint64_t length = 0);
    [[nodiscard]] bool Process(const void* data, uint64_t length, const void* signature = nullptr,
                               uint64_t signatureLength = 0);

    /// Copies what Final made, when there is a buffer, and returns its length.
    uint64_t GetOutput(void* buffer) const;
    /// The same for the data as it was given, which only a mechanism without digest keeps.
    uint64_t GetData(void* buffer) const;
    uint64_t GetState() const { return m_state; }

protected:
    /// What an operation works on: a digest that the key computed, or the data as it was given (DIGEST_NONE).
    struct key_message
    {
        const uint8_t* data;
        uint64_t length;
        uint64_t digest;
    };

    explicit CKeyAsymetric(uint64_t family) : CKeyContext(KEY_CTX_T_ASYMETRIC), m_family(family) {}

    /// Runs the work of an operation and reports how it went.
    template <typename Work>
    bool Run(const Work& work);

    /// Ends the operation with this code unless the condition holds.
    static void Require(bool condition, uint64_t code)
    {
        if (!condition)
            throw CKeyAsymetricException(code);
    }

    /// 0 while nothing tells it.
    virtual uint64_t GetKeyBytes() const = 0;

    // The end of an operation. They fill m_output; to verify, it holds the signature.
    virtual void Sign(const key_message& message) = 0;
    virtual void Verify(const key_message& message) = 0;
    virtual void Encrypt(const key_message& message);
    virtual void Decrypt(const key_message& message);

    /// The mechanism without its digest: a `key_mechanism`.
    uint64_t GetScheme() const { return m_mechanism & ~uint64_t{0xFF}; }
    uint64_t GetDigestType() const { return m_mechanism & 0xFF; }
    bool IsPrepareOnly() const { return (m_operation & KEY_OP_PREPARE_ONLY) != 0; }
    bool IsPaddingOnly() const { return (m_operation & KEY_OP_PADDING_ONLY) != 0; }

    CSecureBytes m_output;

private:
    bool HashesData() const { return GetDigestType() != DIGEST_NONE && GetScheme() != KEY_MECH_RSA_OAEP; }
    bool IsEncryption() const { return (m_operation & 0xFFFF) >= KEY_OP_ENCRYPT; }
    void Collect(const void* data, uint64_t length);

    const uint64_t m_family;
    uint64_t m_mechanism = 0;
    uint64_t m_operation = 0;
    uint64_t m_state = 0;
    std::unique_ptr<CDigest> m_digest;
    CSecureBytes m_input;
};

template <typename Work>
bool CKeyAsymetric::Run(const Work& work)
{
    try {
        work();
        return Report(KEY_OK);
    } catch (const CKeyAsymetricException& e) {
        return Report(e.GetCode());
    } catch (const std::bad_alloc&) {
        return Report(KEY_HOST_MEMORY);
    }
}
