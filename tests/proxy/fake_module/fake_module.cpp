/*
 * Builds a PKCS#11 module whose answers a test controls. Each entry of the function list first
 * notes its call, then returns the result the test has set, or runs a method of the one shared
 * module object if that result is CKR_OK. Most functions accept any arguments and do nothing; a
 * few work on the slots, events and session numbers that the test supplies through GetFakeModule.
 * The lock guards this state, as calls and test may run on different threads.
 */
#include "tests/proxy/fake_module/fake_module.h"

#include "pkcs11/api/padded_text.h"

#include <algorithm>
#include <memory>
#include <pthread.h>

namespace {

constexpr size_t kMostCalls = 1000; // benchmarks make more

template <typename T>
CK_ULONG ToNumber(T argument)
{
    if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<CK_ULONG>(argument);
    else
        return argument;
}

class CPlayedModule final : public CFakeModule
{
public:
    /// What the test wants the function to answer; CKR_OK lets it do what it should.
    CK_RV Note(const std::string& function, std::vector<CK_ULONG> arguments)
    {
        std::unique_lock lock(m_lock);
        // Polls for events are left out, and past the limit calls are no longer noted, though
        // still answered.
        if (function != "C_WaitForSlotEvent" && m_calls.size() < kMostCalls)
            m_calls.push_back({function, std::move(arguments)});
        // A function that the test has not configured gets a new entry here, with CKR_OK and no
        // work.
        const CK_RV result = m_results[function];
        const std::function<void()> work = m_work[function];
        // The work may call the module again, for instance SetSlots, which takes the same
        // non-recursive lock. It runs on a copy, so SetWork may replace the original meanwhile.
        // The result is already read, so SetResult inside the work counts from the next call.
        lock.unlock();
        if (work)
            work();
        return result;
    }

    void Lock() { m_lock.lock(); }
    void Unlock() { m_lock.unlock(); }

    CK_RV GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID_PTR pSlotList, CK_ULONG_PTR pulCount)
    {
        std::lock_guard lock(m_lock);
        std::vector<CK_SLOT_ID> ids;
        for (const fake_slot& slot : m_slots)
            if (!tokenPresent || !slot.label.empty())
                ids.push_back(slot.id);
        // Read before the next line overwrites it. A caller with too little room thus still learns
        // the needed number.
        const CK_ULONG room = *pulCount;
        *pulCount = ids.size();
        if (pSlotList != nullptr && room < ids.size())
            return CKR_BUFFER_TOO_SMALL;
        if (pSlotList != nullptr)
            std::copy(ids.begin(), ids.end(), pSlotList);
        return CKR_OK;
    }

    CK_RV GetSlotInfo(CK_SLOT_ID slotID, CK_SLOT_INFO_PTR pInfo)
    {
        std::lock_guard lock(m_lock);
        for (const fake_slot& slot : m_slots)
            if (slot.id == slotID) {
                SetPaddedText(pInfo->slotDescription, slot.reader.c_str());
                // An empty label means that there is no card in the reader.
                pInfo->flags = slot.label.empty() ? 0 : CKF_TOKEN_PRESENT;
                return CKR_OK;
            }
        return CKR_SLOT_ID_INVALID;
    }

    CK_RV GetTokenInfo(CK_SLOT_ID slotID, CK_TOKEN_INFO_PTR pInfo)
    {
        std::lock_guard lock(m_lock);
        for (const fake_slot& slot : m_slots)
            if (slot.id == slotID && !slot.label.empty()) {
                SetPaddedText(pInfo->label, slot.label.c_str());
                return CKR_OK;
            }
        // An unknown slot gets the same answer as an empty one.
        return CKR_TOKEN_NOT_PRESENT;
    }

