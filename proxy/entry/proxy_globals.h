/// The objects that live as long as the proxy is loaded.
#pragma once

#include "proxy/proxy.h"

extern CProxy* g_pProxy;

void InitProxyGlobals(proxy_location location);
void FreeProxyGlobals();
