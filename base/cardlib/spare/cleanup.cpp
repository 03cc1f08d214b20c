#include "base/cardlib/spare/cleanup.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/containers/card_cleanup.h"
#include "base/cardlib/containers/container_keys.h"
#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/files/file_commands.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsEraseFilesOfOldApplet = 0xAC;

struct container_keys
{
    bool any = false;
    bool unfinished = false; // one of them has no modulus
};

BKMD_RESULT LookAtKeys(BKMD_CARD_DATA& card, uint8_t index, container_keys& keys)
{
    for (uint8_t keyNumber : {BK_MD_KEY_NUMBER_SIGNATURE, BK_MD_KEY_NUMBER_EXCHANGE}) {
        BKMD_KEY_INFO key = NameKey(index, keyNumber);
        BKMD_RESULT result = BKMD_ReadKeyInfo(card, key, BK_MD_KEY_PART_PROPERTIES);
        if (IsKeyAbsent(result))
            continue;
        if (result == 0)
            result = BKMD_ReadKeyInfo(card, key, BK_MD_KEY_PART_MODULUS);
        if (result != 0 && !IsKeyAbsent(result))
            return result;
        keys.any = true;
        keys.unfinished |= key.modulus.IsEmpty();
    }
    return 0;
}

BKMD_RESULT DeleteEachContainer(BKMD_CARD_DATA& card)
{
    if (BKMD_RESULT result = BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_CONTAINERS))
        return result;
    for (uint64_t index = 0; index < card.info.containerCount; ++index) {
        const BKMD_RESULT result = BKMD_DeleteContainer(card, static_cast<uint8_t>(index));
        if (result != 0 && !IsKeyAbsent(result))
            return result;
    }
    return 0;
}

} // namespace

BKMD_RESULT BKMD_EraseFiles(BKMD_CARD_DATA& card)
{
    bool old = false;
    if (BKMD_RESULT result = IsOldApplet(card, old))
        return result;
    if (!old)
        return RunCleanUp(card, kCleanUpFiles);
    if (BKMD_RESULT result = SendHeader(card, {kInsEraseFilesOfOldApplet, 0x00, 0x00}))
        return result;
    return BKMD_CheckFileStatus(card, kAnyLength);
}

BKMD_RESULT BKMD_RemoveContainers(BKMD_CARD_DATA& card)
{
    bool old = false;
    if (BKMD_RESULT result = IsOldApplet(card, old))
        return result;
    return old ? DeleteEachContainer(card) : RunCleanUp(card, kCleanUpContainers);
}

size_t BKMD_CmapFile_RemoveStaleContainers(BKMD_CARD_DATA& card)
{
    const file_path path{BK_MD_DIR_MSCP, BK_MD_FILE_CONTAINER_MAP};
    CCardBuffer map;
    if (BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_CONTAINERS) != 0 || ReadWholeFile(card, path, map) != 0 ||
        !IsMapLength(map.GetLength()))
        return 0;

    // Nothing is changed before every key has been read.
    const size_t count = map.GetLength() / kMapRecordSize;
    container_keys keys[kMostMapRecords];
    for (size_t i = 0; i < count; ++i)
        if (LookAtKeys(card, static_cast<uint8_t>(i), keys[i]) != 0)
            return 0;

    size_t cleared = 0;
    for (size_t i = 0; i < count; ++i) {
        if ((LoadMapRecord(map.GetData(), i).flags & kContainerValid) == 0 || (keys[i].any && !keys[i].unfinished))
            continue;
        if (keys[i].unfinished)
            (void)BKMD_DeleteContainer(card, static_cast<uint8_t>(i));
        StoreMapRecord(map.GetData(), i, {});
        ++cleared;
    }
    return cleared > 0 && WriteWholeFile(card, path, map.GetData(), map.GetLength(), false) == 0 ? cleared : 0;
}
