#include "proxy/proxy.h"

#include "common/log/log.h"
#include "common/threads/no_cancel.h"
#include "pkcs11/api/p11_exception.h"
#include "proxy/module_signature.h"
#include "proxy/module_slots.h"

#include <unistd.h>

namespace {

constexpr uint64_t kLongestEnd = 2000; // milliseconds

void LogModule(const CP11Module* module)
{
    if (IsLogging())
        LogPrint(LOG_INFO, "Module : %s\n", module->GetName());
}

/// False for a file that is there under an earlier name, too: then the earlier one is asked before.
bool IsFirstOfItsLibrary(const CP11Module& module, const CP11ModuleManager& modules)
{
    for (const CP11Module* first : modules)
        if (first->IsSameLibrary(module))
            return first == &module;
    return false;
}

/// Lets others have a mutex for the length of a scope.
class CMutexPause
{
public:
    explicit CMutexPause(CTMutex& mutex) : m_mutex(mutex) { m_mutex.Unlock(); }
    ~CMutexPause() { m_mutex.Lock(); }

    CMutexPause(const CMutexPause&) = delete;
    CMutexPause& operator=(const CMutexPause&) = delete;

private:
    CTMutex& m_mutex;
};

} // namespace

CK_RV CProxy::Initialize(CK_VOID_PTR pInitArgs)
{
    while (m_waits.IsFinishing()) { // C_Finalize has let go of the mutex for a moment
        CMutexPause letItEnd(m_mutex);
        usleep(1000);
    }
    LoadModules();
    InitializeModules(pInitArgs);

    CK_RV failure = CKR_OK;
    for (CK_BBOOL tokenPresent : {CK_TRUE, CK_FALSE}) // slots with a token get the first ids
        ListSlots(tokenPresent, &failure);
    if (failure == CKR_OK && m_monitor == nullptr) {
        m_monitor = std::make_unique<CModuleMonitorThread>(m_mutex, m_modules, m_waits);
        m_monitor->StartAsking();
    }
    return failure;
}

void CProxy::LoadModules()
{
    CConfigurator config;
    OpenProxyConfig(&config, m_location);
    for (int number = 1; number <= kMostModules; ++number) {
        const std::optional<std::string> path = GetModulePath(config, number, m_location);
        if (!path || VerifyModuleSignature(path->c_str()) != CKR_OK)
            continue;
        LogPrint(LOG_INFO, "[%d] -> %s\n", number, path->c_str());
        m_modules.AddModule(path->c_str());
    }
}

void CProxy::InitializeModules(CK_VOID_PTR pInitArgs)
{
    CTNoCancel untilAllHaveAnswered;
    for (auto module = m_modules.begin(); module != m_modules.end(); ++module) {
        (*module)->SetEventSlot(kNoSlot);
        LogModule(*module);
        if ((*module)->IsInitialized()) {
            (*module)->ClearLastResult(); // whatever the latest call has met, the module is ready
            continue;
        }
        // In turn, because modules get into each other's way at a card. But each waits for seconds while another
        // program holds the card or the PC/SC service hangs: when this one takes long, all others begin, too.
        (*module)->C_Initialize(pInitArgs, [&] {
            for (auto next = module; ++next != m_modules.end();)
                if (!(*next)->IsInitialized() && IsFirstOfItsLibrary(**next, m_modules))
                    (*next)->BeginInitialize(pInitArgs);
        });
    }
}

