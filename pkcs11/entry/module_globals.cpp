#include "pkcs11/entry/module_globals.h"

#include "common/linux/forked_child.h"
#include "pkcs11/api/module_call.h"

CTMutex* g_pP11Mutex = nullptr;
CP11Manager* g_pP11Manager = nullptr;
CBlob* g_pModulePath = nullptr;
CBlob* g_pConfigPath = nullptr;

namespace {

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
    WatchForks();
}

void FreeModuleGlobals()
{
    Delete(g_pP11Manager);
    Delete(g_pP11Mutex);
    Delete(g_pModulePath);
    Delete(g_pConfigPath);
}

void RenewModuleGlobals()
{
    // To delete the old ones would use the parent's connection.
    g_pP11Mutex = new CTMutex;
    g_pP11Manager = new CP11Manager;
}
