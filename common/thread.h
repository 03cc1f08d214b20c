/// The base of every worker thread.
#pragma once

#include "common/event.h"

#include <atomic>
#include <cstdint>

/// A subclass ends its own Entry loop on request, before its destructor is through: the grace time and the
/// cancellation here are the last resort, and find the subclass gone.
class CTThread
{
public:
    CTThread();
    virtual ~CTThread();

    CTThread(const CTThread&) = delete;
    CTThread& operator=(const CTThread&) = delete;

    /// Returns when the new thread has begun; false when it already runs or can't be made.
    bool Start();
    bool IsRunning() const { return m_running; }

    /// Waits for the end. The result tells whether the thread was running when the call began.
    bool Wait(uint64_t timeout);

    /// Cancels the thread and joins it.
    bool Terminate();

protected:
    /// The thread's body. Precede every `catch (...)` in it by `catch (abi::__forced_unwind&) { throw; }`.
    virtual uint64_t Entry();
    /// Runs on the thread after Entry.
    virtual void Leave();

private:
    static void* Run(void* self);
    void JoinEnded();

    CTEvent m_startEvent;
    CTEvent m_stopEvent;
    pthread_t m_thread{};
    bool m_joinable = false;
    std::atomic<bool> m_running{false};
    uint64_t m_result = 0;
};
