/// The device object: records that the card's issuer has signed, and that show the card to be genuine.
#pragma once

#include "base/cardlib/transport/card_buffer.h"

// Its records are a tag of one byte, a big-endian length of two bytes, and the value.
constexpr size_t kRecordHeaderLength = 3;

constexpr uint8_t BK_MD_TAG_SIGNED_TAGS = 1;
constexpr uint8_t BK_MD_TAG_CARD_NUMBERS = 2;
constexpr uint8_t BK_MD_TAG_CARD_IDENTIFIER = 3; // signed, but not in the object
constexpr uint8_t BK_MD_TAG_SIGNATURE = 4;
constexpr uint8_t BK_MD_TAG_CERTIFICATE = 7;

/// Reads the object in as many parts as the card makes of it. Only the first byte of the argument counts: 0 asks by
/// offset and length, another value has the card keep the place. The object is empty after a failure.
[[nodiscard]] BKMD_RESULT BKMD_ReadDeviceObject(BKMD_CARD_DATA& card, uint32_t reserved, const uint8_t* argument,
                                                size_t argumentLength, CCardBuffer& object);

/// The value of the first record with this tag, inside the buffer. Null, and no failure, when there is none.
[[nodiscard]] BKMD_RESULT BKMD_TLV_Find(const uint8_t* buffer, size_t length, uint8_t tag, const uint8_t*& value,
                                        size_t& valueLength);

/// SCARD_E_UNEXPECTED unless the issuer key of this deployment has signed the object and this card's identifier.
[[nodiscard]] BKMD_RESULT BKMD_VerifyCardData(BKMD_CARD_DATA& card);

namespace cardlib {

/// BKMD_ReadDeviceObject by offset and length.
[[nodiscard]] BKMD_RESULT ReadDeviceObject(BKMD_CARD_DATA& card, CCardBuffer& object);

[[nodiscard]] BKMD_RESULT LoadCardIdentifierOnce(BKMD_CARD_DATA& card);

} // namespace cardlib
