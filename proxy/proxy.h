/// Several card modules as one: what there is between the proxy's loading and its unloading.
#pragma once

#include "proxy/p11_module_manager.h"
#include "proxy/proxy_config.h"
#include "proxy/proxy_manager.h"
#include "proxy/slot_monitor.h"

#include <memory>

class CProxy
{
public:
    explicit CProxy(proxy_location location) : m_location(std::move(location)) {}

    const proxy_location& GetLocation() const { return m_location; }
    const CP11ModuleManager& GetModules() const { return m_modules; }
    CP11ProxyManager& GetManager() { return m_manager; }

    /// Serialises all calls into the modules. Everything here but WaitForSlotEvent wants it held.
    CTMutex& GetMutex() { return m_mutex; }

    /// Returns the first failure of a module when it has done what it can with the others.
    CK_RV Initialize(CK_VOID_PTR pInitArgs);
    void Finalize(CK_VOID_PTR pReserved);

    CK_SLOT_ID WaitForSlotEvent(CK_FLAGS flags);

private:
    void StopMonitor();
    void LoadModules();
    void InitializeModules(CK_VOID_PTR pInitArgs);
    void ListSlots(CK_BBOOL tokenPresent, CK_RV* failure);
    CK_SLOT_ID TakeEvents();

    const proxy_location m_location;
    CTMutex m_mutex;
    CP11ModuleManager m_modules;
    CP11ProxyManager m_manager;
    CSlotEventWaits m_waits;
    std::unique_ptr<CModuleMonitorThread> m_monitor;
    bool m_inUse = false; // A thread that could not be ended still uses the proxy.
};
