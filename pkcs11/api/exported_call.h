/// What every exported function of a module does around its work.
#pragma once

#include "common/log/log.h"
#include "pkcs11/api/argument_text.h"
#include "pkcs11/api/const_tables.h"
#include "pkcs11/api/module_call.h"
#include "pkcs11/api/p11_exception.h"

#include <cxxabi.h>
#include <type_traits>

/// Nothing but the cancellation of the caller's thread leaves an exported function. The work returns its result, or
/// nothing for CKR_OK.
template <typename Work>
CK_RV GetResult(const Work& work)
{
    try {
        if constexpr (std::is_void_v<decltype(work())>)
            work();
        else
            return work();
        return CKR_OK;
    } catch (const CP11Exception& e) {
        return e.GetCode();
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        return CKR_GENERAL_ERROR;
    }
}

/// Logs, locks, and turns exceptions into the function's result. `lock` takes the module's own locks, and what it
/// returns holds them to the end.
template <typename Lock, typename Work, typename... Args>
CK_RV RunExported(const char* name, const Lock& lock, const Work& work, Args... args)
{
    const CModuleCall call;
    if (!call.IsAdmitted())
        return CKR_GENERAL_ERROR;
    if (IsLogging())
        LogEnter("%s(%s)\n", name, CArgumentText(args...).Get());
    const auto held = lock();
    CK_RV rv = GetResult(work);
    if (IsLogging())
        LogLeave(kLogStyle.exportedResult, name, rv, GetCkrName(rv));
    return rv;
}
