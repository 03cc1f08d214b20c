#include "pkcs11/entry/module_globals.h"

#include <atomic>
#include <pthread.h>

CTMutex* g_pP11Mutex = nullptr;
CP11Manager* g_pP11Manager = nullptr;
CBlob* g_pModulePath = nullptr;
CBlob* g_pConfigPath = nullptr;
int g_bUnloading = 0;

namespace {

std::atomic<bool> g_forked{false};
pthread_mutex_t g_renewalLock = PTHREAD_MUTEX_INITIALIZER;

/// Runs between fork and whatever the child does next, where little is allowed.
void OnForkedChild()
{
    g_renewalLock = PTHREAD_MUTEX_INITIALIZER;
    g_forked = true;
}

template <typename T>
void Delete(T*& object)
{
    delete object;
    object = nullptr;
}

} // namespace

void InitModuleGlobals()
{
    g_pP11Mutex = new CTMutex;
    g_pP11Manager = new CP11Manager;
    g_pModulePath = new CBlob;
    g_pConfigPath = new CBlob;
    pthread_atfork(nullptr, nullptr, OnForkedChild);
}

void FreeModuleGlobals()
{
    Delete(g_pP11Manager);
    Delete(g_pP11Mutex);
    Delete(g_pModulePath);
    Delete(g_pConfigPath);
}

void BeginAnewAfterFork()
{
    if (!g_forked)
        return;
    pthread_mutex_lock(&g_renewalLock);
    if (g_forked) {
        // The old ones are left alone: to delete them would use the parent's connection.
        g_pP11Mutex = new CTMutex;
        g_pP11Manager = new CP11Manager;
        g_forked = false;
    }
    pthread_mutex_unlock(&g_renewalLock);
}
