/// The symmetric keys: AES, DES with triple DES, Camellia.
#pragma once

#include "crypto/keys/key_symetric.h"

/// Keys of 16, 24 or 32 bytes, blocks of 16.
class CAES final : public CKeySymetric
{
public:
    CAES() : CKeySymetric(SYM_ALG_AES, 16) {}
};

/// Keys of 16, 24 or 32 bytes, blocks of 16.
class CCAMELLIA final : public CKeySymetric
{
public:
    CCAMELLIA() : CKeySymetric(SYM_ALG_CAMELLIA, 16) {}
};

/// A key of 8 bytes is DES, one of 16 or 24 triple DES with two or three keys. Blocks of 8 bytes.
class CDES final : public CKeySymetric
{
public:
    /// With the parity check, only keys with odd parity in every byte are good.
    explicit CDES(bool checkParity = false) : CKeySymetric(SYM_ALG_DES, 8), m_checkParity(checkParity) {}

    bool SetAttribute(uint64_t id, const void* bytes, uint64_t length) override;
    bool GenerateKey(uint64_t length) override;
    bool HasKey() const override;

    static bool CheckParity(const uint8_t* key, uint64_t length);
    static void SetParity(uint8_t* key, uint64_t length);

private:
    const bool m_checkParity;
};
