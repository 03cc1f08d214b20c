#include "base/cardlib/secure/session_crypto.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>

using namespace cardlib;

bool cardlib::IsBound(const BKMD_SM_CONTEXT* context)
{
    return context != nullptr && context->state != nullptr && context->reference != nullptr &&
           context->reference->storage != nullptr && context->reference->provider != nullptr &&
           context->reference->provider->des3_cbc != nullptr; // a provider that has been freed has no operations
}

size_t cardlib::Pad(uint8_t* data, size_t length)
{
    const size_t padded = GetPaddedLength(length);
    data[length] = kPaddingMark;
    std::fill(data + length + 1, data + padded, 0);
    return padded;
}

bool cardlib::IsSameBlock(const BKMD_SM_BLOCK& expected, const uint8_t* received)
{
    uint8_t difference = 0;
    for (size_t i = 0; i < expected.size(); ++i)
        difference |= expected[i] ^ received[i];
    return difference == 0;
}

BKMD_RESULT cardlib::DeriveKeyPair(BKMD_SM_CONTEXT& context, const derivation_block& forEncryption,
                                   const derivation_block& forMac)
{
    BKMD_SM_STATE& state = *context.state;
    if (BKMD_RESULT result = BKMD_SM_DeriveKey(context, state.staticKey, forEncryption, state.encryptionKey))
        return result;
    return BKMD_SM_DeriveKey(context, state.staticKey, forMac, state.macKey);
}

BKMD_RESULT BKMD_SM_Cipher(const BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key, uint8_t* data, size_t length,
                           const uint8_t* iv, bool encrypt)
{
    if (length == 0 || length % kDesBlockLength != 0 || length > kLongestProtectedData)
        return SCARD_E_INVALID_VALUE;
    size_t done = length;
    if (BKMD_RESULT result = context.reference->provider->des3_cbc(key, data, &done, iv, kDesBlockLength, encrypt))
        return result;
    return done == length ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT BKMD_SM_DeriveKey(BKMD_SM_CONTEXT& context, const BKMD_DESKEY* base, derivation_block block,
                              BKMD_DESKEY*& key)
{
    CScopedWipe wipe(block);
    if (BKMD_RESULT result = BKMD_SM_Cipher(context, base, block.data(), block.size(), nullptr, true))
        return result;
    key = context.reference->provider->add_key(context.reference->storage, kSessionKeyLabel, BK_MD_KEY_KIND_DES,
                                               block.data(), block.size());
    return key != nullptr ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT BKMD_SM_Cryptogram(const BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key, const BKMD_SM_BLOCK& first,
                               const BKMD_SM_BLOCK& second, BKMD_SM_BLOCK& cryptogram)
{
    uint8_t blocks[3 * kDesBlockLength];
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), blocks));
    Pad(blocks, 2 * kDesBlockLength);
    if (BKMD_RESULT result = BKMD_SM_Cipher(context, key, blocks, sizeof blocks, nullptr, true))
        return result;
    std::copy_n(blocks + 2 * kDesBlockLength, kDesBlockLength, cryptogram.begin());
    return 0;
}

BKMD_RESULT BKMD_SM_Mac(BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key, const uint8_t* data, size_t length)
{
    if (length >= kLongestProtectedData)
        return SCARD_E_INVALID_VALUE;
    uint8_t copy[kLongestProtectedData];
    CScopedWipe wipe(copy);
    std::copy_n(data, length, copy);
    const size_t padded = Pad(copy, length);
    BKMD_SM_BLOCK& chain = context.state->chain;
    if (BKMD_RESULT result = BKMD_SM_Cipher(context, key, copy, padded, chain.data(), true))
        return result;
    std::copy_n(copy + padded - kDesBlockLength, kDesBlockLength, chain.begin());
    return 0;
}
