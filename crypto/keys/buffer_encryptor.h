/// Keeps PINs encrypted while they are in memory. What these classes write is read back only by the same process.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/keys/key_symetric.h"

#include <cstdint>
#include <memory>

/// Turns one whole buffer into ciphertext, or back, in one call.
class CBaseEncryptor
{
public:
    virtual ~CBaseEncryptor();
    CBaseEncryptor(const CBaseEncryptor&) = delete;
    CBaseEncryptor& operator=(const CBaseEncryptor&) = delete;

    // Each drops the result of the call before; false leaves none.
    [[nodiscard]] bool Encrypt(const void* data, uint64_t length);
    [[nodiscard]] bool Decrypt(const void* data, uint64_t length);

    /// Valid until the next call; null and length 0 when there is none.
    uint8_t* GetResult(uint64_t* length);

protected:
    /// With a key that the cipher refuses, every call fails.
    CBaseEncryptor(std::unique_ptr<CKeySymetric> cipher, const void* key, uint64_t length);

private:
    bool Run(const void* data, uint64_t length, uint64_t direction);

    std::unique_ptr<CKeySymetric> m_cipher;
    CSecureBytes m_output;
};

/// AES-CBC with a key of 16, 24 or 32 bytes.
class CAesEncryptor final : public CBaseEncryptor
{
public:
    CAesEncryptor(const void* key, uint64_t length);
};

/// DES-CBC with a key of 8 bytes, triple DES with one of 16 or 24.
class CDesEncryptor final : public CBaseEncryptor
{
public:
    CDesEncryptor(const void* key, uint64_t length);
};
