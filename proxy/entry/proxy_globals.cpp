#include "proxy/entry/proxy_globals.h"

#include "common/linux/forked_child.h"
#include "pkcs11/api/module_call.h"

#include <atomic>
#include <cxxabi.h>

namespace {

std::atomic<bool> g_isExitWatched{false};

} // namespace

CProxy* g_pProxy = nullptr;

void InitProxyGlobals(proxy_location location)
{
    g_pProxy = new CProxy(std::move(location));
    WatchForks();
}

void FreeProxyGlobals()
{
    ForgetExit(); // The exit handler would call code that is unloaded.
    delete g_pProxy;
    g_pProxy = nullptr;
}

void RenewModuleGlobals() { g_pProxy = new CProxy(g_pProxy->GetLocation()); }

void WatchExit()
{
    ForgetExit();
    g_isExitWatched = true;
    auto finalize = [](void*) {
        if (g_isExitWatched)
            C_Finalize(nullptr);
    };
    abi::__cxa_atexit(finalize, nullptr, &g_isExitWatched);
}

void ForgetExit()
{
    g_isExitWatched = false; // taking a handler back runs it
    abi::__cxa_finalize(&g_isExitWatched);
}
