#include "base/cardlib/containers/card_cleanup.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/applet/pin_commands.h"
#include "base/cardlib/containers/container_keys.h"
#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/containers/device_certificate.h"
#include "base/cardlib/files/cache_file.h"
#include "base/cardlib/files/file_commands.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsCleanUp = 0x1C;
constexpr uint8_t kEverything = 0xFF;

/// The bit in the access byte of the files that go when a card is emptied.
constexpr uint8_t kAccessRemovable = 0x08;

BKMD_RESULT DeleteIfMarked(BKMD_CARD_DATA& card, const char* directory, const char* file, uint8_t accessMask)
{
    if (BKMD_IsDeviceCertificateFile(card, directory, file))
        return 0;
    BKMD_FILE_INFO info{};
    if (BKMD_RESULT result = BKMD_ReadFileInfo(card, directory, file, info))
        return IgnoreAbsence(result); // a copy goes with its file
    if ((info.access & accessMask) != accessMask)
        return 0;
    const BKMD_RESULT result = BKMD_DeleteFile(card, directory, file);
    return result == SCARD_E_NO_ACCESS ? 0 : result; // the container map of a card with a device certificate stays
}

/// The device container has one key, of either kind.
BKMD_RESULT ReadDeviceKeySize(BKMD_CARD_DATA& card, uint8_t index, container_map_record& record)
{
    BKMD_KEY_INFO key = NameKey(index, BK_MD_KEY_NUMBER_SIGNATURE);
    BKMD_RESULT result = BKMD_ReadKeyInfo(card, key, BK_MD_KEY_PART_PROPERTIES);
    record.signatureKeyBits = static_cast<uint16_t>(key.keyBits);
    if (result == SCARD_E_NO_FILE) {
        key.keyNumber = BK_MD_KEY_NUMBER_EXCHANGE;
        result = BKMD_ReadKeyInfo(card, key, BK_MD_KEY_PART_PROPERTIES);
        record.exchangeKeyBits = static_cast<uint16_t>(key.keyBits);
    }
    return result;
}

/// Free records, and then the one of the device container at its index.
BKMD_RESULT MakeDeviceMap(BKMD_CARD_DATA& card, uint8_t index, CCardBuffer& map)
{
    if (index == BK_MD_INDEX_NONE)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = LoadInfoOnce(card, &BKMD_CARD_INFO::clnValid, BK_MD_INFO_TYPE_CLN))
        return result;
    container_map_record record;
    record.flags = kContainerValid;
    BKMD_BuildDeviceContainerName(card, record);
    if (BKMD_RESULT result = ReadDeviceKeySize(card, index, record))
        return result;
    if (BKMD_RESULT result = map.Resize(card, (index + 1) * kMapRecordSize))
        return result;
    StoreMapRecord(map.GetData(), index, record);
    RememberDeviceContainer(card.info, record);
    return 0;
}

BKMD_RESULT RebuildContainerMap(BKMD_CARD_DATA& card)
{
    CCardBuffer map;
    bool hasDeviceContainer = false;
    if (BKMD_RESULT result = AskForDeviceCertificate(card, hasDeviceContainer))
        return result;
    if (hasDeviceContainer)
        if (BKMD_RESULT result = MakeDeviceMap(card, card.info.deviceCertificateIndex, map))
            return result;
    const BKMD_RESULT result = BKMD_CreateFile(card, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, map.GetData(),
                                               map.GetLength(), BK_MD_ACCESS_PUBLIC);
    if (result != kErrorFileExists)
        return result;
    return BKMD_WriteFile(card, BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP, map.GetData(), map.GetLength());
}

BKMD_RESULT ClearFiles(BKMD_CARD_DATA& card)
{
    for (const char* directory : {BK_MD_DIR_MSCP, BK_MD_DIR_VENDOR})
        if (BKMD_RESULT result = BKMD_DeleteMarkedFiles(card, directory, kAccessRemovable))
            return result;
    return RebuildContainerMap(card);
}

} // namespace

BKMD_RESULT cardlib::RunCleanUp(BKMD_CARD_DATA& card, cleanup_scope scope)
{
    return RunFileCommand(card, {kInsCleanUp, scope, kEverything}, {}, SecuredIf(scope != kCleanUpWithoutLogin));
}

BKMD_RESULT BKMD_DeleteMarkedFiles(BKMD_CARD_DATA& card, const char* directory, uint8_t accessMask)
{
    CCardBuffer list;
    if (BKMD_RESULT result = IgnoreAbsence(BKMD_EnumFiles(card, directory, &list, false)))
        return result;
    for (const char* file : CFileNames(list))
        if (BKMD_RESULT result = DeleteIfMarked(card, directory, file, accessMask))
            return result;
    return 0;
}

BKMD_RESULT BKMD_FreeNonAuthenticated(BKMD_CARD_DATA& card)
{
    if (BKMD_RESULT result = BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_APPLET_FEATURES))
        return result;
    if (!card.info.HasFeature(BK_MD_FEATURE_FREE_NON_AUTHENTICATED))
        return SCARD_E_UNEXPECTED;
    // First, if the card takes it without a login: nobody else would notice what an interruption has left.
    const bool isTold = BKMD_IncrementAllCacheCounters(card) == 0;
    if (BKMD_RESULT result = RunCleanUp(card, kCleanUpWithoutLogin))
        return result;
    // The card now lets anybody change its files, until the roles are reset.
    BKMD_RESULT result = isTold ? 0 : BKMD_IncrementAllCacheCounters(card);
    if (result == 0)
        result = ClearFiles(card);
    (void)BKMD_Deauthenticate(card, BK_MD_ROLE_ALL);
    return result;
}
