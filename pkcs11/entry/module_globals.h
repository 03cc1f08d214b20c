/// The objects that live as long as the module is loaded.
#pragma once

#include "common/bytes/blob.h"
#include "common/threads/mutex.h"
#include "pkcs11/manager.h"

/// Serialises the exported functions, all but C_WaitForSlotEvent.
extern CTMutex* g_pP11Mutex;
extern CP11Manager* g_pP11Manager;
extern CBlob* g_pModulePath;
extern CBlob* g_pConfigPath;

void InitModuleGlobals();
void FreeModuleGlobals();
