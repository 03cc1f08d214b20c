#include "pkcs11/api/module_call.h"

#include "common/linux/forked_child.h"
#include "pkcs11/api/cryptoki.h"

#include <unistd.h>

namespace {

std::atomic<int> g_callsInside{0};
std::atomic<bool> g_isShut{false};
thread_local int t_callsInside = 0;

/// Lets no new calls in and waits for the others, who have little to do after C_Finalize. False when there still are
/// some after half a second.
bool ShutModule()
{
    constexpr int kLongestWait = 500; // milliseconds
    g_isShut = true;
    for (int i = 0; i < kLongestWait && g_callsInside > 0; ++i)
        usleep(1000);
    return g_callsInside <= 0;
}

} // namespace

int g_bUnloading = 0;

CModuleCall::CModuleCall() : m_isAdmitted(!g_isShut)
{
    if (!m_isAdmitted)
        return;
    RenewAfterFork([] {
        RenewModuleGlobals();
        g_callsInside = 0;
    });
    ++g_callsInside;
    if (g_isShut) { // The module was shut after the first look.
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

void DetachModule(void (*logUnloading)(), void (*freeGlobals)(), void (*closeLog)())
{
    if (t_callsInside > 0)
        return; // a signal handler ends the program, perhaps: who knows in what state
    logUnloading();
    g_bUnloading = 1;
    C_Finalize(nullptr);
    if (!ShutModule())
        return; // whoever is still inside needs everything
    freeGlobals();
    closeLog();
}
