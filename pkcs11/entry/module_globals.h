/// The objects that live as long as the module is loaded.
#pragma once

#include "common/blob.h"
#include "common/mutex.h"
#include "pkcs11/manager.h"

/// Serialises the exported functions, all but C_WaitForSlotEvent.
extern CTMutex* g_pP11Mutex;
extern CP11Manager* g_pP11Manager;
extern CBlob* g_pModulePath;
extern CBlob* g_pConfigPath;
/// Set while the unload hook runs; C_Finalize is then forced.
extern int g_bUnloading;

void InitModuleGlobals();
void FreeModuleGlobals();

/// One call of an exported function, from its first line to its last. Programs end with threads inside the module: the
/// unload hook lets them out before it takes the globals away.
class CModuleCall
{
public:
    CModuleCall();
    ~CModuleCall();

    CModuleCall(const CModuleCall&) = delete;
    CModuleCall& operator=(const CModuleCall&) = delete;

    /// False once the module is shut: then there are no globals, and no log.
    bool IsAdmitted() const { return m_isAdmitted; }

private:
    bool m_isAdmitted;
};

/// For after C_Finalize, when nobody has much to do inside: lets no new calls in and waits for the others. False when
/// there still are some after half a second.
bool ShutModule();
