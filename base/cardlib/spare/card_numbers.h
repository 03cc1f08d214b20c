/// What tells one card from another: its number (CLN), its identifiers and the historical bytes of its ATR.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// Upper-case digits and a terminator; BK_MD_RESULT_FAILED when they don't fit.
[[nodiscard]] BKMD_RESULT BKMD_BytesToHex(const uint8_t* bytes, size_t count, char* text, size_t capacity);

// A CLN that is missing or not 16 bytes long is SCARD_E_INVALID_VALUE.

/// How many of its 32 digits come before the number: what a CLN with the prefix F0 says in its second byte, else 16.
[[nodiscard]] BKMD_RESULT BKMD_CLNDigitOffset(const uint8_t* cln, size_t length, size_t& offset, bool& prefixed);

/// Writes all digits into the text, which has 33 bytes, and points to those of the number.
[[nodiscard]] BKMD_RESULT BKMD_CLNToDigits(const uint8_t* cln, size_t length, char* text, size_t capacity,
                                           const char** digits, size_t* count);

/// Spreads the number over the 24 bytes of a triple-DES key.
[[nodiscard]] BKMD_RESULT BKMD_CLNToKey(BKMD_DESKEY_VALUE& key, const uint8_t* cln, size_t length);

enum BKMD_ATR_RESULT
{
    BK_MD_ATR_OK = 0,
    BK_MD_ATR_TOO_SHORT = 1,
    BK_MD_ATR_BAD_CONVENTION = 2,
    BK_MD_ATR_WRONG_LENGTH = 3,
    BK_MD_ATR_INTERFACE_BYTES_CUT = 4,
};

/// Points into the ATR.
[[nodiscard]] BKMD_ATR_RESULT BKMD_ParseATRHistoricalBytes(const uint8_t* atr, size_t length,
                                                           const uint8_t*& historical, size_t& count);

constexpr size_t kCardIdentifiersLength = 24;

/// 16 bytes of the device object, then the card identifier. SCARD_E_INVALID_PARAMETER when there is less room.
[[nodiscard]] BKMD_RESULT BKMD_GetCardIdentifiers(BKMD_CARD_DATA& card, uint8_t* identifiers, size_t& length);

/// Writes a record as the device object has them, when there is a destination. Returns its size.
size_t BKMD_TLV_Put(uint8_t* destination, uint8_t tag, const uint8_t* value, uint16_t length);
