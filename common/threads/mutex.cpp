/*
 * Wraps a recursive pthread mutex and counts the levels held, so that other threads can ask
 * whether it is taken. The count goes up after the mutex is obtained and down before it is given
 * back.
 */
#include "common/threads/mutex.h"

CTMutex::CTMutex()
{
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes) != 0)
        return;
    if (pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE) == 0)
        pthread_mutex_init(&m_mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

CTMutex::~CTMutex()
{
    // Destroying a locked mutex is undefined, so the levels still counted are given back first.
    while (m_lockCount != 0)
        Unlock();
    pthread_mutex_destroy(&m_mutex);
}

bool CTMutex::Lock()
{
    if (pthread_mutex_lock(&m_mutex) != 0)
        return false;
    ++m_lockCount;
    return true;
}

bool CTMutex::TryLock()
{
    if (pthread_mutex_trylock(&m_mutex) != 0)
        return false;
    ++m_lockCount;
    return true;
}

bool CTMutex::Unlock()
{
    int count = m_lockCount;
    // The count stops at zero, so an unlock too many can't make it negative. A failed exchange
    // reloads `count`.
    while (count > 0 && !m_lockCount.compare_exchange_weak(count, count - 1))
        ;
    return pthread_mutex_unlock(&m_mutex) == 0;
}
