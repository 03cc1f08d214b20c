#include "crypto/keys/buffer_encryptor.h"

#include "crypto/keys/symmetric_ciphers.h"

#include <algorithm>
#include <new>

namespace {

// Fixed, as ciphertexts never leave the process, and each process draws new keys.
constexpr uint8_t kIv[] = {0x3C, 0x91, 0x5E, 0xA7, 0x08, 0xD4, 0x6B, 0xF2,
                           0x3C, 0x91, 0x5E, 0xA7, 0x08, 0xD4, 0x6B, 0xF2};

/// Adds zeros, and a last byte that tells the length of it all.
void Pad(CSecureBytes* buffer, uint64_t blockSize)
{
    const uint64_t count = blockSize - buffer->size() % blockSize;
    buffer->resize(buffer->size() + count);
    buffer->back() = static_cast<uint8_t>(count);
}

bool Unpad(CSecureBytes* buffer)
{
    const uint64_t count = buffer->back();
    if (count >= buffer->size())
        return false;
    if (count != 0 && std::any_of(buffer->end() - count, buffer->end() - 1, [](uint8_t byte) { return byte != 0; }))
        return false;
    buffer->resize(buffer->size() - count);
    return true;
}

} // namespace

CBaseEncryptor::CBaseEncryptor(std::unique_ptr<CKeySymetric> cipher, const void* key, uint64_t length)
    : m_cipher(std::move(cipher))
{
    m_cipher->SetParam(SYM_P_MODE, SYM_MODE_CBC);
    m_cipher->SetAttribute(SYM_A_VALUE, key, length);
}

CBaseEncryptor::~CBaseEncryptor() = default;

bool CBaseEncryptor::Encrypt(const void* data, uint64_t length) { return Run(data, length, SYM_DIR_ENCRYPT); }
bool CBaseEncryptor::Decrypt(const void* data, uint64_t length) { return Run(data, length, SYM_DIR_DECRYPT); }

bool CBaseEncryptor::Run(const void* data, uint64_t length, uint64_t direction)
{
    uint64_t blockSize = 0;
    m_cipher->GetParam(SYM_P_BLOCK_SIZE, &blockSize);

    // A copy: the data may be the result of the call before.
    CSecureBytes buffer;
    const auto* bytes = static_cast<const uint8_t*>(data);
    try {
        if (bytes != nullptr)
            buffer.assign(bytes, bytes + length);
        if (direction == SYM_DIR_ENCRYPT && !buffer.empty())
            Pad(&buffer, blockSize);
    } catch (const std::bad_alloc&) {
        buffer.clear();
    }

    uint64_t size = buffer.size();
    const bool done = m_cipher->SetAttribute(SYM_A_IV, kIv, blockSize) && m_cipher->Init(direction) &&
                      m_cipher->Process(buffer.data(), size, buffer.data(), &size) &&
                      (direction == SYM_DIR_ENCRYPT || Unpad(&buffer));
    if (!done)
        buffer.clear();
    m_output.swap(buffer);
    return done;
}

uint8_t* CBaseEncryptor::GetResult(uint64_t* length)
{
    if (length != nullptr)
        *length = m_output.size();
    return m_output.empty() ? nullptr : m_output.data();
}

CAesEncryptor::CAesEncryptor(const void* key, uint64_t length) : CBaseEncryptor(std::make_unique<CAES>(), key, length)
{}

CDesEncryptor::CDesEncryptor(const void* key, uint64_t length) : CBaseEncryptor(std::make_unique<CDES>(), key, length)
{}
