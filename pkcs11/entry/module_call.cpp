#include "pkcs11/entry/module_call.h"

#include "common/linux/forked_child.h"

#include <unistd.h>

namespace {

std::atomic<int> g_callsInside{0};
std::atomic<bool> g_isShut{false};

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
