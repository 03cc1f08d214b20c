/// The cache file, whose counters tell other programs that the card has changed.
#pragma once

#include "base/cardlib/transport/card_context.h"
#include "common/card_records.h"

/// BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS and _FILES stand in common/card_records.h.
constexpr unsigned long BK_MD_OPERATION_CHANGE_CACHE_PIN = MD_OPERATION_CHANGE_CACHE_PIN;

// For all three a file shorter than the record is SCARD_E_UNEXPECTED. A damaged one, as an interrupted write leaves it,
// has all counters at 0 until the next change writes it anew, with other values: without the file nobody could use the
// card again.

[[nodiscard]] BKMD_RESULT BKMD_ReadCacheFile(BKMD_CARD_DATA& card, card_cache_record* record);

/// Adds 1 to each counter named; without any it leaves the card alone.
[[nodiscard]] BKMD_RESULT BKMD_OperationChangeCache(BKMD_CARD_DATA& card, unsigned long counters);

[[nodiscard]] BKMD_RESULT BKMD_IncrementAllCacheCounters(BKMD_CARD_DATA& card);
