#include "base/cardlib/spare/keyed_list.h"

#include "base/cardlib/spare/safe_mutex.h"

#include <algorithm>
#include <cstring>

namespace {

/// Holds the mutexes of up to three lists, in the order given, and one that they share only once.
class CListLock
{
public:
    explicit CListLock(const BKMD_LIST* first, const BKMD_LIST* second = nullptr, const BKMD_LIST* third = nullptr)
    {
        for (const BKMD_LIST* list : {first, second, third}) {
            if (list != nullptr && std::count(m_held, m_held + m_count, list->mutex) == 0) {
                SafeMutexLock(list->mutex);
                m_held[m_count++] = list->mutex;
            }
        }
    }
    ~CListLock()
    {
        while (m_count > 0)
            SafeMutexUnlock(m_held[--m_count]);
    }

    CListLock(const CListLock&) = delete;
    CListLock& operator=(const CListLock&) = delete;

private:
    pthread_mutex_t* m_held[3] = {};
    size_t m_count = 0;
};

bool IsReady(const BKMD_LIST* list) { return list != nullptr && list->initialised; }
bool AreTwoLists(const BKMD_LIST* a, const BKMD_LIST* b) { return IsReady(a) && IsReady(b) && a != b; }

/// The pointer to the key's node, or the null pointer at the end of the list.
template <typename List>
auto& FindLink(List& list, uint64_t key)
{
    auto* link = &list.first;
    while (*link != nullptr && (*link)->key != key)
        link = &(*link)->next;
    return *link;
}

void DropData(const BKMD_LIST& list, BKMD_LIST_NODE& node)
{
    if (node.data != nullptr)
        list.allocator.release(node.data);
    node.data = nullptr;
    node.length = 0;
}

void DropNode(const BKMD_LIST& list, BKMD_LIST_NODE*& link)
{
    BKMD_LIST_NODE* node = link;
    link = node->next;
    DropData(list, *node);
    list.allocator.release(node);
}

template <typename Visit>
BKMD_RESULT VisitNodes(const BKMD_LIST& list, const Visit& visit)
{
    for (BKMD_LIST_NODE* node = list.first; node != nullptr; node = node->next)
        if (BKMD_RESULT result = visit(node))
            return result;
    return 0;
}

template <typename Visit>
BKMD_RESULT VisitNodesWithData(const BKMD_LIST& list, const Visit& visit)
{
    return VisitNodes(list, [&](BKMD_LIST_NODE* node) { return node->data != nullptr ? visit(node) : 0; });
}

/// The keys of one list that are to go.
class CRemovals
{
public:
    CRemovals(BKMD_LIST& list, const BKMD_ALLOCATOR_TABLE& allocator) : m_list(list)
    {
        (void)BKMD_List_Init(&m_keys, &allocator, nullptr);
    }

    BKMD_RESULT Add(const BKMD_LIST_NODE& node) { return BKMD_List_Set(&m_keys, node.key, nullptr, 0); }
    BKMD_RESULT Apply()
    {
        return VisitNodes(m_keys, [&](BKMD_LIST_NODE* node) { return BKMD_List_RemoveUnlocked(&m_list, node->key); });
    }

private:
    BKMD_LIST& m_list;
    BKMD_LIST m_keys;
};

} // namespace

BKMD_LIST::~BKMD_LIST() { BKMD_List_Release(this); }

BKMD_RESULT BKMD_AllocatorTable_Init(BKMD_ALLOCATOR_TABLE* table, BKMD_ALLOC allocate, BKMD_REALLOC reallocate,
                                     BKMD_FREE release)
{
    if (table == nullptr)
        return kErrorInvalidParameter;
    *table = cardlib::MakeAllocatorTable(allocate, reallocate, release);
    return 0;
}

BKMD_RESULT BKMD_List_Init(BKMD_LIST* list, const BKMD_ALLOCATOR_TABLE* allocator, pthread_mutex_t* mutex)
{
    if (list == nullptr || allocator == nullptr)
        return kErrorInvalidParameter;
    const BKMD_ALLOCATOR_TABLE table = *allocator; // it may be the list's own
    BKMD_List_Release(list);
    list->allocator = table;
    list->mutex = mutex;
    list->initialised = true;
    return 0;
}

void BKMD_List_Release(BKMD_LIST* list)
{
    if (BKMD_List_Clear(list) != 0)
        return;
    list->allocator = {};
    list->mutex = nullptr;
    list->initialised = false;
}

BKMD_RESULT BKMD_List_Clear(BKMD_LIST* list)
{
    if (!IsReady(list))
        return SCARD_E_INVALID_VALUE;
    const CListLock lock(list);
    while (list->first != nullptr)
        DropNode(*list, list->first);
    return 0;
}

BKMD_RESULT BKMD_List_Set(BKMD_LIST* list, uint64_t key, const void* data, size_t length)
{
    const CListLock lock(list);
    return BKMD_List_SetUnlocked(list, key, data, length);
}

BKMD_RESULT BKMD_List_SetUnlocked(BKMD_LIST* list, uint64_t key, const void* data, size_t length)
{
    if (!IsReady(list) || (data == nullptr && length > 0))
        return SCARD_E_INVALID_VALUE;
    BKMD_LIST_NODE*& node = FindLink(*list, key);
    if (node == nullptr) {
        node = static_cast<BKMD_LIST_NODE*>(list->allocator.allocate(sizeof *node));
        if (node == nullptr)
            return SCARD_E_NO_MEMORY;
        *node = {key, nullptr, 0, nullptr};
    }
    // The new data may be the old.
    void* copy = length > 0 ? list->allocator.allocate(length) : nullptr;
    if (copy != nullptr)
        memcpy(copy, data, length);
    DropData(*list, *node);
    if (copy == nullptr)
        return length > 0 ? SCARD_E_NO_MEMORY : 0;
    node->data = static_cast<uint8_t*>(copy);
    node->length = length;
    return 0;
}