    CK_RV WaitForSlotEvent(CK_FLAGS, CK_SLOT_ID_PTR pSlot, CK_VOID_PTR)
    {
        std::lock_guard lock(m_lock);
        // Returns at once when nothing is queued, whatever the flags say, so a caller has to poll.
        if (m_events.empty())
            return CKR_NO_EVENT;
        *pSlot = m_events.front();
        m_events.pop_front();
        return CKR_OK;
    }

    CK_RV OpenSession(CK_SLOT_ID, CK_FLAGS, CK_VOID_PTR, CK_NOTIFY, CK_SESSION_HANDLE_PTR phSession)
    {
        // Handles run 0x10001, 0x10002 and so on. After ChangeCard the first one comes again, so
        // old and new handles can be equal.
        std::lock_guard lock(m_lock);
        *phSession = 0x10000 + ++m_lastSession;
        return CKR_OK;
    }

    CK_RV GetSessionInfo(CK_SESSION_HANDLE, CK_SESSION_INFO_PTR pInfo)
    {
        *pInfo = {99, CKS_RW_USER_FUNCTIONS, CKF_SERIAL_SESSION, 7};
        return CKR_OK;
    }

    template <typename... Args>
    CK_RV Accept(Args...)
    {
        return CKR_OK;
    }
};

// A static object, as many a module has: nobody may call when it is gone.
const std::unique_ptr<CPlayedModule> g_module(new CPlayedModule);

__attribute__((constructor)) void OnLoad()
{
    // Holding the lock across the fork keeps the child from inheriting it locked by a thread that
    // does not exist there. Parent and child each unlock their own copy.
    pthread_atfork([] { g_module->Lock(); }, [] { g_module->Unlock(); }, [] { g_module->Unlock(); });
}

/// The entry of the function list: notes the call, and lets the method work unless the test wants another answer.
template <const char* Name, auto Method>
struct entry;
// Takes the argument types from the method, so that Call has exactly the signature the function
// list needs.
template <const char* Name, typename... Args, CK_RV (CPlayedModule::*Method)(Args...)>
struct entry<Name, Method>
{
    static CK_RV Call(Args... args)
    {
        const CK_RV rv = g_module->Note(Name, {ToNumber(args)...});
        return rv == CKR_OK ? ((*g_module).*Method)(args...) : rv;
    }
};

/// A method that does nothing, with the arguments of the function.
template <typename Function>
struct accept;
template <typename... Args>
struct accept<CK_RV (*)(Args...)>
{
    // Accept with the argument types of the function, so that entry can treat it like any other
    // method.
    static constexpr auto kMethod = &CPlayedModule::Accept<Args...>;
};

// A string literal cannot be a template argument, but an array with static storage can, so each
// name gets one.
#define P11_FUNCTION(name, group) constexpr char kName_##name[] = #name;
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION

CK_FUNCTION_LIST MakeFunctionList()
{
    CK_FUNCTION_LIST list{};
// Gives each function of the table an entry that does nothing but note and accept.
#define P11_FUNCTION(name, group) list.name = entry<kName_##name, accept<CK_##name>::kMethod>::Call;
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION
#define PLAYED(name) list.C_##name = entry<kName_C_##name, &CPlayedModule::name>::Call
    // These must follow the table above, because they replace its entries for the functions that
    // really do something.
    PLAYED(GetSlotList);
    PLAYED(GetSlotInfo);
    PLAYED(GetTokenInfo);
    PLAYED(WaitForSlotEvent);
    PLAYED(OpenSession);
    PLAYED(GetSessionInfo);
    return list;
}

CK_FUNCTION_LIST g_functions = MakeFunctionList();

} // namespace

CK_RV C_GetFunctionList(CK_FUNCTION_LIST_PTR_PTR ppFunctionList)
{
    *ppFunctionList = &g_functions;
    return CKR_OK;
}

// Exported so that a test can reach the same object that the function list works on. It stays
// owned by g_module.
__attribute__((visibility("default"))) CFakeModule* GetFakeModule() { return g_module.get(); }
