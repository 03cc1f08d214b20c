/// The symmetric keys: AES, DES with triple DES, Camellia.
#pragma once

#include "crypto/key_symetric.h"

#include <mbedtls/aes.h>
#include <mbedtls/camellia.h>
#include <mbedtls/des.h>

/// Keys of 16, 24 or 32 bytes, blocks of 16.
class CAES final : public CKeySymetric
{
public:
    CAES();
    ~CAES() override;

protected:
    bool IsKeyLength(uint64_t length) const override;
    bool Schedule(const uint8_t* key, uint64_t length, bool encrypt) override;
    bool CryptEcb(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt) override;
    bool CryptCbc(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt, uint8_t* iv) override;

private:
    mbedtls_aes_context m_context;
};

/// A key of 8 bytes is DES, one of 16 or 24 triple DES with two or three keys. Blocks of 8 bytes.
class CDES final : public CKeySymetric
{
public:
    /// With the parity check, only keys with odd parity in every byte are good.
    explicit CDES(bool checkParity = false);
    ~CDES() override;

    bool SetAttribute(uint64_t id, const void* bytes, uint64_t length) override;
    bool HasKey() const override;

    static bool CheckParity(const uint8_t* key, uint64_t length);
    static void SetParity(uint8_t* key, uint64_t length);

protected:
    bool IsKeyLength(uint64_t length) const override;
    bool Schedule(const uint8_t* key, uint64_t length, bool encrypt) override;
    bool CryptEcb(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt) override;
    bool CryptCbc(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt, uint8_t* iv) override;
    void FinishNewKey(uint8_t* key, uint64_t length) const override { SetParity(key, length); }

private:
    const bool m_checkParity;
    mbedtls_des3_context m_context;
};

/// Keys of 16, 24 or 32 bytes, blocks of 16.
class CCAMELLIA final : public CKeySymetric
{
public:
    CCAMELLIA();
    ~CCAMELLIA() override;

protected:
    bool IsKeyLength(uint64_t length) const override;
    bool Schedule(const uint8_t* key, uint64_t length, bool encrypt) override;
    bool CryptEcb(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt) override;
    bool CryptCbc(const uint8_t* input, uint8_t* output, uint64_t length, bool encrypt, uint8_t* iv) override;

private:
    mbedtls_camellia_context m_context;
};
