#include "common/card_records.h"

#include <cstring>

namespace {

constexpr unsigned long kChangesWithoutSource =
    CMAP_SET_VALID | CMAP_CLEAR_RECORD | CMAP_SET_DEFAULT | CMAP_CLEAR_DEFAULT;

} // namespace

void RaiseCacheCounters(void* file, unsigned long counters)
{
    card_cache_record record;
    memcpy(&record, file, sizeof record);
    if (counters & MD_OPERATION_CHANGE_CACHE_PIN)
        ++record.pinFreshness;
    if (counters & BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS)
        ++record.containersFreshness;
    if (counters & BK_MD_OPERATION_CHANGE_CACHE_FILES)
        ++record.filesFreshness;
    memcpy(file, &record, sizeof record);
}

container_map_record LoadMapRecord(const void* file, size_t index)
{
    container_map_record record;
    memcpy(&record, static_cast<const uint8_t*>(file) + index * kMapRecordSize, kMapRecordSize);
    return record;
}

void StoreMapRecord(void* file, size_t index, const container_map_record& record)
{
    memcpy(static_cast<uint8_t*>(file) + index * kMapRecordSize, &record, kMapRecordSize);
}

bool ChangeMapRecord(container_map_record& record, const container_map_record* source, unsigned long changes)
{
    if (source == nullptr && (changes & ~kChangesWithoutSource) != 0)
        return false;
    if (changes & CMAP_CLEAR_RECORD) {
        if (changes & CMAP_SET_VALID)
            return false;
        record = {};
        return true;
    }

    if (changes & CMAP_SET_VALID)
        record.flags = kContainerValid;
    if (changes & CMAP_COPY_EXCH_SIZE)
        record.exchangeKeyBits = source->exchangeKeyBits;
    if (changes & CMAP_COPY_SIG_SIZE)
        record.signatureKeyBits = source->signatureKeyBits;
    if (changes & CMAP_ZERO_EXCH_SIZE)
        record.exchangeKeyBits = 0;
    if (changes & CMAP_ZERO_SIG_SIZE)
        record.signatureKeyBits = 0;
    if (changes & CMAP_COPY_NAME)
        memmove(record.name, source->name, sizeof record.name);
    if (changes & CMAP_SET_DEFAULT)
        record.flags |= kContainerDefault;
    if (changes & CMAP_CLEAR_DEFAULT)
        record.flags &= ~kContainerDefault;
    return true;
}
