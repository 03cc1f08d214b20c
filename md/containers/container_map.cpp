/*
 * Reads and changes fixed-size records in a block of memory that belongs to the caller. Attach has
 * to accept the block first; Load then checks an index against it and hands out a copy of the
 * record. Inner steps throw, and the methods that use them turn the exception into a reported
 * error. ModifyByIndex changes its copy through ModifyRecord and stores it only after that has
 * succeeded.
 */
#include "md/container_map.h"

#include "common/bytes/path_text.h"
#include "ias/ias_exception.h"

#include <algorithm>

bool CMapRecordWrapper::Attach(void* records, uint64_t size)
{
    if ((records == nullptr) != (size == 0) || size % kMapRecordSize != 0)
        return false;
    m_records = records;
    m_size = size;
    return true;
}

void CMapRecordWrapper::Validate() const { require_ias(m_size > 0, kErrorNotFound); }

container_map_record CMapRecordWrapper::Load(uint8_t index) const
{
    Validate();
    require_ias(index < m_size / kMapRecordSize, kScardInvalidValue);
    return LoadMapRecord(m_records, index);
}

uint64_t CMapRecordWrapper::GetCount()
{
    Report(get_error_of([&] { Validate(); }));
    return m_size / kMapRecordSize;
}

bool CMapRecordWrapper::GetByIndex(uint8_t index, MD_CMAP_RECORD_INFO* info)
{
    return Report(get_error_of([&] {
        require_ias(info != nullptr, kScardInvalidParameter);
        *info = {};
        info->record = Load(index);
        info->isValid = (info->record.flags & kContainerValid) != 0;
        info->isDefault = (info->record.flags & kContainerDefault) != 0;

        const uint16_t* name = info->record.name;
        // A name that fills all its units has no terminating zero; find then returns the end, and
        // units is the full capacity. An empty name skips the conversion, whose result must be
        // above 0.
        const int units = static_cast<int>(std::find(name, name + kContainerNameUnits, 0) - name);
        require_ias(units == 0 || WideToUtf8(0, 0, name, units, info->name, sizeof info->name) > 0, kScardInvalidValue);
    }));
}

bool CMapRecordWrapper::ModifyByIndex(uint8_t index, const container_map_record* source, unsigned long changes)
{
    return Report(get_error_of([&] {
        container_map_record record = Load(index);
        const bool changed = ModifyRecord(&record, source, changes);
        // ModifyRecord has already reported its error, so the same code is passed on.
        require_ias(changed, GetLastError());
        StoreMapRecord(m_records, index, record);
    }));
}

bool CMapRecordWrapper::ModifyRecord(container_map_record* record, const container_map_record* source,
                                     unsigned long changes)
{
    return Report(get_error_of([&] {
        require_ias(record != nullptr, kScardInvalidParameter);
        Validate();
        require_ias(ChangeMapRecord(*record, source, changes), kScardInvalidParameter);
    }));
}
