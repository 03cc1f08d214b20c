/// The choice of a key slot and of a container index for a new key. They are chosen apart, and joined only when the key
/// is in its slot.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/container_map.h"
#include "md/containers/key_slot.h"
#include "md/variant/key_slots.h"

namespace {

uint8_t GetRequestedUsage(const MD_CONTAINER_INFO& request)
{
    return (request.maySign ? kKeyMaySign : 0) | (request.mayDecipher ? kKeyMayDecipher : 0) |
           (request.mayGenerate ? kKeyMayBeGenerated : 0) | (request.mayImport ? kKeyMayBeImported : 0);
}

bool IsInUse(c_ias_card& card, const md_key_slot& slot)
{
    uint8_t index = 0;
    uint8_t flags = 0;
    return card.key_map_item_find(&slot.info, &index, &flags);
}

std::optional<md_key_slot> FindFreeSlot(c_ias_card& card, const MD_CONTAINER_INFO& request, uint8_t algorithm,
                                        bool amongLargest)
{
    const uint8_t usage = GetWantedUsage(GetRequestedUsage(request), amongLargest);
    int cursor = -1;
    while (const c_ias_key_info* record =
               card.get_key_info_list()->find_by_algorithm_and_usage(cursor, algorithm, usage)) {
        const md_key_slot slot(*record);
        // A key that has been outside the card is not fit for non-repudiation.
        if (!IsInUse(card, slot) && !(request.mayImport && slot.Allows(kKeyNonRepudiation)))
            return slot;
    }
    return std::nullopt;
}

void ChooseSlot(c_ias_card& card, MD_CONTAINER_INFO& request)
{
    const s_ias_key_kind kind = key_kind_by_bits(request.keyType, request.keyBits);
    require_ias(kind.algorithm != 0, kScardNoKeyContainer);
    bool isRemapped = false;
    std::optional<md_key_slot> slot = FindFreeSlot(card, request, kind.algorithm, false);
    if (!slot) {
        slot = FindFreeSlot(card, request, largest_key_kind(kind.get_family()).algorithm, true);
        require_ias(slot.has_value(), kScardNoKeyContainer);
        isRemapped = slot->algorithm != kind.algorithm || (!request.mayGenerate && !request.mayImport);
    }
    slot->Describe(request);
    request.isRemapped = isRemapped;
}

} // namespace

/// The key map is asked too. The container map can lose its records when the card is pulled while the file grows, and a
/// key would be lost with the next use of its index. A record of a key that isn't there was left by an interruption: a
/// container is reserved and filled in one transaction.
uint8_t CMDWrapper::FindFreeContainerIndex()
{
    CBuffer content;
    ReadContainerMap(content);
    CMapRecordWrapper map(content.GetData(), content.GetLength());
    const uint32_t count = std::min<uint32_t>(m_card->get_key_info_list()->get_count(), kNoContainerIndex);
    std::optional<uint8_t> abandoned;
    for (uint8_t index = 0; index < count; ++index) {
        uint8_t flags = 0;
        require_ias(m_card->key_map_item_find(index, nullptr, &flags, false), *m_card);
        if (flags & kKeyMapValid)
            continue;
        MD_CMAP_RECORD_INFO info;
        if (!map.GetByIndex(index, &info) || !info.isValid)
            return index;
        if (!abandoned && (info.record.signatureKeyBits != 0 || info.record.exchangeKeyBits != 0))
            abandoned = index;
    }
    require_ias(abandoned.has_value(), kScardNoKeyContainer);
    LogPrint(LOG_WARNING, "Container %d has a record, but no key.\n", *abandoned);
    return *abandoned;
}

bool CMDWrapper::GetFreeContainer(MD_CONTAINER_INFO* request)
{
    LogEnter("CMDWrapper::GetFreeContainer(%p)\n", static_cast<void*>(request));
    const auto checkArguments = [&] { require_ias(request != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        require_ias(m_card->key_map_items_read(), *m_card);
        ChooseSlot(*m_card, *request);
        request->containerIndex = FindFreeContainerIndex();
    });
}