BKMD_RESULT BKMD_List_Find(const BKMD_LIST* list, uint64_t key, BKMD_LIST_NODE** node)
{
    if (!IsReady(list) || node == nullptr)
        return SCARD_E_INVALID_VALUE;
    *node = FindLink(*list, key);
    return *node != nullptr ? 0 : kErrorNotFound;
}

BKMD_RESULT BKMD_List_Get(const BKMD_LIST* list, uint64_t key, const uint8_t** data, size_t* length)
{
    if (data == nullptr || length == nullptr)
        return SCARD_E_INVALID_VALUE;
    BKMD_LIST_NODE* node = nullptr;
    if (BKMD_RESULT result = BKMD_List_Find(list, key, &node))
        return result;
    *data = node->data;
    *length = node->length;
    return 0;
}

BKMD_RESULT BKMD_List_CopyOut(BKMD_LIST* list, uint64_t key, void* buffer, size_t* length)
{
    const CListLock lock(list);
    const size_t room = length != nullptr ? *length : 0;
    const uint8_t* data = nullptr;
    if (BKMD_RESULT result = BKMD_List_Get(list, key, &data, length))
        return result;
    if (room < *length)
        return kErrorInsufficientBuffer;
    if (buffer != nullptr)
        std::copy_n(data, *length, static_cast<uint8_t*>(buffer));
    return 0;
}

BKMD_RESULT BKMD_List_Remove(BKMD_LIST* list, uint64_t key)
{
    const CListLock lock(list);
    return BKMD_List_RemoveUnlocked(list, key);
}

BKMD_RESULT BKMD_List_RemoveUnlocked(BKMD_LIST* list, uint64_t key)
{
    if (!IsReady(list))
        return SCARD_E_INVALID_VALUE;
    BKMD_LIST_NODE*& link = FindLink(*list, key);
    if (link == nullptr)
        return kErrorNotFound;
    DropNode(*list, link);
    return 0;
}

BKMD_RESULT BKMD_List_ForEach(BKMD_LIST* list, BKMD_LIST_VISIT visit, void* argument)
{
    if (!IsReady(list) || visit == nullptr)
        return SCARD_E_INVALID_VALUE;
    const CListLock lock(list);
    return VisitNodes(*list, [&](BKMD_LIST_NODE* node) { return visit(&list->allocator, node, argument); });
}

BKMD_RESULT BKMD_List_Diff(void* context, BKMD_LIST* oldList, BKMD_LIST* newList, BKMD_LIST* out,
                           BKMD_LIST_DIFF compare)
{
    if (!AreTwoLists(oldList, newList) || !IsReady(out) || compare == nullptr)
        return SCARD_E_INVALID_VALUE;
    const CListLock lock(newList, oldList, out);
    if (BKMD_RESULT result = VisitNodesWithData(
            *oldList, [&](BKMD_LIST_NODE* node) { return compare(context, node, FindLink(*newList, node->key), out); }))
        return result;
    return VisitNodesWithData(*newList, [&](BKMD_LIST_NODE* node) { return compare(context, nullptr, node, out); });
}

BKMD_RESULT BKMD_List_RemoveCommon(const BKMD_ALLOCATOR_TABLE* allocator, BKMD_LIST* a, BKMD_LIST* b,
                                   BKMD_LIST_EQUAL compare)
{
    if (allocator == nullptr || !AreTwoLists(a, b) || compare == nullptr)
        return SCARD_E_INVALID_VALUE;
    const CListLock lock(b, a);
    CRemovals ofA(*a, *allocator);
    CRemovals ofB(*b, *allocator);
    const auto notePair = [&](const BKMD_LIST_NODE* nodeA, const BKMD_LIST_NODE* nodeB) {
        bool equal = false;
        BKMD_RESULT result = compare(allocator, nodeA, nodeB, &equal);
        if (result == 0 && equal)
            result = ofA.Add(*nodeA);
        return result == 0 && equal ? ofB.Add(*nodeB) : result;
    };
    BKMD_RESULT result = VisitNodesWithData(*a, [&](BKMD_LIST_NODE* nodeA) {
        return VisitNodesWithData(*b, [&](BKMD_LIST_NODE* nodeB) { return notePair(nodeA, nodeB); });
    });
    if (result == 0)
        result = ofA.Apply();
    return result == 0 ? ofB.Apply() : result;
}

BKMD_RESULT BKMD_List_EqualData(const BKMD_ALLOCATOR_TABLE* allocator, const BKMD_LIST_NODE* a, const BKMD_LIST_NODE* b,
                                bool* equal)
{
    if (allocator == nullptr || a == nullptr || b == nullptr || equal == nullptr)
        return SCARD_E_INVALID_VALUE;
    *equal = std::equal(a->data, a->data + a->length, b->data, b->data + b->length);
    return 0;
}

BKMD_RESULT BKMD_List_EqualNodes(const BKMD_ALLOCATOR_TABLE* allocator, const BKMD_LIST_NODE* a,
                                 const BKMD_LIST_NODE* b, bool* equal)
{
    const BKMD_RESULT result = BKMD_List_EqualData(allocator, a, b, equal);
    if (result == 0 && a->key != b->key)
        *equal = false;
    return result;
}
