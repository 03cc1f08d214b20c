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

    /// Serialises all calls into the modules.
    CTMutex& GetMutex() { return m_mutex; }
    /// Keeps Initialize and Finalize apart, which let go of the other one at times. Locked before it.
    CTMutex& GetLifeMutex() { return m_lifeMutex; }

    // With both of them held.
    /// Throws the first failure of a module when it has done what it can with the others.
    void Initialize(CK_VOID_PTR pInitArgs);
    void Finalize(CK_VOID_PTR pReserved);

    /// With none of them held.
    CK_SLOT_ID WaitForSlotEvent(CK_FLAGS flags);

    /// False while a thread may still use this object, which then has to stay.
    bool HasEnded() const { return m_monitor == nullptr; }

private:
    void LoadModules();
    void ListSlots(CK_BBOOL tokenPresent, CK_RV* failure);
    CK_SLOT_ID TakeEvents();

    const proxy_location m_location;
    CTMutex m_lifeMutex;
    CTMutex m_mutex;
    CP11ModuleManager m_modules;
    CP11ProxyManager m_manager;
    CSlotEventWaits m_waits;
    std::unique_ptr<CModuleMonitorThread> m_monitor;
};
