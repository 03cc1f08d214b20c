/// Data on its way through a symmetric key.
#include "crypto/keys/key_symetric.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>
#include <cstring>

bool CKeySymetric::Init(uint64_t direction)
{
    // Comes before the checks, so that a refused Init also ends the operation before it, and Final
    // reports that nothing was started.
    m_busy = false;
    if (direction != SYM_DIR_ENCRYPT && direction != SYM_DIR_DECRYPT)
        return Report(KEY_ARGUMENTS_BAD);
    if (!HasKey())
        return Report(KEY_SIZE_RANGE);
    const bool chained = m_mode == SYM_MODE_CBC || m_mode == SYM_MODE_CBC_PAD;
    // ECB needs no IV, both CBC modes do, and SYM_MODE_CBC_PAD needs padding switched on as well.
    if ((!chained && m_mode != SYM_MODE_ECB) || (chained && !m_hasIv) ||
        (m_mode == SYM_MODE_CBC_PAD && m_padding == SYM_PADDING_OFF))
        return Report(KEY_MECHANISM_PARAM_INVALID);

    m_direction = direction;
    SecureWipe(m_pending, sizeof m_pending);
    m_pendingLength = 0;

    const auto operation = direction == SYM_DIR_ENCRYPT ? MBEDTLS_ENCRYPT : MBEDTLS_DECRYPT;
    // The context may still hold the key schedule of the last operation, which setup wouldn't
    // release.
    mbedtls_cipher_free(&m_cipher);
    // The key length is passed in bits, so 24 bytes become 192. Padding is turned off in mbed TLS
    // because this class adds and removes it; otherwise the library would hold back the last block
    // when decrypting. The call is left out for ECB, where mbed TLS refuses it.
    const bool started = mbedtls_cipher_setup(&m_cipher, GetCipherInfo(chained)) == 0 &&
                         mbedtls_cipher_setkey(&m_cipher, m_key, static_cast<int>(m_keyLength * 8), operation) == 0 &&
                         (!chained || mbedtls_cipher_set_padding_mode(&m_cipher, MBEDTLS_PADDING_NONE) == 0);
    return Report(started ? KEY_OK : KEY_HOST_MEMORY);
}

// Takes whole blocks only. Input and output may be the same buffer.
bool CKeySymetric::Crypt(const uint8_t* input, uint8_t* output, uint64_t length)
{
    size_t written = 0;
    int failed = 0;
    if (m_mode == SYM_MODE_ECB) {
        // In ECB mode mbed TLS takes exactly one block per call.
        for (uint64_t at = 0; at < length && !failed; at += m_blockSize)
            failed = mbedtls_cipher_update(&m_cipher, input + at, m_blockSize, output + at, &written);
    } else {
        // Each call starts from m_iv and stores the chaining value there afterwards. That is what
        // joins the pieces from Update, the last block from Final, and one operation to the next.
        failed = mbedtls_cipher_set_iv(&m_cipher, m_iv, m_blockSize) != 0 ||
                 mbedtls_cipher_update(&m_cipher, input, length, output, &written) != 0;
        if (!failed)
            memcpy(m_iv, m_cipher.iv, m_blockSize);
    }
    return Report(failed ? KEY_GENERAL_ERROR : KEY_OK);
}

/// How many of the bytes that have come can go through the cipher now.
uint64_t CKeySymetric::CountReady(uint64_t total) const
{
    const uint64_t whole = total - total % m_blockSize;
    if (!IsPadded(SYM_DIR_DECRYPT))
        return whole;
    // When decrypting padded data in blocks of 16, a total of 20 gives 0, 32 gives 16 and 40 gives
    // 32. So fewer than two blocks ever wait, which is what m_pending has room for.
    if (total < 2 * m_blockSize)
        return 0;
    return total == whole ? total - m_blockSize : whole; // the last block may hold padding
}

bool CKeySymetric::Update(const void* data, uint64_t length, void* output, uint64_t* outputLength)
{
    m_busy = true;
    if (data == nullptr || length == 0 || outputLength == nullptr)
        return Report(KEY_ARGUMENTS_BAD);
    const uint64_t total = m_pendingLength + length;
    const uint64_t ready = CountReady(total);
    // Asking for the size, or offering too little room, leaves before m_pending changes, so the
    // same data can be passed again.
    if (!ReportNeed(ready, output, outputLength) || output == nullptr)
        return GetLastError() == KEY_OK;

    // What stays for later is saved first: the output may be the buffer that the data comes in.
    const auto* input = static_cast<const uint8_t*>(data);
    auto* target = static_cast<uint8_t*>(output);
    // Waiting bytes go first. With 5 waiting and 30 new ones to encrypt in blocks of 16, 32 are
    // ready: 5 from m_pending and 27 from the input, and the last 3 stay in rest.
    const uint64_t fromPending = std::min(m_pendingLength, ready);
    const uint64_t fromInput = ready - fromPending;
    uint8_t rest[sizeof m_pending];
    CScopedWipe wipe(rest);
    memcpy(rest, m_pending + fromPending, m_pendingLength - fromPending);
    memcpy(rest + m_pendingLength - fromPending, input + fromInput, length - fromInput);

    // Puts the waiting bytes and the input together in the output and encrypts or decrypts there.
    // The input moves up first, since copying m_pending to the front could overwrite it when both
    // buffers are one.
    if (fromPending != 0) {
        memmove(target + fromPending, input, fromInput);
        memcpy(target, m_pending, fromPending);
        input = target;
    }
    memcpy(m_pending, rest, sizeof rest);
    m_pendingLength = total - ready;
    return ready == 0 || Crypt(input, target, ready);
}

