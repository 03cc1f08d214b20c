#include "proxy/proxy_manager.h"

#include "common/log/log.h"
#include "pkcs11/api/p11_exception.h"
#include "proxy/p11_module.h"

namespace {

template <typename T, typename Test>
T* FindFirst(const CTList<T>& list, const Test& test)
{
    for (T& element : list)
        if (test(element))
            return &element;
    return nullptr;
}

template <typename T, typename Test>
void RemoveAll(CTList<T>& list, const Test& test)
{
    for (auto it = list.Begin(); it != list.End();) {
        auto element = it;
        ++it;
        if (test(*element))
            list.Erase(element);
    }
}

CP11ProxySlot* LogFound(CP11ProxySlot* slot)
{
    if (IsLogging())
        LogPrint(LOG_INFO, "slotId ( 0x%.8x ) -> slotId ( 0x%.8x ) Module ( %s )\n",
                 static_cast<unsigned>(slot->GetId()), static_cast<unsigned>(slot->GetModuleSlotId()),
                 slot->GetModule()->GetName());
    return slot;
}

} // namespace

CP11ProxySlot* CP11ProxyManager::GetProxySlot(CK_SLOT_ID id) const
{
    CP11ProxySlot* slot = FindSlotById(id);
    if (slot == nullptr)
        throw CP11Exception(CKR_SLOT_ID_INVALID);
    return LogFound(slot);
}

CP11ProxySlot* CP11ProxyManager::GetProxySlotWithToken(CK_SLOT_ID id) const
{
    CP11ProxySlot* slot = FindSlotById(id);
    if (slot == nullptr || !slot->IsActive())
        throw CP11Exception(CKR_SLOT_ID_INVALID);
    return LogFound(slot);
}

CP11ProxySlot* CP11ProxyManager::GetModuleSession(CK_SESSION_HANDLE handle, CK_SESSION_HANDLE* moduleHandle) const
{
    const CP11ProxySession* session = FindSession(handle);
    CP11ProxySlot* slot = session ? FindSlot(session->GetModule(), session->GetModuleSlotId()) : nullptr;
    if (slot == nullptr)
        throw CP11Exception(CKR_SESSION_HANDLE_INVALID);
    if (IsLogging())
        LogPrint(LOG_INFO, "hSession ( 0x%.8x ) -> hSession ( 0x%.8x ) slotId ( %d ) Module ( %s )\n",
                 static_cast<unsigned>(handle), static_cast<unsigned>(session->GetModuleHandle()),
                 static_cast<int>(slot->GetModuleSlotId()), slot->GetModule()->GetName());
    if (moduleHandle != nullptr)
        *moduleHandle = session->GetModuleHandle();
    return slot;
}

CP11ProxySlot* CP11ProxyManager::FindSlotByDescription(const std::string& description) const
{
    return FindFirst(m_slots, [&](const CP11ProxySlot& slot) { return slot.GetDescription() == description; });
}

CP11ProxySlot* CP11ProxyManager::FindSlotByDescriptionAndLabel(const std::string& description,
                                                               const std::string& label) const
{
    return FindFirst(m_slots, [&](const CP11ProxySlot& slot) {
        return slot.GetDescription() == description && slot.GetLabel() == label;
    });
}

CP11ProxySlot* CP11ProxyManager::FindSlotById(CK_SLOT_ID id) const
{
    return FindFirst(m_slots, [&](const CP11ProxySlot& slot) { return slot.GetId() == id; });
}

CP11ProxySlot* CP11ProxyManager::FindSlot(const CP11Module* module, CK_SLOT_ID moduleSlotId) const
{
    return FindFirst(m_slots, [&](const CP11ProxySlot& slot) {
        return slot.GetModule() == module && slot.GetModuleSlotId() == moduleSlotId;
    });
}

CP11ProxySlot* CP11ProxyManager::AddSlot(CP11Module* module, CK_SLOT_ID moduleSlotId, const std::string& description,
                                         const std::string& label)
{
    if (!m_slots.PushBack(CP11ProxySlot(module, m_nextSlotId, moduleSlotId, description, label)))
        throw CP11Exception(CKR_HOST_MEMORY);
    return FindSlotById(m_nextSlotId++);
}

void CP11ProxyManager::RemoveSlots(const CP11Module* module)
{
    RemoveAll(m_slots, [&](const CP11ProxySlot& slot) { return slot.GetModule() == module; });
}

CP11ProxySession* CP11ProxyManager::FindSession(CK_SESSION_HANDLE handle) const
{
    return FindFirst(m_sessions, [&](const CP11ProxySession& session) { return session.GetHandle() == handle; });
}

CP11ProxySession* CP11ProxyManager::FindSession(const CP11Module* module, CK_SESSION_HANDLE moduleHandle) const
{
    return FindFirst(m_sessions, [&](const CP11ProxySession& session) {
        return session.GetModule() == module && session.GetModuleHandle() == moduleHandle;
    });
}

CP11ProxySession* CP11ProxyManager::AddSession(CP11Module* module, CK_SLOT_ID moduleSlotId,
                                               CK_SESSION_HANDLE moduleHandle)
{
    RemoveSession(module, moduleHandle);
    if (!m_sessions.PushBack(CP11ProxySession(module, m_nextHandle, moduleHandle, moduleSlotId)))
        return nullptr;
    return FindSession(m_nextHandle++);
}

void CP11ProxyManager::RemoveSession(CK_SESSION_HANDLE handle)
{
    RemoveAll(m_sessions, [&](const CP11ProxySession& session) { return session.GetHandle() == handle; });
}

void CP11ProxyManager::RemoveSession(const CP11Module* module, CK_SESSION_HANDLE moduleHandle)
{
    RemoveAll(m_sessions, [&](const CP11ProxySession& session) {
        return session.GetModule() == module && session.GetModuleHandle() == moduleHandle;
    });
}

void CP11ProxyManager::RemoveSessions(const CP11Module* module)
{
    RemoveAll(m_sessions, [&](const CP11ProxySession& session) { return session.GetModule() == module; });
}

void CP11ProxyManager::RemoveSessions(const CP11Module* module, CK_SLOT_ID moduleSlotId)
{
    RemoveAll(m_sessions, [&](const CP11ProxySession& session) {
        return session.GetModule() == module && session.GetModuleSlotId() == moduleSlotId;
    });
}

void CP11ProxyManager::Reset()
{
    m_slots.RemoveAll();
    m_sessions.RemoveAll();
    m_nextSlotId = 1;
    m_nextHandle = 1;
}
