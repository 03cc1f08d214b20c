/// What the symmetric keys share: modes, padding, and data that comes in pieces.
#pragma once

#include "crypto/keys/key_context.h"

#include <mbedtls/cipher.h>

enum symmetric_id : uint64_t
{
    SYM_P_ALGORITHM = 1, // read only: symmetric_algorithm
    SYM_P_MODE = 2,
    SYM_P_DIRECTION = 3, // read only
    SYM_P_PADDING = 4,
    SYM_A_IV = 5,
    SYM_A_VALUE = 6,      // the key
    SYM_P_BLOCK_SIZE = 7, // read only
};

enum symmetric_algorithm : uint64_t
{
    SYM_ALG_AES = 1,
    SYM_ALG_DES = 2,
    SYM_ALG_CAMELLIA = 3
};

enum symmetric_mode : uint64_t
{
    SYM_MODE_ECB = 1,
    SYM_MODE_CBC = 2,
    SYM_MODE_CBC_PAD = 3, // PKCS#7
};

/// Only bits 8 to 15 count. Without padding SYM_MODE_CBC_PAD does not start.
enum symmetric_padding : uint64_t
{
    SYM_PADDING_OFF = 0,
    SYM_PADDING_ON = 0x100
};

enum symmetric_direction : uint64_t
{
    SYM_DIR_ENCRYPT = 0x10000000,
    SYM_DIR_DECRYPT = 0x20000000
};

/// Set the key, the mode and the IV, call Init, then either Process once, or Update as often as needed and Final.
/// The IV goes on from one operation to the next until it is set again. Input and output may be one buffer.
class CKeySymetric : public CKeyContext
{
public:
    ~CKeySymetric() override;

    /// No bytes for SYM_A_IV take the IV away.
    bool SetAttribute(uint64_t id, const void* bytes, uint64_t length) override;
    bool GetAttribute(uint64_t id, void* buffer, uint64_t* length) override;
    bool SetParam(uint64_t id, uint64_t value) override;
    bool GetParam(uint64_t id, uint64_t* value) override;

    [[nodiscard]] virtual bool GenerateKey(uint64_t length);
    virtual bool HasKey() const { return m_keyLength != 0; }
    /// Forgets key, IV, mode and data.
    void Reset();

    [[nodiscard]] bool Init(uint64_t direction);
    [[nodiscard]] bool Update(const void* data, uint64_t length, void* output, uint64_t* outputLength);
    [[nodiscard]] bool Final(void* output, uint64_t* outputLength);
    [[nodiscard]] bool Process(const void* data, uint64_t length, void* output, uint64_t* outputLength);

protected:
    static constexpr uint64_t kMaxBlock = 16;
    static constexpr uint64_t kMaxKey = 32;

    CKeySymetric(symmetric_algorithm algorithm, uint64_t blockSize);

    uint8_t m_key[kMaxKey] = {};
    uint64_t m_keyLength = 0;

private:
    bool IsPadded(uint64_t direction) const { return m_mode == SYM_MODE_CBC_PAD && m_direction == direction; }
    uint64_t CountReady(uint64_t total) const;
    const mbedtls_cipher_info_t* GetCipherInfo(bool chained) const;

    bool Crypt(const uint8_t* input, uint8_t* output, uint64_t length);
    bool CryptPadded(const uint8_t* tail, uint64_t length, uint8_t* output);
    bool RemovePadding(const uint8_t* output, uint64_t* length);

    const uint64_t m_algorithm;
    const uint64_t m_blockSize; // and the length of the IV
    mbedtls_cipher_context_t m_cipher;

    uint64_t m_mode = SYM_MODE_ECB;
    uint64_t m_padding = SYM_PADDING_ON;
    uint64_t m_direction = 0;
    bool m_busy = false; // data has come since Init

    uint8_t m_iv[kMaxBlock] = {};
    bool m_hasIv = false;

    // Input that waits: part of a block, and where padding may end the data, the last whole block too.
    uint8_t m_pending[2 * kMaxBlock] = {};
    uint64_t m_pendingLength = 0;
};
