/// What the proxy's exported functions share.
#pragma once

#include "pkcs11/api/exported_call.h"
#include "proxy/entry/proxy_globals.h"

#include <new>
#include <optional>

enum class EEntryLocks
{
    None,
    Calls, // one at a time, into all modules
};

class CEntryLocks
{
public:
    explicit CEntryLocks(EEntryLocks locks)
    {
        if (locks == EEntryLocks::Calls)
            m_calls.emplace(g_pProxy->GetMutex());
    }

private:
    std::optional<CTMutexLocker> m_calls;
};

/// The result of the work, which may throw it too.
template <typename Work>
CK_RV GetProxyResult(const Work& work)
{
    return GetResult([&]() -> CK_RV {
        try {
            return work();
        } catch (const std::bad_alloc&) {
            return CKR_HOST_MEMORY;
        }
    });
}

template <typename Work, typename... Args>
CK_RV RunEntry(const char* name, EEntryLocks locks, const Work& work, Args... args)
{
    return RunExported(
        name, [&] { return CEntryLocks(locks); }, [&] { return GetProxyResult(work); }, args...);
}
