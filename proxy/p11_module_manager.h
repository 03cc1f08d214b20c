/// The card modules that the proxy has loaded.
#pragma once

#include "common/list.h"
#include "proxy/p11_module.h"

/// Owns its modules and keeps them in the order in which they came.
class CP11ModuleManager
{
public:
    CP11ModuleManager() = default;
    ~CP11ModuleManager() { RemoveAll(); }

    CP11ModuleManager(const CP11ModuleManager&) = delete;
    CP11ModuleManager& operator=(const CP11ModuleManager&) = delete;

    /// Loads the module, unless one with this path is there already. Null when it can't be loaded.
    CP11Module* AddModule(const char* path);
    /// False when it is there already, or there is no memory; the caller then keeps the module.
    bool AddModule(CP11Module* module);
    CP11Module* FindModule(const char* path) const;

    // The module is the caller's from then on.
    bool RemoveModule(CP11Module* module) { return m_modules.Remove(module); }
    CP11Module* RemoveModule(const char* path);
    void RemoveAll();

    /// For a walk during which the list may grow. The cursor begins with -1; null at the end.
    CP11Module* GetNextModule(int* cursor) const;
    CTList<CP11Module*>::iterator begin() const { return m_modules.begin(); }
    CTList<CP11Module*>::iterator end() const { return m_modules.end(); }

private:
    CTList<CP11Module*> m_modules;
};
