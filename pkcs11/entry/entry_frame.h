/// The locks that a card module's functions hold.
#pragma once

#include "pkcs11/api/exported_call.h"
#include "pkcs11/entry/module_globals.h"

#include <optional>

enum class EEntryLocks
{
    Module, // the manager locks for itself where it must
    Token,  // slots and tokens stay as they are for the whole call
};

class CGlobalLock
{
public:
    CGlobalLock()
    {
        if (g_pP11Mutex != nullptr)
            m_mutex.emplace(*g_pP11Mutex);
    }

private:
    std::optional<CTMutexLocker> m_mutex;
};

inline void RequireManager()
{
    if (g_pP11Manager == nullptr)
        throw CP11Exception(CKR_GENERAL_ERROR);
}

/// The one place that decides the order of the module's locks: the global mutex, then the manager lock.
template <typename Work, typename... Args>
CK_RV RunEntry(const char* name, EEntryLocks locks, const Work& work, Args... args)
{
    const auto lockedWork = [&] {
        std::optional<CP11ManagerLocker> managerLock;
        if (locks == EEntryLocks::Token)
            managerLock.emplace(g_pP11Manager);
        return work();
    };
    return RunExported(
        name, [] { return CGlobalLock(); }, lockedWork, args...);
}
