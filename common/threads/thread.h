/// The base of every worker thread.
#pragma once

#include "common/threads/event.h"

#include <atomic>
#include <cstdint>
#include <sys/types.h>

/// A subclass ends its own Entry loop on request, before its destructor is through: the grace time and the
/// cancellation here are the last resort, and find the subclass gone. A thread may delete its own object.
class CTThread
{
public:
    CTThread();
    virtual ~CTThread();

    CTThread(const CTThread&) = delete;
    CTThread& operator=(const CTThread&) = delete;

    /// Returns when the new thread has begun; false when it already runs or can't be made.
    bool Start();
    /// False in a forked child, which has none of its parent's threads.
    bool IsRunning() const;

    /// Waits for the end. The result tells whether the thread was running when the call began.
    /// A time-out other than kWaitForever also asks the thread to stop. The caller isn't cancelled meanwhile, because
    /// destructors wait too.
    bool Wait(uint64_t timeout);

    /// Waits for the end, and cancels the thread when it has not ended in time.
    void WaitOrCancel(uint64_t timeout)
    {
        if (Wait(timeout) && IsRunning())
            Terminate();
    }

    /// Cancels the thread and joins it.
    bool Terminate();

    void RequestStop() { m_stopRequested = true; }

protected:
    /// The thread's body. Precede every `catch (...)` in it by `catch (abi::__forced_unwind&) { throw; }`.
    virtual uint64_t Entry();
    /// Runs on the thread after Entry.
    virtual void Leave();

    bool IsStopRequested() const { return m_stopRequested; }

    /// So that nothing runs any more of a thread that has ended.
    void JoinEnded();

private:
    struct Launch;
    static void* Run(void* launch);

    CTEvent m_stopEvent; // manual: everybody who waits for the end sees it
    pthread_t m_thread{};
    pid_t m_process = 0;     // that the thread belongs to
    bool m_joinable = false; // started and neither joined nor cancelled
    std::atomic<bool> m_running{false};
    std::atomic<bool> m_stopRequested{false};
    bool* m_deleted = nullptr; // tells the thread that it has deleted its own object
    uint64_t m_result = 0;
};
