/// Reads and changes records in an image of the container map, "cmapfile". Writing it back is the caller's job.
#pragma once

#include "base/cardlib/transport/card_context.h"
#include "common/card_records.h"

// The bits of a change mask.
constexpr unsigned long BK_MD_CMAP_SET_VALID = CMAP_SET_VALID; // and not default
constexpr unsigned long BK_MD_CMAP_DELETE = CMAP_CLEAR_RECORD; // nothing else is applied
constexpr unsigned long BK_MD_CMAP_SET_SIGNATURE_SIZE = CMAP_COPY_SIG_SIZE;
constexpr unsigned long BK_MD_CMAP_CLEAR_SIGNATURE_SIZE = CMAP_ZERO_SIG_SIZE;
constexpr unsigned long BK_MD_CMAP_SET_EXCHANGE_SIZE = CMAP_COPY_EXCH_SIZE;
constexpr unsigned long BK_MD_CMAP_CLEAR_EXCHANGE_SIZE = CMAP_ZERO_EXCH_SIZE;
constexpr unsigned long BK_MD_CMAP_SET_DEFAULT = CMAP_SET_DEFAULT;
constexpr unsigned long BK_MD_CMAP_CLEAR_DEFAULT = CMAP_CLEAR_DEFAULT;
constexpr unsigned long BK_MD_CMAP_SET_NAME = CMAP_COPY_NAME;

/// A container's index is one byte.
constexpr size_t kMostMapRecords = 256;

/// The size of a name in UTF-8, with its terminator.
constexpr size_t kConvertedNameSize = 40;

/// A record, and what follows from it.
struct BKMD_EXPANDED_RECORD
{
    container_map_record record;
    char name[kConvertedNameSize] = {}; // filled only by the operations that go by names
    uint16_t valid = 0;
    uint16_t isDefault = 0;
};

// An image that is not whole records, or more than kMostMapRecords, is SCARD_E_UNEXPECTED. An index beyond its end is
// SCARD_E_INVALID_VALUE.

[[nodiscard]] BKMD_RESULT BKMD_CmapFile_ReadRecord(const uint8_t* image, size_t length, size_t index,
                                                   BKMD_EXPANDED_RECORD* expanded);

/// SCARD_E_INVALID_PARAMETER for a mask that both deletes and makes valid, and for one that touches the name or a size
/// without a source. An empty image is left as it is, with success.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_ChangeContainerDataByIndex(uint8_t* image, size_t length, size_t index,
                                                                   const container_map_record* source,
                                                                   unsigned long changes);

/// Writes the name that the card's CLN, as the context has it, gives to the container of the device certificate. The
/// name is empty when it would be too long. The result is always 0.
BKMD_RESULT BKMD_BuildDeviceContainerName(const BKMD_CARD_DATA& card, container_map_record& record);

namespace cardlib {

/// A CLN that starts with this byte tells in its second byte where its number starts.
constexpr uint8_t kClnWithPrefix = 0xF0;

constexpr bool IsMapLength(size_t length)
{
    return length % kMapRecordSize == 0 && length / kMapRecordSize <= kMostMapRecords;
}

/// Without the converted name.
BKMD_EXPANDED_RECORD ExpandRecord(const container_map_record& record);

} // namespace cardlib
