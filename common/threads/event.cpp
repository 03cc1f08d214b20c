/*
 * Events are built from a flag, a mutex and a condition variable. Set and Reset change the flag
 * under the mutex, and Wait tests it under the same mutex, so a signal can't slip in between the
 * test and the sleep.
 */
#include "common/threads/event.h"

#include <ctime>

namespace {

constexpr long kNanosecondsPerSecond = 1000000000;

/// On the monotonic clock: setting the machine's time neither stretches nor cuts a wait.
timespec GetDeadline(uint64_t timeout)
{
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += static_cast<time_t>(timeout / 1000);
    deadline.tv_nsec += static_cast<long>(timeout % 1000) * 1000000;
    // One carry is enough, as both parts are below a second: 2500 ms from 10.7 s gives 12 s and
    // 1200000000 ns, which becomes 13.2 s.
    if (deadline.tv_nsec >= kNanosecondsPerSecond) {
        deadline.tv_nsec -= kNanosecondsPerSecond;
        ++deadline.tv_sec;
    }
    return deadline;
}

} // namespace

CTEvent::CTEvent(bool manualReset, bool initiallySignalled)
    : m_manualReset(manualReset), m_signalled(initiallySignalled)
{
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    // Must be the clock that GetDeadline reads; a condition uses the real-time clock by default,
    // and the deadlines would mean nothing on it.
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    pthread_cond_init(&m_condition, &attributes);
    pthread_condattr_destroy(&attributes);
}

bool CTEvent::Set()
{
    CTMutexLocker lock(m_lock);
    m_signalled = true;
    return (m_manualReset ? pthread_cond_broadcast(&m_condition) : pthread_cond_signal(&m_condition)) == 0;
}

bool CTEvent::Reset()
{
    CTMutexLocker lock(m_lock);
    m_signalled = false;
    return true;
}

uint32_t CTEvent::Wait(uint64_t timeout)
{
    CTMutexLocker lock(m_lock);
    if (!m_signalled && timeout == 0)
        return kWaitTimeout;

    timespec deadline{};
    if (!m_signalled && timeout != kWaitForever)
        deadline = GetDeadline(timeout);
    // A condition can wake without cause, and another waiter may have taken an automatic event
    // first, so the flag decides. The deadline is absolute, so waiting again doesn't lengthen the
    // time-out.
    while (!m_signalled) {
        int error = timeout == kWaitForever ? pthread_cond_wait(&m_condition, m_lock.GetHandle())
                                            : pthread_cond_timedwait(&m_condition, m_lock.GetHandle(), &deadline);
        if (error != 0)
            return kWaitTimeout;
    }
    // Cleared before the lock is released, so one Set lets one waiter through. Several Sets before
    // a wait count as one.
    if (!m_manualReset)
        m_signalled = false;
    return kWaitObtained;
}