bool CKeySymetric::Final(void* output, uint64_t* outputLength)
{
    if (!m_busy)
        return Report(KEY_OPERATION_NOT_INITIALIZED);
    if (outputLength == nullptr)
        return Report(KEY_ARGUMENTS_BAD);
    const bool encrypts = IsPadded(SYM_DIR_ENCRYPT);
    // Only padded encryption can fill up a broken block; elsewhere it means that the data had a
    // wrong length.
    if (!encrypts && m_pendingLength % m_blockSize != 0)
        return Report(KEY_DATA_LEN_RANGE);
    // Padded encryption always adds a block, even when nothing waits. Padded decryption asks for
    // room for the whole held-back block, though the result will be shorter. Without padding
    // nothing is left at this point, and the need is 0.
    const uint64_t need = encrypts ? m_blockSize : m_pendingLength;
    if (!ReportNeed(need, output, outputLength) || output == nullptr || need == 0)
        return GetLastError() == KEY_OK;

    const uint64_t pending = m_pendingLength;
    m_pendingLength = 0;
    auto* target = static_cast<uint8_t*>(output);
    return encrypts ? CryptPadded(m_pending, pending, target)
                    : Crypt(m_pending, target, need) && RemovePadding(target, outputLength);
}

bool CKeySymetric::Process(const void* data, uint64_t length, void* output, uint64_t* outputLength)
{
    m_busy = true;
    if (data == nullptr || length == 0 || outputLength == nullptr)
        return Report(KEY_ARGUMENTS_BAD);
    const bool encryptsPadded = IsPadded(SYM_DIR_ENCRYPT);
    const uint64_t tail = length % m_blockSize;
    const uint64_t whole = length - tail;
    if (!encryptsPadded && tail != 0)
        return Report(KEY_DATA_LEN_RANGE);
    // With padding, 20 bytes in blocks of 16 need 32, and so do 16 bytes, because a full last
    // block is followed by one of padding alone.
    if (!ReportNeed(encryptsPadded ? whole + m_blockSize : length, output, outputLength) || output == nullptr)
        return GetLastError() == KEY_OK;

    const auto* input = static_cast<const uint8_t*>(data);
    auto* target = static_cast<uint8_t*>(output);
    // When input and output are one buffer, this overwrites only the whole blocks, so the tail
    // behind them is still intact for CryptPadded.
    if (whole != 0 && !Crypt(input, target, whole))
        return false;
    if (encryptsPadded)
        return CryptPadded(input + whole, tail, target + whole);
    // RemovePadding starts from the length that ReportNeed stored in outputLength, which is the
    // number of decrypted bytes.
    return !IsPadded(SYM_DIR_DECRYPT) || RemovePadding(target, outputLength);
}

/// Encrypts the last, incomplete block, in which every added byte tells how many were added.
bool CKeySymetric::CryptPadded(const uint8_t* tail, uint64_t length, uint8_t* output)
{
    uint8_t block[kMaxBlock];
    CScopedWipe wipe(block);
    // The length must be less than a block. In blocks of 16, a tail of 4 bytes is followed by
    // twelve bytes of 12, and an empty tail gives sixteen bytes of 16.
    memset(block, static_cast<int>(m_blockSize - length), m_blockSize);
    memcpy(block, tail, length);
    return Crypt(block, output, m_blockSize);
}

/// Takes the padding off the length. How long the check takes doesn't tell where it failed.
bool CKeySymetric::RemovePadding(const uint8_t* output, uint64_t* length)
{
    // Needs a length of at least one block, counted from the start of the output.
    const uint8_t* block = output + *length - m_blockSize;
    const uint64_t count = block[m_blockSize - 1];
    uint64_t wrong = count == 0 || count > m_blockSize;
    // Runs over the whole block and joins the tests with & rather than &&, so no comparison is
    // skipped. With a count of 3 in a block of 16, only the bytes 13 to 15 can set wrong.
    for (uint64_t i = 0; i < m_blockSize; ++i)
        wrong |= (i + count >= m_blockSize) & (block[i] != count);
    if (wrong)
        return Report(KEY_ENCRYPTED_DATA_INVALID);
    *length -= count;
    return true;
}
