/// A recursive lock that counts, and a scope that holds it.
#pragma once

#include <atomic>
#include <pthread.h>

class CTMutex
{
public:
    CTMutex();
    virtual ~CTMutex();

    CTMutex(const CTMutex&) = delete;
    CTMutex& operator=(const CTMutex&) = delete;

    bool Lock();
    bool TryLock();
    bool Unlock();

    /// Held by some thread, not necessarily the caller.
    bool IsLocked() const { return m_lockCount > 0; }

    pthread_mutex_t* GetHandle() { return &m_mutex; }

private:
    pthread_mutex_t m_mutex;
    std::atomic<int> m_lockCount{0};
};

class CTMutexLocker
{
public:
    explicit CTMutexLocker(CTMutex& mutex) : m_mutex(mutex), m_locked(mutex.Lock()) {}

    /// Mode 0 locks, mode 1 only when nobody holds the mutex, any other mode not at all.
    CTMutexLocker(CTMutex& mutex, int mode)
        : m_mutex(mutex), m_locked((mode == 0 || (mode == 1 && !mutex.IsLocked())) && mutex.Lock())
    {}

    ~CTMutexLocker()
    {
        if (m_locked)
            m_mutex.Unlock();
    }

    CTMutexLocker(const CTMutexLocker&) = delete;
    CTMutexLocker& operator=(const CTMutexLocker&) = delete;

private:
    CTMutex& m_mutex;
    bool m_locked;
};
