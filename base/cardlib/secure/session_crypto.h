/// The steps that the handshakes and the protection of secure messaging are made of.
#pragma once

#include "base/cardlib/secure/secure_messaging.h"

namespace cardlib {

constexpr uint8_t kInsInitialiseSession = 0x50;
constexpr uint8_t kInsAuthenticateSession = 0x52;

constexpr const char* kSessionKeyLabel = "SK";

/// The most that is enciphered or put under one MAC, padding included.
constexpr size_t kLongestProtectedData = 512;

using derivation_block = std::array<uint8_t, kTwoKeyDesLength>;

/// Whether provider, key storage and state are there. The steps below rely on it.
bool IsBound(const BKMD_SM_CONTEXT* context);

/// Writes 80 behind the data, then zeros up to a whole block (ISO/IEC 9797-1, method 2). Returns the new length.
size_t Pad(uint8_t* data, size_t length);
constexpr size_t GetPaddedLength(size_t length) { return (length / kDesBlockLength + 1) * kDesBlockLength; }
constexpr uint8_t kPaddingMark = 0x80;

/// Takes the same time wherever the blocks differ.
bool IsSameBlock(const BKMD_SM_BLOCK& expected, const uint8_t* received);

/// Derives both session keys from the static key, and keeps them in the state.
[[nodiscard]] BKMD_RESULT DeriveKeyPair(BKMD_SM_CONTEXT& context, const derivation_block& forEncryption,
                                        const derivation_block& forMac);

} // namespace cardlib

/// Triple DES in CBC mode over 1 to 64 blocks, in place; a null IV stands for zeros.
[[nodiscard]] BKMD_RESULT BKMD_SM_Cipher(const BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key, uint8_t* data,
                                         size_t length, const uint8_t* iv, bool encrypt);

/// Stores the enciphered block as a new session key.
[[nodiscard]] BKMD_RESULT BKMD_SM_DeriveKey(BKMD_SM_CONTEXT& context, const BKMD_DESKEY* base,
                                            cardlib::derivation_block block, BKMD_DESKEY*& key);

/// The CBC-MAC of two challenges.
[[nodiscard]] BKMD_RESULT BKMD_SM_Cryptogram(const BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key,
                                             const BKMD_SM_BLOCK& first, const BKMD_SM_BLOCK& second,
                                             BKMD_SM_BLOCK& cryptogram);

/// Pads a copy of the data and takes its CBC-MAC, from the chaining value on. The MAC is the new chaining value.
[[nodiscard]] BKMD_RESULT BKMD_SM_Mac(BKMD_SM_CONTEXT& context, const BKMD_DESKEY* key, const uint8_t* data,
                                      size_t length);

/// Appends the MAC, and marks the class byte. The command stays as it was when that fails.
[[nodiscard]] BKMD_RESULT BKMD_SM_MacCommand(BKMD_SM_CONTEXT& context, uint8_t* command, size_t* length,
                                             size_t capacity);
