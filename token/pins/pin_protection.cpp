/*
 * Encrypts and decrypts PINs with AES under one key that lives as long as the process. Both
 * directions go through Run, which gets the key and copies the result out.
 */
#include "token/pins/pin_protection.h"

#include "common/random_source.h"
#include "crypto/keys/buffer_encryptor.h"

#include <mutex>

namespace {

constexpr size_t kKeySize = 16;

/// Null when the system gives no random bytes; the next call asks again.
const uint8_t* GetProtectionKey()
{
    // The lock covers the drawing too, so two threads cannot end up with different keys at the
    // first call.
    static std::mutex lock;
    static uint8_t key[kKeySize];
    static bool isDrawn = false;
    const std::lock_guard<std::mutex> locked(lock);
    // Once drawn, the key is kept: a second draw would make PINs encrypted before it unreadable.
    isDrawn = isDrawn || FillRandom(key, sizeof key);
    return isDrawn ? key : nullptr;
}

CSecureBytes Run(bool (CBaseEncryptor::*operation)(const void*, uint64_t), const uint8_t* data, size_t length)
{
    const uint8_t* key = GetProtectionKey();
    if (key == nullptr || data == nullptr || length == 0)
        return {};
    CAesEncryptor encryptor(key, kKeySize);
    if (!(encryptor.*operation)(data, length))
        return {};
    uint64_t size = 0;
    const uint8_t* result = encryptor.GetResult(&size);
    return CSecureBytes(result, result + size);
}

} // namespace

CSecureBytes EncryptPin(const uint8_t* pin, size_t length) { return Run(&CBaseEncryptor::Encrypt, pin, length); }

CSecureBytes DecryptPin(const uint8_t* encrypted, size_t length)
{
    return Run(&CBaseEncryptor::Decrypt, encrypted, length);
}
