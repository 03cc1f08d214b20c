/// The records of containers in the card's container map.
#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/container_map.h"
#include "md/containers/key_slot.h"

namespace {

constexpr unsigned long kCountersOfTheMap =
    BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS | BK_MD_OPERATION_CHANGE_CACHE_FILES;

/// Records that are passed over stay zero, which means free.
void MakeRoomFor(uint8_t index, CBuffer& content)
{
    // The index counts from 0, and the sum is an int, so index 255 gives 256 records and doesn't
    // wrap. For index 3 and a content of two records, two zero records are appended.
    const uint64_t needed = (index + 1) * kMapRecordSize;
    if (content.GetLength() < needed) {
        const std::vector<uint8_t> zeros(needed - content.GetLength());
        require_ias(content.Append(zeros.data(), zeros.size()), kScardNoMemory);
    }
}

/// A map that replaces a lost one needs a record for each container with a key, or that could not be destroyed.
void MakeRoomForExistingKeys(c_ias_card& card, CBuffer& content)
{
    int cursor = -1;
    while (const c_ias_key_info* slot = ProvideKeySlots(card).next(cursor)) {
        uint8_t index = 0;
        uint8_t flags = 0;
        if (card.key_map_item_find(slot, &index, &flags))
            MakeRoomFor(index, content);
    }
}

void ChangeRecord(CBuffer& content, uint8_t index, const container_map_record* source, unsigned long changes)
{
    // The view lives for this one change. Appending in MakeRoomFor may move the contents, and a
    // view kept across it would point to the old place.
    CMapRecordWrapper map;
    require_ias(map.Attach(content.GetData(), content.GetLength()), kScardInvalidParameter);
    const bool changed = map.ModifyByIndex(index, source, changes);
    require_ias(changed, map.GetLastError());
}

void EnterContainer(const MD_CONTAINER_INFO& container, CBuffer& content)
{
    // Without this check MakeRoomFor would fill up a partial record at the end, and the broken
    // piece would then pass for a whole one.
    require_ias(content.GetLength() % kMapRecordSize == 0, kScardInvalidParameter);
    MakeRoomFor(container.containerIndex, content);

    container_map_record source;
    // The name may fill its array without a terminating zero, so the search for the end is
    // bounded.
    const int nameLength = static_cast<int>(strnlen(container.name, sizeof container.name));
    require_ias(Utf8ToWide(0, 0, container.name, nameLength, source.name, kContainerNameUnits) > 0, kScardInvalidValue);
    source.signatureKeyBits = source.exchangeKeyBits = static_cast<uint16_t>(container.keyBits);
    // Both sizes in source are set, and this bit picks the one that is copied. A container that
    // may only sign gets its signature size; one that may do both, or neither, gets its exchange
    // size. The other size stays zero from the clearing below.
    const unsigned long size = container.maySign && !container.mayDecipher ? CMAP_COPY_SIG_SIZE : CMAP_COPY_EXCH_SIZE;
    ChangeRecord(content, container.containerIndex, nullptr, CMAP_CLEAR_RECORD); // it may have been abandoned
    ChangeRecord(content, container.containerIndex, &source, CMAP_SET_VALID | CMAP_COPY_NAME | size);
}

} // namespace

bool CMDWrapper::ReadContainerMap(CBuffer& content)
{
    // A false result has one meaning, that the file isn't there. Other failures throw, so a caller
    // can't take an unreadable map for a missing one and replace it.
    const bool exists = ReadFile(kMscpDirectory, kContainerMapFile, &content);
    require_ias(exists || m_lastError == kScardFileNotFound, *this);
    return exists;
}

void CMDWrapper::WriteContainerMap(const CBuffer& content)
{
    // The counters come first. An interruption then leaves counters that moved without a change of
    // the map, not a changed map behind old counters.
    require_ias(UpdateCacheFile(kCountersOfTheMap), *this);
    require_ias(WriteFile(kMscpDirectory, kContainerMapFile, content.GetData(), content.GetLength()), *this);
}

bool CMDWrapper::CMapCreateContainer(const MD_CONTAINER_INFO* container)
{
    LogEnter("CMDWrapper::CMapCreateContainer(%p)\n", static_cast<const void*>(container));
    const auto checkArguments = [&] { require_ias(container != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        CBuffer content;
        // A map that is listed but can't be found counts as missing too. The content is then
        // empty, and the file is created anew below.
        const bool exists = ExistFile(kMscpDirectory, kContainerMapFile) && ReadContainerMap(content);
        EnterContainer(*container, content);
        if (!exists) {
            // This has to come before CreateFile, so that the new file has its full size from the
            // start. It only appends, and the record entered above stays as it is.
            MakeRoomForExistingKeys(*m_card, content);
            require_ias(UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), *this);
            require_ias(CreateFile(kMscpDirectory, kContainerMapFile, CByteRun{content.GetData(), content.GetLength()},
                                   MD_FILE_EVERYONE_READ_USER_WRITE),
                        *this);
        }
        WriteContainerMap(content);
    });
}

bool CMDWrapper::CMapDestroyContainer(uint8_t index)
{
    LogEnter("CMDWrapper::CMapDestroyContainer(%d)\n", index);
    return Run(__func__, [&] {
        CBuffer content;
        // A map that isn't listed either makes the call fail; one that is listed but gone leaves
        // no record to clear, so only the counters move.
        if (!ReadContainerMap(content)) {
            // A map that is still listed was lost while it grew, and the record with it.
            require_ias(ExistFile(kMscpDirectory, kContainerMapFile), *this);
            require_ias(UpdateCacheFile(kCountersOfTheMap), *this);
            return;
        }
        // The record is zeroed in place and not cut out, because the position of a record is the
        // index of its container. Removing it would give all later containers another index.
        ChangeRecord(content, index, nullptr, CMAP_CLEAR_RECORD);
        WriteContainerMap(content);
    });
}
