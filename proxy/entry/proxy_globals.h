/// The objects that live as long as the proxy is loaded.
#pragma once

#include "proxy/proxy.h"

/// Null before the load hook and after the unload hook; some hosts still call then.
extern CProxy* g_pProxy;
/// Set while the unload hook runs.
extern int g_bUnloading;

void InitProxyGlobals(proxy_location location);
void FreeProxyGlobals();

/// A child process inherits locks whose owners exist no more, and modules that are its parent's. There the proxy begins
/// anew, as if it had never been initialised. Every exported function asks first.
void BeginAnewAfterFork();
