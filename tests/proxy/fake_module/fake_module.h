/// How a test plays a card module behind the proxy: it says what the module answers, and sees what it was asked.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

struct fake_slot
{
    CK_SLOT_ID id;
    std::string reader;
    std::string label; // empty without a card
};

struct fake_call
{
    std::string function;
    std::vector<CK_ULONG> arguments; // pointers as numbers
};

class CFakeModule
{
public:
    void SetSlots(std::vector<fake_slot> slots)
    {
        std::lock_guard lock(m_lock);
        m_slots = std::move(slots);
    }
    /// The card is another one now: session handles begin anew.
    void ChangeCard()
    {
        std::lock_guard lock(m_lock);
        m_lastSession = 0;
    }
    void RaiseEvent(CK_SLOT_ID slot)
    {
        std::lock_guard lock(m_lock);
        m_events.push_back(slot);
    }
    /// Nobody has asked for the last one yet.
    bool HasEvent()
    {
        std::lock_guard lock(m_lock);
        return !m_events.empty();
    }
    /// The function does nothing any more but answer this; with CKR_OK it works again.
    void SetResult(const std::string& function, CK_RV result)
    {
        std::lock_guard lock(m_lock);
        m_results[function] = result;
    }
    /// What happens inside each call of the function.
    void SetWork(const std::string& function, std::function<void()> work)
    {
        std::lock_guard lock(m_lock);
        m_work[function] = std::move(work);
    }
    /// All calls since the last time, but for polls for events.
    std::vector<fake_call> TakeCalls()
    {
        std::lock_guard lock(m_lock);
        return std::move(m_calls);
    }

protected:
    std::mutex m_lock;
    std::vector<fake_slot> m_slots;
    std::deque<CK_SLOT_ID> m_events;
    std::map<std::string, CK_RV> m_results;
    std::map<std::string, std::function<void()>> m_work;
    std::vector<fake_call> m_calls;
    CK_SESSION_HANDLE m_lastSession = 0;
};

extern "C" CFakeModule* GetFakeModule();
