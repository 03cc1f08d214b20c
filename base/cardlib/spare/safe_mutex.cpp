/*
 * Puts a null check before the pthread calls, so that callers with an optional mutex need none.
 */
#include "base/cardlib/spare/safe_mutex.h"

void SafeMutexInit(pthread_mutex_t* mutex)
{
    // Recursive means that a thread which locks twice must unlock twice.
    if (mutex != nullptr)
        *mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
}

void SafeMutexDestroy(pthread_mutex_t* mutex)
{
    if (mutex != nullptr)
        pthread_mutex_destroy(mutex);
}

void SafeMutexLock(pthread_mutex_t* mutex)
{
    if (mutex != nullptr)
        pthread_mutex_lock(mutex);
}

// Null gives false, just like a mutex held by another thread.
bool SafeMutexTryLock(pthread_mutex_t* mutex) { return mutex != nullptr && pthread_mutex_trylock(mutex) == 0; }

void SafeMutexUnlock(pthread_mutex_t* mutex)
{
    if (mutex != nullptr)
        pthread_mutex_unlock(mutex);
}
