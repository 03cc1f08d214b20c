/// A bare POSIX mutex that need not be there: each function does nothing for null.
#pragma once

#include <pthread.h>

/// The mutex is recursive.
void SafeMutexInit(pthread_mutex_t* mutex);
void SafeMutexDestroy(pthread_mutex_t* mutex);

void SafeMutexLock(pthread_mutex_t* mutex);
/// True when it has locked.
[[nodiscard]] bool SafeMutexTryLock(pthread_mutex_t* mutex);
void SafeMutexUnlock(pthread_mutex_t* mutex);
