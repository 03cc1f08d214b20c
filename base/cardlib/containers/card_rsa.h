/// Signs and decrypts with a private key on the card. Hashing and padding are the caller's job.
#pragma once

#include "base/cardlib/transport/card_buffer.h"

// The card wants a login, and a secure-messaging session of the level BK_MD_SM_LEVEL_KEY_USE.

/// The signature is empty after a failure.
[[nodiscard]] BKMD_RESULT BKMD_RSASign(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber,
                                       const uint8_t* data, size_t length, CCardBuffer& signature, bool secure);

/// The result replaces the data, and no copy of it stays behind. When it is longer than the data, that is
/// SCARD_E_INSUFFICIENT_BUFFER; after any failure data and length are as they were.
[[nodiscard]] BKMD_RESULT BKMD_RSADecrypt(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber,
                                          uint8_t* data, size_t& length);

namespace cardlib {

// A number that is too long for one secured command travels in two, each with an offset and a part number in front.
constexpr size_t kNumberPartLength = 128;
constexpr uint8_t kFirstPartHead[] = {0x00, 0x00};
constexpr uint8_t kSecondPartHead[] = {kNumberPartLength, 0x01};

} // namespace cardlib
