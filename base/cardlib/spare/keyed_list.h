/// A list of byte strings by number, in the order in which they came, and the comparison of two such lists.
#pragma once

#include "base/cardlib/transport/card_context.h"

#include <pthread.h>

struct BKMD_LIST_NODE
{
    uint64_t key;
    uint8_t* data; // null for a node without data
    size_t length;
    BKMD_LIST_NODE* next;
};

/// Owns its nodes from BKMD_List_Init to BKMD_List_Release, or to its own end.
struct BKMD_LIST
{
    BKMD_LIST() = default;
    ~BKMD_LIST();

    BKMD_LIST(const BKMD_LIST&) = delete;
    BKMD_LIST& operator=(const BKMD_LIST&) = delete;

    BKMD_LIST_NODE* first = nullptr;
    BKMD_ALLOCATOR_TABLE allocator{};
    pthread_mutex_t* mutex = nullptr; // borrowed; lists may share one
    bool initialised = false;
};

// These two answer a null table or list with kErrorInvalidParameter.

/// Null callbacks stand for malloc, realloc and free.
[[nodiscard]] BKMD_RESULT BKMD_AllocatorTable_Init(BKMD_ALLOCATOR_TABLE* table, BKMD_ALLOC allocate,
                                                   BKMD_REALLOC reallocate, BKMD_FREE release);
[[nodiscard]] BKMD_RESULT BKMD_List_Init(BKMD_LIST* list, const BKMD_ALLOCATOR_TABLE* allocator,
                                         pthread_mutex_t* mutex);

void BKMD_List_Release(BKMD_LIST* list);

// From here on a list that is not initialised, and a missing argument, are SCARD_E_INVALID_VALUE. A key that the list
// does not have is kErrorNotFound.

// These take the list's mutex.

BKMD_RESULT BKMD_List_Clear(BKMD_LIST* list);
/// Stores a copy. Without memory for it the key's node has no data.
[[nodiscard]] BKMD_RESULT BKMD_List_Set(BKMD_LIST* list, uint64_t key, const void* data, size_t length);
/// The length is the room on entry and that of the data afterwards; kErrorInsufficientBuffer when it is too small.
[[nodiscard]] BKMD_RESULT BKMD_List_CopyOut(BKMD_LIST* list, uint64_t key, void* buffer, size_t* length);
[[nodiscard]] BKMD_RESULT BKMD_List_Remove(BKMD_LIST* list, uint64_t key);

using BKMD_LIST_VISIT = BKMD_RESULT (*)(const BKMD_ALLOCATOR_TABLE* allocator, BKMD_LIST_NODE* node, void* argument);
/// Until a call fails.
[[nodiscard]] BKMD_RESULT BKMD_List_ForEach(BKMD_LIST* list, BKMD_LIST_VISIT visit, void* argument);

// These don't: they are for callbacks, and for whoever holds the mutex.

[[nodiscard]] BKMD_RESULT BKMD_List_SetUnlocked(BKMD_LIST* list, uint64_t key, const void* data, size_t length);
[[nodiscard]] BKMD_RESULT BKMD_List_RemoveUnlocked(BKMD_LIST* list, uint64_t key);
[[nodiscard]] BKMD_RESULT BKMD_List_Find(const BKMD_LIST* list, uint64_t key, BKMD_LIST_NODE** node);
/// The node's own bytes.
[[nodiscard]] BKMD_RESULT BKMD_List_Get(const BKMD_LIST* list, uint64_t key, const uint8_t** data, size_t* length);

// The comparisons take two different lists, hold the mutexes of all their lists, pass over nodes without data, and end
// at the first failure.

using BKMD_LIST_DIFF = BKMD_RESULT (*)(void* context, BKMD_LIST_NODE* oldNode, BKMD_LIST_NODE* newNode, BKMD_LIST* out);
/// Calls back for each old node with the new node of its key, or null; then for each new node, with null as the old.
[[nodiscard]] BKMD_RESULT BKMD_List_Diff(void* context, BKMD_LIST* oldList, BKMD_LIST* newList, BKMD_LIST* out,
                                         BKMD_LIST_DIFF compare);

using BKMD_LIST_EQUAL = BKMD_RESULT (*)(const BKMD_ALLOCATOR_TABLE* allocator, const BKMD_LIST_NODE* a,
                                        const BKMD_LIST_NODE* b, bool* equal);
/// Removes from both lists the nodes that have an equal one in the other.
[[nodiscard]] BKMD_RESULT BKMD_List_RemoveCommon(const BKMD_ALLOCATOR_TABLE* allocator, BKMD_LIST* a, BKMD_LIST* b,
                                                 BKMD_LIST_EQUAL compare);

[[nodiscard]] BKMD_RESULT BKMD_List_EqualData(const BKMD_ALLOCATOR_TABLE* allocator, const BKMD_LIST_NODE* a,
                                              const BKMD_LIST_NODE* b, bool* equal);
/// Their keys too.
[[nodiscard]] BKMD_RESULT BKMD_List_EqualNodes(const BKMD_ALLOCATOR_TABLE* allocator, const BKMD_LIST_NODE* a,
                                               const BKMD_LIST_NODE* b, bool* equal);
