/// The proxy's own slot ids and session handles, and what stands behind them.
#pragma once

#include "common/list.h"
#include "proxy/proxy_slot.h"

class CP11ModuleManager;

/// Ids and handles count from 1 and are never used again before a Reset. Pointers die with their slot or session.
class CP11ProxyManager
{
public:
    // For the exported functions: they throw the function's result.
    CP11ProxySlot* GetProxySlot(CK_SLOT_ID id) const;
    /// The slot must be active.
    CP11ProxySlot* GetProxySlotWithToken(CK_SLOT_ID id) const;
    /// The session's slot, and the handle that its module knows.
    CP11ProxySlot* GetModuleSession(CK_SESSION_HANDLE handle, CK_SESSION_HANDLE* moduleHandle) const;

    /// Asks the modules, or only one of them, for their slots. Of several slots for one reader those without a token
    /// then rest.
    void RefreshSlots(const CP11ModuleManager& modules, CP11Module* only = nullptr);

    const CTList<CP11ProxySlot>& GetSlots() const { return m_slots; }
    // The first that fits, or null.
    CP11ProxySlot* FindSlotByDescription(const std::string& description) const;
    CP11ProxySlot* FindSlotByDescriptionAndLabel(const std::string& description, const std::string& label) const;
    CP11ProxySlot* FindSlotById(CK_SLOT_ID id) const;
    CP11ProxySlot* FindSlot(const CP11Module* module, CK_SLOT_ID moduleSlotId) const;
    CP11ProxySlot* AddSlot(CP11Module* module, CK_SLOT_ID moduleSlotId, const std::string& description,
                           const std::string& label = {});
    void RemoveSlots(const CP11Module* module);

    CP11ProxySession* FindSession(CK_SESSION_HANDLE handle) const;
    CP11ProxySession* FindSession(const CP11Module* module, CK_SESSION_HANDLE moduleHandle) const;
    /// A module that gives out a handle again has closed the session that had it. Null when there is no memory.
    CP11ProxySession* AddSession(CP11Module* module, CK_SLOT_ID moduleSlotId, CK_SESSION_HANDLE moduleHandle);
    void RemoveSession(CK_SESSION_HANDLE handle);
    void RemoveSession(const CP11Module* module, CK_SESSION_HANDLE moduleHandle);
    void RemoveSessions(const CP11Module* module);
    void RemoveSessions(const CP11Module* module, CK_SLOT_ID moduleSlotId);

    void Reset();

private:
    void HideDuplicates();

    CK_SLOT_ID m_nextSlotId = 1;
    CK_SESSION_HANDLE m_nextHandle = 1;
    CTList<CP11ProxySlot> m_slots;
    CTList<CP11ProxySession> m_sessions;
};
