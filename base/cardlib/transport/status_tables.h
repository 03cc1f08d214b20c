/// Turns the status word of the last answer into a result. Each family of commands has its own table.
#pragma once

#include "base/cardlib/transport/card_context.h"

// A length here counts the status word too. What a table does not know, and a wrong length, is SCARD_E_UNEXPECTED.

constexpr size_t kAnyLength = 0;
constexpr size_t kNoData = kStatusWordLength;
constexpr size_t WithStatusWord(size_t dataLength) { return dataLength + kStatusWordLength; }

// Where a count of tries is expected.
constexpr int BK_MD_TRIES_UNKNOWN = -1;
constexpr int BK_MD_TRIES_WRONG_LENGTH = -2;

/// Only 9000 is a success.
[[nodiscard]] BKMD_RESULT BKMD_Transport_CheckStatus(const BKMD_TRANSPORT& transport, size_t expectedLength);
[[nodiscard]] BKMD_RESULT BKMD_CheckResponse(const BKMD_TRANSPORT& transport, size_t minimumLength);
/// As BKMD_CheckResponse. The flag, which may be null, is set by 9000 and cleared by 6986: no such information.
[[nodiscard]] BKMD_RESULT BKMD_CheckInfoStatus(const BKMD_TRANSPORT& transport, size_t minimumLength, bool* available);

[[nodiscard]] BKMD_RESULT BKMD_CheckFileStatus(const BKMD_CARD_DATA& card, size_t expectedLength);
/// The table of the file commands, with 61xx as a success too.
[[nodiscard]] BKMD_RESULT BKMD_CheckReadStatus(const BKMD_CARD_DATA& card, size_t minimumLength);
[[nodiscard]] BKMD_RESULT BKMD_CheckKeyStatus(const BKMD_CARD_DATA& card, size_t expectedLength);
[[nodiscard]] BKMD_RESULT BKMD_CheckSecureStatus(const BKMD_CARD_DATA& card);
/// The tries, which may be null, are written only when the status word is 62xx, 63xx or 67xx.
[[nodiscard]] BKMD_RESULT BKMD_CheckPinStatus(const BKMD_CARD_DATA& card, int* triesLeft);

/// SCARD_E_NO_FILE after 6A81, else 0.
[[nodiscard]] BKMD_RESULT BKMD_IsNoFileStatus(const BKMD_TRANSPORT& transport);
/// After 6B00.
bool BKMD_IsWrongParametersStatus(const BKMD_CARD_DATA& card);
