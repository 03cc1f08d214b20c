/// A card module's slot and session, as the proxy's callers know them.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <string>

class CP11Module;

class CP11ProxySlot
{
public:
    /// An empty label stands for no token.
    CP11ProxySlot(CP11Module* module, CK_SLOT_ID id, CK_SLOT_ID moduleSlotId, std::string description,
                  std::string label = {})
        : m_module(module), m_id(id), m_moduleSlotId(moduleSlotId), m_description(std::move(description)),
          m_label(std::move(label))
    {}

    CP11Module* GetModule() const { return m_module; }
    CK_SLOT_ID GetId() const { return m_id; }
    CK_SLOT_ID GetModuleSlotId() const { return m_moduleSlotId; }
    const std::string& GetDescription() const { return m_description; }

    const std::string& GetLabel() const { return m_label; }
    void SetLabel(const std::string& label) { m_label = label; }
    void ClearLabel() { m_label.clear(); }

    /// The module still has the slot, and no other slot stands for the same reader.
    bool IsActive() const { return m_active; }
    void SetActive(bool active) { m_active = active; }

    /// From now on programs see this slot for its reader.
    void Show() { m_eventId = m_id; }
    /// An empty slot doesn't take the events over: programs still look for a card that has just gone where it was.
    void HideBehind(const CP11ProxySlot& shown)
    {
        m_active = false;
        if (!shown.GetLabel().empty())
            m_eventId = shown.GetId();
    }
    /// The slot that programs are told of when this one has an event: the one that they see for the reader, or saw
    /// until it went.
    CK_SLOT_ID GetEventId() const { return m_eventId; }

private:
    CP11Module* m_module;
    CK_SLOT_ID m_id;
    CK_SLOT_ID m_moduleSlotId;
    std::string m_description;
    std::string m_label;
    bool m_active = true;
    CK_SLOT_ID m_eventId = m_id;
};

class CP11ProxySession
{
public:
    CP11ProxySession(CP11Module* module, CK_SESSION_HANDLE handle, CK_SESSION_HANDLE moduleHandle,
                     CK_SLOT_ID moduleSlotId)
        : m_module(module), m_handle(handle), m_moduleHandle(moduleHandle), m_moduleSlotId(moduleSlotId)
    {}

    CP11Module* GetModule() const { return m_module; }
    CK_SESSION_HANDLE GetHandle() const { return m_handle; }
    CK_SESSION_HANDLE GetModuleHandle() const { return m_moduleHandle; }
    CK_SLOT_ID GetModuleSlotId() const { return m_moduleSlotId; }

private:
    CP11Module* m_module;
    CK_SESSION_HANDLE m_handle;
    CK_SESSION_HANDLE m_moduleHandle;
    CK_SLOT_ID m_moduleSlotId;
};
