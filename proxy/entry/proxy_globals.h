/// The objects that live as long as the proxy is loaded.
#pragma once

#include "proxy/proxy.h"

extern CProxy* g_pProxy;
/// Set while the unload hook runs.
extern int g_bUnloading;

void InitProxyGlobals(proxy_location location);
void FreeProxyGlobals();
