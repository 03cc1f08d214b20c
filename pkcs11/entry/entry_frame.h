/// What every exported function does around its work.
#pragma once

#include "common/log.h"
#include "pkcs11/argument_text.h"
#include "pkcs11/const_tables.h"
#include "pkcs11/entry/module_globals.h"
#include "pkcs11/p11_exception.h"

#include <cxxabi.h>
#include <optional>

enum class EEntryLocks
{
    Module, // the manager locks for itself where it must
    Token,  // slots and tokens stay as they are for the whole call
};

/// The one place that decides the order of the module's locks: the global mutex, then the manager lock.
class CEntryLocks
{
public:
    explicit CEntryLocks(EEntryLocks locks)
    {
        if (g_pP11Mutex != nullptr)
            m_mutex.emplace(*g_pP11Mutex);
        if (locks == EEntryLocks::Token)
            m_manager.emplace(g_pP11Manager);
    }

private:
    std::optional<CTMutexLocker> m_mutex;
    std::optional<CP11ManagerLocker> m_manager;
};

/// Nothing but the cancellation of the caller's thread leaves an exported function.
template <typename Work>
CK_RV GetResult(const Work& work)
{
    try {
        work();
        return CKR_OK;
    } catch (const CP11Exception& e) {
        return e.GetCode();
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        return CKR_GENERAL_ERROR;
    }
}

inline void RequireManager()
{
    if (g_pP11Manager == nullptr)
        throw CP11Exception(CKR_GENERAL_ERROR);
}

/// Logs, locks, and turns exceptions into the function's result.
template <typename Work, typename... Args>
CK_RV RunEntry(const char* name, EEntryLocks locks, const Work& work, Args... args)
{
    BeginAnewAfterFork();
    if (IsLogging())
        LogEnter("%s(%s)\n", name, CArgumentText(args...).Get());
    CEntryLocks held(locks);
    CK_RV rv = GetResult(work);
    if (IsLogging())
        LogLeave("%s( 0x%.8lx ) [ %s ]\n", name, rv, GetCkrName(rv));
    return rv;
}
