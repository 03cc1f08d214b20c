#include "base/cardlib/containers/container_usage.h"

#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/files/card_files.h"

#include <memory>

using namespace cardlib;

namespace {

BKMD_RESULT ReadCardFile(const BKMD_USAGE_TABLE& table, const char* directory, const char* file, uint32_t,
                         CCardBuffer& data)
{
    return BKMD_ReadFile(*table.card, directory, file, &data);
}

BKMD_RESULT ReadCardKey(const BKMD_USAGE_TABLE& table, BKMD_KEY_INFO& key)
{
    // BK_MD_KEY_PART_ACCESS only repeats what stands in the properties.
    for (uint32_t part : {BK_MD_KEY_PART_PROPERTIES, BK_MD_KEY_PART_EXPONENT, BK_MD_KEY_PART_MODULUS}) {
        const BKMD_RESULT result = BKMD_ReadKeyInfo(*table.card, key, part);
        const bool refusedByCard =
            IsKeyAbsent(result) || result == SCARD_W_SECURITY_VIOLATION || result == SCARD_E_UNEXPECTED;
        if (result != 0 && !refusedByCard)
            return result;
    }
    return 0;
}

BKMD_RESULT ReadCertificateAndKey(const BKMD_USAGE_TABLE& table, BKMD_CONTAINER_INFO& container, bool signature)
{
    BKMD_FILE_NAME name;
    BKMD_FillCertFileName(*table.card, name, container.containerIndex,
                          signature ? BK_MD_KEY_SPEC_SIGNATURE : BK_MD_KEY_SPEC_EXCHANGE);
    const BKMD_RESULT result = table.readFile(
        table, BK_MD_DIR_MSCP, name, 0, signature ? container.signatureCertificate : container.exchangeCertificate);
    if (result != 0 && result != SCARD_E_FILE_NOT_FOUND)
        return result;

    BKMD_KEY_INFO& key = signature ? container.signatureKey : container.exchangeKey;
    key = NameKey(container.containerIndex, signature ? BK_MD_KEY_NUMBER_SIGNATURE : BK_MD_KEY_NUMBER_EXCHANGE);
    return table.readKeyInfo(table, key);
}

BKMD_RESULT ReadContainer(const BKMD_USAGE_TABLE& table, const CCardBuffer& map, size_t index,
                          BKMD_CONTAINER_INFO& container)
{
    const BKMD_EXPANDED_RECORD expanded = ExpandRecord(LoadMapRecord(map.GetData(), index));
    container.record = expanded.record;
    container.record.name[kContainerNameUnits - 1] = 0;
    container.valid = expanded.valid;
    container.isDefault = expanded.isDefault;
    container.containerIndex = static_cast<uint8_t>(index);

    if (container.record.signatureKeyBits != 0)
        if (BKMD_RESULT result = ReadCertificateAndKey(table, container, true))
            return result;
    return container.record.exchangeKeyBits != 0 ? ReadCertificateAndKey(table, container, false) : 0;
}

} // namespace

BKMD_RESULT BKMD_CONTAINERS_INFO::Renew(const BKMD_ALLOCATOR_TABLE& allocator, size_t count)
{
    Clear();
    if (count == 0)
        return 0;
    m_records = static_cast<BKMD_CONTAINER_INFO*>(allocator.allocate(count * sizeof *m_records));
    if (m_records == nullptr)
        return SCARD_E_NO_MEMORY;
    std::uninitialized_value_construct_n(m_records, count);
    m_count = count;
    m_release = allocator.release;
    return 0;
}

void BKMD_CONTAINERS_INFO::Clear()
{
    if (m_records != nullptr) {
        std::destroy_n(m_records, m_count);
        m_release(m_records);
    }
    m_records = nullptr;
    m_count = 0;
}

BKMD_USAGE_TABLE BKMD_Usage_MakeTable(BKMD_CARD_DATA& card)
{
    return {&card, card.allocator, ReadCardFile, ReadCardKey};
}

BKMD_RESULT BKMD_Usage_GetContainersInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list)
{
    list.Clear();
    CCardBuffer map;
    if (BKMD_RESULT result = table.readFile(table, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, 0, map))
        return result;
    if (!IsMapLength(map.GetLength()))
        return map.GetLength() % kMapRecordSize != 0 ? BK_MD_RESULT_FAILED : SCARD_E_UNEXPECTED;

    BKMD_RESULT result = list.Renew(table.allocator, map.GetLength() / kMapRecordSize);
    for (size_t i = 0; result == 0 && i < list.GetCount(); ++i)
        result = ReadContainer(table, map, i, list[i]);
    return result;
}

BKMD_RESULT BKMD_Usage_InitContainersInfo(const BKMD_USAGE_TABLE&, BKMD_CONTAINERS_INFO& list)
{
    list.Clear();
    return 0;
}

void BKMD_Usage_FreeContainersInfo(const BKMD_USAGE_TABLE&, BKMD_CONTAINERS_INFO& list) { list.Clear(); }
