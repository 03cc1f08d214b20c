/// Tells what has changed between two images of the container map.
#pragma once

#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/spare/keyed_list.h"

struct BKMD_LISTED_RECORD
{
    BKMD_EXPANDED_RECORD expanded;
    uint16_t processed = 0; // the comparison has dealt with it
};
static_assert(sizeof(BKMD_LISTED_RECORD) == 132);

/// A record that one image does not have is all zeros.
struct BKMD_RECORD_CHANGE
{
    BKMD_EXPANDED_RECORD before;
    BKMD_EXPANDED_RECORD after;
    uint32_t reserved = 0;
    uint64_t changes = 0; // BK_MD_CMAP_ bits
};
static_assert(sizeof(BKMD_RECORD_CHANGE) == 272);

/// Stores a BKMD_LISTED_RECORD under each index. A name too long to convert stays empty, and makes the result
/// SCARD_E_INVALID_VALUE at the end.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_ToList(const uint8_t* image, size_t length, BKMD_LIST* list);

/// The callback for BKMD_List_Diff over two such lists: stores a BKMD_RECORD_CHANGE under the index of each container
/// that has changed. It does not lock the list that it stores to.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_CompareRecords(void* context, BKMD_LIST_NODE* oldNode, BKMD_LIST_NODE* newNode,
                                                       BKMD_LIST* out);
