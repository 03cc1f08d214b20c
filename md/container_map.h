/// A view of the records in the contents of the container map, "mscp/cmapfile".
#pragma once

#include "common/card_records.h"
#include "common/last_error.h"
#include "md/key_records.h"

struct MD_CMAP_RECORD_INFO
{
    container_map_record record;
    char name[kContainerNameCapacity] = {}; // UTF-8
    bool isValid = false;
    bool isDefault = false;
};

/// The caller reads the file, keeps its contents alive, and writes them back. Operations on an empty view fail with
/// kErrorNotFound, and on an index without a record with kScardInvalidValue. A failure changes nothing.
class CMapRecordWrapper : public CLastError
{
public:
    /// The view is empty when Attach refuses the contents.
    explicit CMapRecordWrapper(void* records = nullptr, uint64_t size = 0) { (void)Attach(records, size); }

    /// Takes whole records, or null and 0 for an empty view. After a refusal the view is as it was.
    [[nodiscard]] bool Attach(void* records, uint64_t size);

    uint64_t GetCount();
    [[nodiscard]] bool GetByIndex(uint8_t index, MD_CMAP_RECORD_INFO* info);
    /// Applies the CMAP_ bits; what ChangeMapRecord refuses fails with kScardInvalidParameter.
    [[nodiscard]] bool ModifyByIndex(uint8_t index, const container_map_record* source, unsigned long changes);
    [[nodiscard]] bool ModifyRecord(container_map_record* record, const container_map_record* source,
                                    unsigned long changes);

private:
    // These throw c_ias_exception.
    void Validate() const;
    container_map_record Load(uint8_t index) const;

    void* m_records = nullptr;
    uint64_t m_size = 0;
};
