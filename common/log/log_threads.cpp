/*
 * Keeps a linked list of records, one per thread, that only grows until the destructor runs. That
 * is why it can be walked without a lock while others add to its front.
 */
#include "common/log/log_threads.h"

#include "common/linux/process_info.h"

#include <new>

CLogThreads::~CLogThreads()
{
    for (Record* record = m_first; record != nullptr;) {
        Record* next = record->next;
        delete record;
        record = next;
    }
}

CLogThreads::Record* CLogThreads::Find(uint64_t thread) const
{
    Record* record = m_first;
    while (record != nullptr && record->thread != thread)
        record = record->next;
    return record;
}

int* CLogThreads::GetDepth()
{
    const uint64_t thread = GetThreadId();
    if (Record* own = Find(thread))
        return &own->depth;

    for (Record* free = m_first; free != nullptr; free = free->next) {
        uint64_t nobody = 0;
        // Of several threads that want the same free record one wins; the others go on to the
        // next.
        if (free->thread.compare_exchange_strong(nobody, thread)) {
            // The former owner's depth is still there.
            free->depth = 0;
            return &free->depth;
        }
    }
    auto* added = new (std::nothrow) Record{{thread}, 0, m_first};
    if (added == nullptr)
        return nullptr;
    // A failed exchange stores the current head in added->next, so the retry links to the right
    // record.
    while (!m_first.compare_exchange_weak(added->next, added))
        ;
    return &added->depth;
}

bool CLogThreads::Remove()
{
    Record* own = Find(GetThreadId());
    if (own == nullptr)
        return false;
    own->thread = 0;
    return true;
}
