/// The objects that live as long as the proxy is loaded.
#pragma once

#include "proxy/proxy.h"

extern CProxy* g_pProxy;

void InitProxyGlobals(proxy_location location);
void FreeProxyGlobals();

/// Finalises at the program's end. That destroys the modules' static objects before it unloads the proxy; what is
/// registered after those comes before them, so call this whenever modules have been loaded.
void WatchExit();
/// Programs that initialise again and again would gather handlers.
void ForgetExit();
