/// RSA keys in software.
#pragma once

#include "crypto/keys/key_asymetric.h"

struct mbedtls_rsa_context;

/// All attributes are unsigned big-endian numbers.
enum rsa_id : uint64_t
{
    RSA_A_MODULUS = 0x1000001,
    RSA_A_PUBLIC_EXPONENT = 0x1000002,
    RSA_A_PRIVATE_EXPONENT = 0x1000003,
    RSA_A_PRIME_1 = 0x1000004,
    RSA_A_PRIME_2 = 0x1000005,
    RSA_A_EXPONENT_1 = 0x1000006,
    RSA_A_EXPONENT_2 = 0x1000007,
    RSA_A_COEFFICIENT = 0x1000008,
    RSA_P_MODULUS_BITS = 0x1000009, // for a new key, and for one whose numbers are on the card
};

class CRSA final : public CKeyAsymetric
{
public:
    CRSA();
    ~CRSA() override;

    bool SetAttribute(uint64_t id, const void* bytes, uint64_t length) override;
    bool GetAttribute(uint64_t id, void* buffer, uint64_t* length) override;
    bool SetParam(uint64_t id, uint64_t value) override;
    bool GetParam(uint64_t id, uint64_t* value) override;
    void Clear() override;

    /// Needs all eight numbers, and checks them against each other.
    [[nodiscard]] bool CheckPrivateKey() override;
    [[nodiscard]] bool CheckPublicKey() override;
    /// Needs the modulus bits and a public exponent of at most four bytes.
    [[nodiscard]] bool GenerateKey() override;

protected:
    uint64_t GetKeyBytes() const override;
    void Sign(const key_message& message) override;
    void Verify(const key_message& message) override;
    void Encrypt(const key_message& message) override;
    void Decrypt(const key_message& message) override;

private:
    struct free_context
    {
        void operator()(mbedtls_rsa_context* context) const;
    };
    using context_ptr = std::unique_ptr<mbedtls_rsa_context, free_context>;

    static context_ptr MakeContext();
    /// Chooses the padding, and returns the digest that is to be signed or verified.
    mbedtls_md_type_t SetPadding(const key_message& message);
    /// An output as long as the modulus: the message at its end, behind zeros, or at its start.
    void FillOutput(const key_message& message, bool atEnd);

    /// Turns the output into what the RSA operation makes a signature of.
    void EncodeForSigning(const key_message& message);
    // The other operations with KEY_OP_PADDING_ONLY, which leave the RSA operation to the card.
    void VerifyEncoding(const key_message& message);
    void EncodeForEncryption(const key_message& message);
    void DecodeDecrypted(const key_message& message);
    /// Of the modulus when it is set. Its first byte need not be full.
    uint64_t GetTrueModulusBits() const;

    context_ptr m_rsa;
    uint64_t m_modulusBits = 0;
};
