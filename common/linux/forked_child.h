/// Lets a loaded module notice that it lives on in a child process, where its locks may have owners that exist no more.
#pragma once

#include <atomic>

/// For the load hook.
void WatchForks();

extern std::atomic<bool> g_isForkedChild;
void RenewInChild(void (*renew)());

/// The first call in a child process renews the module's objects, and others wait for it. Leave the old ones alone:
/// they are the parent's.
inline void RenewAfterFork(void (*renew)())
{
    if (g_isForkedChild)
        RenewInChild(renew);
}
