#include "base/token_eid/containers/card_map.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/containers/container_name.h"
#include "base/token_eid/containers/stored_files.h"
#include "token/require.h"

#include <algorithm>

namespace eid {
namespace {

/// 0 bits for a key that is not there, or still waits for its import.
BKMD_RESULT ReadKeyBits(BKMD_CARD_DATA& card, uint8_t index, uint8_t keyNumber, uint16_t& bits)
{
    BKMD_KEY_INFO key = cardlib::NameKey(index, keyNumber);
    const BKMD_RESULT result = BKMD_ReadKeyInfo(card, key, BK_MD_KEY_PART_MODULUS);
    bits = static_cast<uint16_t>(8 * key.modulus.GetLength());
    return cardlib::IsKeyAbsent(result) ? 0 : result;
}

/// The name depends on the index alone, so that it is the same each time, and no other container's.
void NameRebuiltRecord(const BKMD_CARD_DATA& card, uint8_t index, container_map_record& record)
{
    if (index != card.info.deviceCertificateIndex)
        (void)SetRecordName(record, generateContainerName(nullptr, index));
    else if (card.info.deviceContainerLoaded)
        std::copy_n(card.info.deviceContainerName, kContainerNameUnits, record.name);
    else
        BKMD_BuildDeviceContainerName(card, record);
}

BKMD_RESULT RebuildMap(BKMD_CARD_DATA& card, CCardBuffer& image)
{
    LogPrint(LOG_ERROR, "File (%s/%s) is damaged and is made from the keys.\n", BK_MD_DIR_MSCP,
             BK_MD_FILE_CONTAINER_MAP);
    if (BKMD_RESULT result = cardlib::LoadInfoOnce(card, &BKMD_CARD_INFO::containersValid, BK_MD_INFO_TYPE_CONTAINERS))
        return result;
    for (uint8_t index = 0; index < std::min<uint64_t>(card.info.containerCount, BK_MD_INDEX_NONE); ++index) {
        container_map_record record;
        if (BKMD_RESULT result = ReadKeyBits(card, index, BK_MD_KEY_NUMBER_SIGNATURE, record.signatureKeyBits))
            return result;
        if (BKMD_RESULT result = ReadKeyBits(card, index, BK_MD_KEY_NUMBER_EXCHANGE, record.exchangeKeyBits))
            return result;
        if (record.signatureKeyBits == 0 && record.exchangeKeyBits == 0)
            continue;
        record.flags = kContainerValid;
        NameRebuiltRecord(card, index, record);
        if (BKMD_RESULT result = image.Resize(card, (index + 1) * kMapRecordSize))
            return result;
        StoreMapRecord(image.GetData(), index, record);
    }
    return 0;
}

/// The library shows the device certificate, and lets the map be written, only once it knows that container's record.
/// It can't learn it by itself from a card with a damaged file.
void TellOfDeviceContainer(BKMD_CARD_INFO& info, const CCardBuffer& image)
{
    const uint8_t index = info.deviceCertificateIndex;
    if (!info.deviceContainerLoaded && index != BK_MD_INDEX_NONE && index < image.GetLength() / kMapRecordSize)
        cardlib::RememberDeviceContainer(info, LoadMapRecord(image.GetData(), index));
}

} // namespace

BKMD_RESULT ReadContainerMap(CCardAccess& card, CCardBuffer& image)
{
    BKMD_RESULT result = BKMD_ReadFile(card.GetContext(), BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, &image);
    if (card.IsFileDamaged(result))
        result = RebuildMap(card.GetContext(), image);
    if (result == 0)
        TellOfDeviceContainer(card.GetContext().info, image);
    return result;
}

std::optional<std::vector<uint8_t>> ReadModulus(CCardAccess& card, uint8_t index, uint8_t keyNumber)
{
    BKMD_KEY_INFO key = cardlib::NameKey(index, keyNumber);
    const BKMD_RESULT result = BKMD_ReadKeyInfo(card.GetContext(), key, BK_MD_KEY_PART_MODULUS);
    if (cardlib::IsKeyAbsent(result))
        return std::nullopt;
    RequireSuccess(result, "BKMD_ReadKeyInfo");
    return std::vector<uint8_t>(key.modulus.begin(), key.modulus.end());
}

CMapChange::CMapChange(CCardAccess& card) : m_card(card)
{
    RequireSuccess(ReadContainerMap(card, m_previous), "BKMD_ReadFile");
    Require(m_image.Append(card.GetContext(), m_previous.GetData(), m_previous.GetLength()) == 0, CKR_HOST_MEMORY);
}

void CMapChange::GrowTo(uint8_t index)
{
    if (!HasRecord(index))
        Require(m_image.Resize(m_card.GetContext(), (index + 1) * kMapRecordSize) == 0, CKR_HOST_MEMORY);
}

BKMD_RESULT CMapChange::Apply(uint8_t index, const container_map_record* source, unsigned long changes)
{
    return BKMD_CmapFile_ChangeContainerDataByIndex(m_image.GetData(), m_image.GetLength(), index, source, changes);
}

BKMD_RESULT CMapChange::Write()
{
    return RewriteCardFile(m_card, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, ToRun(m_image), m_previous);
}

BKMD_RESULT CMapChange::Undo()
{
    return RewriteCardFile(m_card, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, ToRun(m_previous), m_image);
}

CContainerRecords::CContainerRecords(CCardAccess& access)
    : BKMD_USAGE_TABLE(BKMD_Usage_MakeTable(access.GetContext())), m_access(access)
{
    readFile = ReadFile;
    RequireSuccess(BKMD_Usage_GetContainersInfo(*this, m_records), "BKMD_Usage_GetContainersInfo");
}

BKMD_RESULT CContainerRecords::ReadFile(const BKMD_USAGE_TABLE& table, const char* directory, const char* file,
                                        uint32_t, CCardBuffer& data)
{
    const auto& self = static_cast<const CContainerRecords&>(table);
    if (cardlib::file_path{directory, file}.IsContainerMap())
        return ReadContainerMap(self.m_access, data);
    const BKMD_RESULT result = BKMD_ReadFile(*self.card, directory, file, &data);
    if (!self.m_access.IsFileDamaged(result))
        return result;
    LogPrint(LOG_ERROR, "File (%s/%s) is damaged and is left out.\n", directory, file);
    return 0;
}

} // namespace eid
