/// What another program does in the moment after a connection has been made. One source file of a test program includes
/// it.
#pragma once

#include <dlfcn.h>
#include <functional>
#include <utility>
#include <winscard.h>

/// Runs once.
inline std::function<void()> g_afterNextConnect;

/// Stands before the function of the PC/SC library, also for the modules that the test program loads.
__attribute__((visibility("default"))) LONG SCardConnect(SCARDCONTEXT context, LPCSTR reader, DWORD share,
                                                         DWORD protocols, LPSCARDHANDLE card, LPDWORD protocol)
{
    static const auto connect = reinterpret_cast<decltype(&SCardConnect)>(dlsym(RTLD_NEXT, "SCardConnect"));
    const LONG result = connect(context, reader, share, protocols, card, protocol);
    if (const auto after = std::exchange(g_afterNextConnect, nullptr))
        after();
    return result;
}
