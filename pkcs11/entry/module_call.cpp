#include "pkcs11/entry/module_call.h"

#include "common/linux/forked_child.h"

#include <unistd.h>

namespace {

std::atomic<int> g_callsInside{0};
std::atomic<bool> g_isShut{false};
thread_local int t_callsInside = 0;

} // namespace

CModuleCall::CModuleCall() : m_isAdmitted(!g_isShut)
{
    if (!m_isAdmitted)
        return;
    RenewAfterFork([] {
        RenewModuleGlobals();
        g_callsInside = 0;
    });
    ++g_callsInside;
    if (g_isShut) { // since
        --g_callsInside;
        m_isAdmitted = false;
        return;
    }
    ++t_callsInside;
}

CModuleCall::~CModuleCall()
{
    if (!m_isAdmitted)
        return;
    --t_callsInside;
    --g_callsInside;
}

bool CModuleCall::IsThisThreadInside() { return t_callsInside > 0; }

bool ShutModule()
{
    constexpr int kLongestWait = 500; // milliseconds
    g_isShut = true;
    for (int i = 0; i < kLongestWait && g_callsInside > 0; ++i)
        usleep(1000);
    return g_callsInside <= 0;
}
