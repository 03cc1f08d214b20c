/// Collects the slot events of all card modules.
#pragma once

#include "common/threads/thread.h"
#include "pkcs11/api/slot_event_waits.h"

class CP11ModuleManager;

/// Asks each module twice a second, and holds the mutex for no more than one question.
class CModuleMonitorThread final : public CTThread
{
public:
    CModuleMonitorThread(CTMutex& mutex, const CP11ModuleManager& modules, CSlotEventWaits& waits)
        : m_mutex(mutex), m_modules(modules), m_waits(waits)
    {}
    /// Not with the mutex held: the thread may need it to come to its end.
    ~CModuleMonitorThread() override;

    /// Returns when the thread is about to ask.
    bool StartAsking();
    /// With the mutex held: from then on no module is asked.
    void Stop();
    bool HasEnded(uint64_t timeout);

private:
    uint64_t Entry() override;
    bool AskModules();

    CTMutex& m_mutex;
    const CP11ModuleManager& m_modules;
    CSlotEventWaits& m_waits;
    CTEvent m_started{true, false};
    CTEvent m_stopped{true, false}; // ends the pause between two rounds
};
