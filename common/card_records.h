/// The two files that every card keeps in the layout of the smart-card minidriver: "cardcf" and "cmapfile".
#pragma once

#include <cstddef>
#include <cstdint>

// The records below are the files' bytes as they stand.
static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "the numbers in the card's files are little-endian");

// --- the cache file

/// The start of "cardcf". Whoever changes something on the card raises its counter, so that other programs notice.
struct card_cache_record
{
    uint8_t version = 0; // never compared, never changed
    uint8_t pinFreshness = 0;
    uint16_t containersFreshness = 0;
    uint16_t filesFreshness = 0;
};
static_assert(sizeof(card_cache_record) == 6);

// Bits that name the counters.
constexpr unsigned long MD_OPERATION_CHANGE_CACHE_PIN = 1;
constexpr unsigned long BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS = 2;
constexpr unsigned long BK_MD_OPERATION_CHANGE_CACHE_FILES = 4;
constexpr unsigned long kAllCacheCounters = 255;

/// Adds 1 to each counter named, in the contents of a cache file that has at least the size of the record. After its
/// largest value a counter begins anew. All other bytes stay.
void RaiseCacheCounters(void* file, unsigned long counters);

// --- the container map

constexpr size_t kContainerNameUnits = 40;

// Flags of a record.
constexpr uint8_t kContainerValid = 0x01;
constexpr uint8_t kContainerDefault = 0x02;

/// "cmapfile" is an array of these; a record's position is the index of its container. A free record is all zeros.
struct container_map_record
{
    uint16_t name[kContainerNameUnits] = {}; // UTF-16; a card may give one without a terminating zero
    uint8_t flags = 0;
    uint8_t reserved = 0;
    uint16_t signatureKeyBits = 0;
    uint16_t exchangeKeyBits = 0;
};
constexpr size_t kMapRecordSize = 86;
static_assert(sizeof(container_map_record) == kMapRecordSize);

// Bits that say how a record is to be changed. Zeroing wins over copying, and clearing over setting.
constexpr unsigned long CMAP_SET_VALID = 0x001;    // and not default
constexpr unsigned long CMAP_CLEAR_RECORD = 0x002; // nothing else is applied
constexpr unsigned long CMAP_COPY_SIG_SIZE = 0x004;
constexpr unsigned long CMAP_ZERO_SIG_SIZE = 0x008;
constexpr unsigned long CMAP_COPY_EXCH_SIZE = 0x010;
constexpr unsigned long CMAP_ZERO_EXCH_SIZE = 0x020;
constexpr unsigned long CMAP_SET_DEFAULT = 0x040;
constexpr unsigned long CMAP_CLEAR_DEFAULT = 0x080;
constexpr unsigned long CMAP_COPY_NAME = 0x100;

// In the contents of the file, which need no alignment. The caller has checked the index.
container_map_record LoadMapRecord(const void* file, size_t index);
void StoreMapRecord(void* file, size_t index, const container_map_record& record);

/// False, and the record unchanged, when it is to be both valid and cleared, and when a size or the name is to change
/// without a source: the zeroing bits need one too.
[[nodiscard]] bool ChangeMapRecord(container_map_record& record, const container_map_record* source,
                                   unsigned long changes);
