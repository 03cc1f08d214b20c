#include "proxy/entry/proxy_globals.h"

#include "common/linux/forked_child.h"
#include "pkcs11/entry/module_call.h"

CProxy* g_pProxy = nullptr;

void InitProxyGlobals(proxy_location location)
{
    g_pProxy = new CProxy(std::move(location));
    WatchForks();
}

void FreeProxyGlobals()
{
    delete g_pProxy;
    g_pProxy = nullptr;
}

void RenewModuleGlobals() { g_pProxy = new CProxy(g_pProxy->GetLocation()); }
