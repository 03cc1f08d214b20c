/// All that the card holds of its containers: their map records, certificates and public keys.
#pragma once

#include "base/cardlib/containers/container_keys.h"
#include "common/card_records.h"

/// Certificate and key are read for each key size that is not 0, whether the record is valid or not.
struct BKMD_CONTAINER_INFO
{
    container_map_record record; // here its name always has a terminator
    bool valid = false;
    bool isDefault = false;
    uint8_t containerIndex = 0;

    // Empty when the card has none.
    CCardBuffer signatureCertificate;
    CCardBuffer exchangeCertificate;

    BKMD_KEY_INFO signatureKey;
    BKMD_KEY_INFO exchangeKey;
};

/// How the operations below reach the card and its memory.
struct BKMD_USAGE_TABLE
{
    BKMD_CARD_DATA* card;
    BKMD_ALLOCATOR_TABLE allocator;
    BKMD_RESULT(*readFile)
    (const BKMD_USAGE_TABLE& table, const char* directory, const char* file, uint32_t flags, CCardBuffer& data);
    /// Fills in the key that the record names.
    BKMD_RESULT (*readKeyInfo)(const BKMD_USAGE_TABLE& table, BKMD_KEY_INFO& key);
};

/// The table over a card context. What the card does not have or tell of a key stays empty; a failure of the reader or
/// of memory is returned, so that nobody takes it for a container without keys.
BKMD_USAGE_TABLE BKMD_Usage_MakeTable(BKMD_CARD_DATA& card);

/// Owns the records, one for each container index.
class BKMD_CONTAINERS_INFO
{
public:
    BKMD_CONTAINERS_INFO() = default;
    ~BKMD_CONTAINERS_INFO() { Clear(); }

    BKMD_CONTAINERS_INFO(const BKMD_CONTAINERS_INFO&) = delete;
    BKMD_CONTAINERS_INFO& operator=(const BKMD_CONTAINERS_INFO&) = delete;

    size_t GetCount() const { return m_count; }
    BKMD_CONTAINER_INFO& operator[](size_t index) { return m_records[index]; }
    const BKMD_CONTAINER_INFO& operator[](size_t index) const { return m_records[index]; }
    const BKMD_CONTAINER_INFO* begin() const { return m_records; }
    const BKMD_CONTAINER_INFO* end() const { return m_records + m_count; }

    /// Empty records take the place of the old ones.
    [[nodiscard]] BKMD_RESULT Renew(const BKMD_ALLOCATOR_TABLE& allocator, size_t count);
    void Clear();

private:
    BKMD_CONTAINER_INFO* m_records = nullptr;
    size_t m_count = 0;
    BKMD_FREE m_release = nullptr;
};

/// Reads the container map and all that it points to. BK_MD_RESULT_FAILED for a map that is not whole records. After a
/// failure the list keeps what was read so far.
[[nodiscard]] BKMD_RESULT BKMD_Usage_GetContainersInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list);

// Both empty the list. A new list needs neither.
BKMD_RESULT BKMD_Usage_InitContainersInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list);
void BKMD_Usage_FreeContainersInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list);
