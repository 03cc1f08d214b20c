#include "pkcs11/entry/module_globals.h"

#include "common/linux/forked_child.h"

#include <atomic>
#include <unistd.h>

CTMutex* g_pP11Mutex = nullptr;
CP11Manager* g_pP11Manager = nullptr;
CBlob* g_pModulePath = nullptr;
CBlob* g_pConfigPath = nullptr;
int g_bUnloading = 0;

namespace {

std::atomic<int> g_callsInside{0};
std::atomic<bool> g_isShut{false};

template <typename T>
void Delete(T*& object)
{
    delete object;
    object = nullptr;
}

/// In a child process the locks may have owners that exist no more, and the PC/SC connection is the parent's. There
/// the module begins anew, as if it had never been initialised.
void BeginAnewAfterFork()
{
    // To delete the old ones would use the parent's connection.
    RenewAfterFork([] {
        g_pP11Mutex = new CTMutex;
        g_pP11Manager = new CP11Manager;
        g_callsInside = 0;
    });
}

} // namespace

void InitModuleGlobals()
{
    g_pP11Mutex = new CTMutex;
    g_pP11Manager = new CP11Manager;
    g_pModulePath = new CBlob;
    g_pConfigPath = new CBlob;
    WatchForks();
}

void FreeModuleGlobals()
{
    Delete(g_pP11Manager);
    Delete(g_pP11Mutex);
    Delete(g_pModulePath);
    Delete(g_pConfigPath);
}

CModuleCall::CModuleCall() : m_isAdmitted(!g_isShut)
{
    if (!m_isAdmitted)
        return;
    BeginAnewAfterFork();
    ++g_callsInside;
    if (g_isShut) { // since
        --g_callsInside;
        m_isAdmitted = false;
    }
}

CModuleCall::~CModuleCall()
{
    if (m_isAdmitted)
        --g_callsInside;
}

bool ShutModule()
{
    constexpr int kLongestWait = 500; // milliseconds
    g_isShut = true;
    for (int i = 0; i < kLongestWait && g_callsInside > 0; ++i)
        usleep(1000);
    return g_callsInside <= 0;
}
