#include "proxy/slot_monitor.h"

#include "common/log/log.h"
#include "proxy/p11_module_manager.h"

namespace {

constexpr uint64_t kPause = 500;
constexpr uint64_t kLongestStart = 10000;

} // namespace

CModuleMonitorThread::~CModuleMonitorThread()
{
    Stop();
    Wait(kWaitForever);
}

bool CModuleMonitorThread::StartAsking() { return Start() && m_started.Wait(kLongestStart) == kWaitObtained; }

void CModuleMonitorThread::Stop()
{
    RequestStop();
    m_stopped.Set();
}

bool CModuleMonitorThread::HasEnded(uint64_t timeout)
{
    Wait(timeout);
    return !IsRunning();
}

uint64_t CModuleMonitorThread::Entry()
{
    LogPrint(LOG_EVENT, "Slot monitor started.\n");
    m_started.Set();
    while (!IsStopRequested()) {
        if (AskModules())
            m_waits.Signal();
        else
            m_stopped.Wait(kPause);
    }
    LogPrint(LOG_EVENT, "Slot monitor finished.\n");
    return 0;
}

bool CModuleMonitorThread::AskModules()
{
    bool found = false;
    for (int cursor = -1;;) {
        CTMutexLocker lock(m_mutex);
        CP11Module* module = IsStopRequested() ? nullptr : m_modules.GetNextModule(&cursor);
        if (module == nullptr)
            return found;
        CK_SLOT_ID slot = 0;
        if (module->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) != CKR_OK)
            continue;
        LogPrint(LOG_INFO, "Event -> slotId ( 0x%.8x ) Module ( %s )\n", static_cast<unsigned>(slot),
                 module->GetName());
        module->SetEventSlot(slot);
        found = true;
    }
}
