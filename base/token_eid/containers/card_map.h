/// The card's container map, "cmapfile", and the keys that it points to.
///
/// The map is rewritten with every new or destroyed key. When that was interrupted on a card without room for a copy,
/// nobody can read it; the keys are still there, so the map is made again from them, and the next change stores it.
/// Only the containers' names and the mark of the default container are lost.
#pragma once

#include "base/cardlib/containers/container_usage.h"

#include <optional>
#include <vector>

namespace eid {

class CCardAccess;

/// BKMD_ReadFile of the map, which is rebuilt when it is damaged.
[[nodiscard]] BKMD_RESULT ReadContainerMap(CCardAccess& card, CCardBuffer& image);

/// Nothing when the card has no such key, and empty while the key waits for its import. CKR_DEVICE_ERROR when the card
/// does not tell.
[[nodiscard]] std::optional<std::vector<uint8_t>> ReadModulus(CCardAccess& card, uint8_t index, uint8_t keyNumber);

/// One change of the map: it is read, changed in memory, and written when the keys are as it says.
class CMapChange
{
public:
    /// CKR_DEVICE_ERROR when the map can't be read.
    explicit CMapChange(CCardAccess& card);

    bool HasRecord(uint8_t index) const { return index < m_image.GetLength() / kMapRecordSize; }
    /// Appends free records until the map has one with this index.
    void GrowTo(uint8_t index);
    /// BKMD_CmapFile_ChangeContainerDataByIndex.
    [[nodiscard]] BKMD_RESULT Apply(uint8_t index, const container_map_record* source, unsigned long changes);
    /// After a failure the card has the old map, if it still takes commands.
    [[nodiscard]] BKMD_RESULT Write();
    /// Takes the written change back.
    [[nodiscard]] BKMD_RESULT Undo();

private:
    CCardAccess& m_card;
    CCardBuffer m_previous;
    CCardBuffer m_image;
};

/// All that the card holds of its containers, as BKMD_Usage_GetContainersInfo reads it. A damaged map or certificate
/// file is no failure.
class CContainerRecords : private BKMD_USAGE_TABLE
{
public:
    /// CKR_DEVICE_ERROR when the card fails.
    explicit CContainerRecords(CCardAccess& access);

    const BKMD_CONTAINERS_INFO& Get() const { return m_records; }

private:
    static BKMD_RESULT ReadFile(const BKMD_USAGE_TABLE& table, const char* directory, const char* file, uint32_t flags,
                                CCardBuffer& data);

    CCardAccess& m_access;
    BKMD_CONTAINERS_INFO m_records;
};

} // namespace eid
