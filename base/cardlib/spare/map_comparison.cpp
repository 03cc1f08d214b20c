#include "base/cardlib/spare/map_comparison.h"

#include "base/cardlib/spare/map_search.h"

#include <cstring>

using namespace cardlib;

namespace {

/// `whenSet` for a value that has changed to one other than 0, `whenCleared` for one that has become 0.
uint64_t Compare(uint16_t before, uint16_t after, uint64_t whenSet, uint64_t whenCleared)
{
    if (before == after)
        return 0;
    return after != 0 ? whenSet : whenCleared;
}

uint64_t GetChanges(const BKMD_EXPANDED_RECORD& before, const BKMD_EXPANDED_RECORD& after)
{
    return Compare(before.valid, after.valid, BK_MD_CMAP_SET_VALID, BK_MD_CMAP_DELETE) |
           Compare(before.isDefault, after.isDefault, BK_MD_CMAP_SET_DEFAULT, BK_MD_CMAP_CLEAR_DEFAULT) |
           (strncmp(before.name, after.name, kConvertedNameSize) != 0 ? BK_MD_CMAP_SET_NAME : 0) |
           Compare(before.record.exchangeKeyBits, after.record.exchangeKeyBits, BK_MD_CMAP_SET_EXCHANGE_SIZE,
                   BK_MD_CMAP_CLEAR_EXCHANGE_SIZE) |
           Compare(before.record.signatureKeyBits, after.record.signatureKeyBits, BK_MD_CMAP_SET_SIGNATURE_SIZE,
                   BK_MD_CMAP_CLEAR_SIGNATURE_SIZE);
}

bool HoldsRecordOrIsNull(const BKMD_LIST_NODE* node)
{
    return node == nullptr || node->length == sizeof(BKMD_LISTED_RECORD);
}

/// Copies the node's record, when there is a node, and marks it as processed. False when it was so before.
bool Take(BKMD_LIST_NODE* node, BKMD_EXPANDED_RECORD& expanded)
{
    if (node == nullptr)
        return true;
    BKMD_LISTED_RECORD& listed = *reinterpret_cast<BKMD_LISTED_RECORD*>(node->data);
    expanded = listed.expanded;
    const bool fresh = listed.processed == 0;
    listed.processed = 1;
    return fresh;
}

} // namespace

BKMD_RESULT BKMD_CmapFile_ToList(const uint8_t* image, size_t length, BKMD_LIST* list)
{
    if (list == nullptr || !list->initialised)
        return SCARD_E_INVALID_VALUE;
    if (image == nullptr)
        return 0;
    if (!IsMapLength(length))
        return SCARD_E_UNEXPECTED;
    BKMD_RESULT ofNames = 0;
    for (size_t i = 0; i < length / kMapRecordSize; ++i) {
        BKMD_LISTED_RECORD listed;
        if (!LoadNamedRecord(image, i, listed.expanded))
            ofNames = SCARD_E_INVALID_VALUE;
        if (BKMD_RESULT result = BKMD_List_Set(list, i, &listed, sizeof listed))
            return result;
    }
    return ofNames;
}

BKMD_RESULT BKMD_CmapFile_CompareRecords(void*, BKMD_LIST_NODE* oldNode, BKMD_LIST_NODE* newNode, BKMD_LIST* out)
{
    if ((oldNode == nullptr && newNode == nullptr) || !HoldsRecordOrIsNull(oldNode) || !HoldsRecordOrIsNull(newNode))
        return SCARD_E_INVALID_VALUE;
    BKMD_RECORD_CHANGE change;
    if (!Take(oldNode, change.before) || !Take(newNode, change.after) ||
        (!change.before.valid && !change.after.valid) ||
        memcmp(&change.before, &change.after, sizeof change.before) == 0)
        return 0;

    if (newNode == nullptr)
        change.changes = BK_MD_CMAP_DELETE;
    else if (oldNode == nullptr)
        change.changes = BK_MD_CMAP_SET_VALID | (change.after.isDefault ? BK_MD_CMAP_SET_DEFAULT : 0);
    else
        change.changes = GetChanges(change.before, change.after);
    return BKMD_List_SetUnlocked(out, (oldNode != nullptr ? oldNode : newNode)->key, &change, sizeof change);
}
