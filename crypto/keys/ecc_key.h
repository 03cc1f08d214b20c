/// EC keys in software: ECDSA and ECDH on prime curves.
#pragma once

#include "crypto/keys/key_asymetric.h"

/// Attributes are unsigned big-endian numbers; the two points are uncompressed: 04, x, y.
enum ecc_id : uint64_t
{
    ECC_A_PRIME = 0x2000001,
    ECC_A_COEFFICIENT_A = 0x2000002,
    ECC_A_COEFFICIENT_B = 0x2000003,
    ECC_A_GENERATOR = 0x2000004,
    ECC_A_ORDER = 0x2000005,
    ECC_A_COFACTOR = 0x2000006, // taken as 1
    ECC_A_PRIVATE_VALUE = 0x2000007,
    ECC_A_PUBLIC_POINT = 0x2000008,
    ECC_P_KEY_BITS = 0x2000009,  // read only
    ECC_P_CURVE_OID = 0x200000A, // a text: sets the first six
};

/// A signature is r and s, each as long as the prime.
class CECC final : public CKeyAsymetric
{
public:
    CECC();
    ~CECC() override;

    bool SetAttribute(uint64_t id, const void* bytes, uint64_t length) override;
    bool GetAttribute(uint64_t id, void* buffer, uint64_t* length) override;
    bool GetParam(uint64_t id, uint64_t* value) override;
    void Clear() override;

    /// Pairs of hex digits and nothing else.
    bool SetAttributeHex(uint64_t id, const char* hexText);
    /// The curve by its object identifier, such as "1.2.840.10045.3.1.7".
    bool SetParamString(uint64_t id, const char* text);

    [[nodiscard]] bool CheckPrivateKey() override;
    [[nodiscard]] bool CheckPublicKey() override;
    /// Needs the curve.
    [[nodiscard]] bool GenerateKey() override;
    /// Gives a key with a curve and a private value the public point that belongs to them.
    [[nodiscard]] bool DerivePublicPoint();
    /// What this private value has in common with another key's public point: an x-coordinate as long as the prime.
    [[nodiscard]] bool Agree(const void* publicPoint, uint64_t length, CSecureBytes& secret);

protected:
    uint64_t GetKeyBytes() const override;
    void Sign(const key_message& message) override;
    void Verify(const key_message& message) override;

private:
    struct numbers; // the curve, the private value, the public point

    std::unique_ptr<numbers> m_numbers;
    uint64_t m_keyBits = 0;
};
