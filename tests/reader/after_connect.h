/// What another program does in the moment after a connection has been made. One source file of a test program includes
/// it.
#pragma once

#include <dlfcn.h>
#include <functional>
#include <mutex>
#include <utility>
#include <winscard.h>

/// Runs once, on the thread that connects. Whoever sets the next one sees what the last one did.
class CAfterNextConnect
{
public:
    void operator=(std::function<void()> action)
    {
        std::lock_guard<std::recursive_mutex> lock(m_lock);
        m_action = std::move(action);
    }
    void Run()
    {
        std::lock_guard<std::recursive_mutex> lock(m_lock);
        if (const auto action = std::exchange(m_action, nullptr))
            action(); // and may connect itself
    }

private:
    std::recursive_mutex m_lock;
    std::function<void()> m_action;
};
inline CAfterNextConnect g_afterNextConnect;

/// Stands before the function of the PC/SC library, also for the modules that the test program loads.
__attribute__((visibility("default"))) LONG SCardConnect(SCARDCONTEXT context, LPCSTR reader, DWORD share,
                                                         DWORD protocols, LPSCARDHANDLE card, LPDWORD protocol)
{
    static const auto connect = reinterpret_cast<decltype(&SCardConnect)>(dlsym(RTLD_NEXT, "SCardConnect"));
    const LONG result = connect(context, reader, share, protocols, card, protocol);
    g_afterNextConnect.Run();
    return result;
}