void CProxy::ListSlots(CK_BBOOL tokenPresent, CK_RV* failure)
{
    for (CP11Module* module : m_modules) {
        const CK_RV rv = module->GetLastResult();
        if (rv != CKR_OK && rv != CKR_CRYPTOKI_ALREADY_INITIALIZED && *failure == CKR_OK) {
            LogPrint(LOG_INFO, "Module : %s ( 0x%.8lx )\n", module->GetName(), rv);
            *failure = rv;
        }
        if (rv != CKR_OK)
            continue;
        VisitSlots(*module, tokenPresent, [&](const module_slot& found) {
            if (tokenPresent && !found.hasToken)
                return;
            const CP11ProxySlot* slot = found.hasToken
                                            ? m_manager.FindSlotByDescriptionAndLabel(found.description, found.label)
                                            : m_manager.FindSlotByDescription(found.description);
            if (slot != nullptr)
                return;
            slot = m_manager.AddSlot(module, found.id, found.description, found.label);
            const int id = static_cast<int>(slot->GetId());
            if (found.hasToken)
                LogPrint(LOG_INFO, "SlotId [%d] -> ( %s [%d] )\n", id, module->GetName(), static_cast<int>(found.id));
            else
                LogPrint(LOG_INFO, "SlotId [%d] -> ( empty )\n", id);
        });
    }
}

void CProxy::StopMonitor()
{
    std::unique_ptr<CModuleMonitorThread> monitor = std::move(m_monitor); // another thread may finalise too
    if (monitor != nullptr)
        monitor->Stop();
    CMutexPause letThemEnd(m_mutex);
    m_waits.Finish();
    if (monitor != nullptr && !monitor->HasEnded(kLongestEnd)) {
        // It wants the mutex, which a long call has: of another thread, or of this one, when a signal handler ends the
        // program, for example. The monitor needs this object, and the call its module.
        monitor.release();
        m_inUse = true;
    }
}

void CProxy::Finalize(CK_VOID_PTR pReserved)
{
    CTNoCancel untilAllIsDone; // C_Initialize waits for it
    LogPrint(LOG_INFO, ">> Slot monitor\n");
    StopMonitor();
    LogPrint(LOG_INFO, "<< Stop monitor\n");

    for (CP11Module* module : m_modules) {
        LogModule(module);
        LogPrint(LOG_INFO, ">> Finalize\n");
        if (module->IsInitialized()) // A module that somebody else has initialised is still in use.
            module->C_Finalize(pReserved);
        LogPrint(LOG_INFO, "<< Finalize\n");
    }
    if (!m_inUse)
        for (CP11Module* module : m_modules) {
            LogModule(module);
            LogPrint(LOG_INFO, ">> Unload\n");
            module->Unload();
            LogPrint(LOG_INFO, "<< Unload\n");
        }
    // Its thread has ended long ago; readers of logs look for these lines.
    LogPrint(LOG_INFO, ">> Slot monitor check\n");
    LogPrint(LOG_INFO, "<< Stop monitor check\n");

    m_manager.Reset();
    if (!m_inUse)
        m_modules.RemoveAll();
    m_waits.Reopen();
}

CK_SLOT_ID CProxy::WaitForSlotEvent(CK_FLAGS flags)
{
    const bool block = !(flags & CKF_DONT_BLOCK);
    const CP11Exception over(block ? CKR_CRYPTOKI_NOT_INITIALIZED : CKR_NO_EVENT);
    CSlotEventWaits::CVisit visit(m_waits);
    visit.Wait(block ? kWaitForever : 0);
    if (visit.IsOver())
        throw over;
    CTMutexLocker lock(m_mutex);
    if (visit.IsOver()) // A finalisation came while others had the mutex.
        throw over;
    const CK_SLOT_ID slot = TakeEvents();
    if (slot == kNoSlot)
        throw CP11Exception(CKR_NO_EVENT);
    return slot;
}

/// Clears the events of all modules and returns the slot by which programs know the first one's reader. All modules
/// tell of a reader that comes or goes, also those whose slot for it is hidden.
CK_SLOT_ID CProxy::TakeEvents()
{
    const CP11ProxySlot* first = nullptr;
    for (CP11Module* module : m_modules) {
        if (module->GetEventSlot() == kNoSlot)
            continue;
        m_manager.RefreshSlots(m_modules, module);
        if (first == nullptr)
            first = m_manager.FindSlot(module, module->GetEventSlot());
        module->SetEventSlot(kNoSlot);
    }
    return first != nullptr ? first->GetEventId() : kNoSlot;
}
