#include "common/linux/forked_child.h"

#include <pthread.h>

std::atomic<bool> g_isForkedChild{false};

namespace {

pthread_mutex_t g_renewalLock = PTHREAD_MUTEX_INITIALIZER;

/// Runs between fork and whatever the child does next, where little is allowed.
void OnForkedChild()
{
    g_renewalLock = PTHREAD_MUTEX_INITIALIZER;
    g_isForkedChild = true;
}

} // namespace

void WatchForks() { pthread_atfork(nullptr, nullptr, OnForkedChild); }

void RenewInChild(void (*renew)())
{
    pthread_mutex_lock(&g_renewalLock);
    if (g_isForkedChild) {
        renew();
        g_isForkedChild = false;
    }
    pthread_mutex_unlock(&g_renewalLock);
}
