// What happens when the module is loaded and unloaded.

#include "common/linux/process_info.h"
#include "common/log_from_config.h"
#include "common/logger.h"
#include "editions/edition.h"
#include "pkcs11/entry/module_call.h"
#include "pkcs11/entry/module_globals.h"

#include <dlfcn.h>

namespace {

CLogger* g_logger = nullptr;

__attribute__((constructor)) void ModuleAttach()
{
    g_bUnloading = 0;
    InitModuleGlobals();
    g_logger = InitLogFromConfig(kEdition.configPath).release();
    g_pLogger = g_logger;
    LogPrint(LOG_INFO, "%s v.%s - DLL_PROCESS_ATTACH\n", kEdition.moduleName, kEdition.moduleVersion);

    *g_pConfigPath = kEdition.configPath;
    Dl_info module;
    if (dladdr(reinterpret_cast<void*>(&ModuleAttach), &module) != 0) {
        *g_pModulePath = module.dli_fname;
        LogPrint(LOG_INFO, "Path    : %s\n", module.dli_fname);
    }
    char program[8192];
    if (IsLogging() && GetExecutablePath(true, program, sizeof program))
        LogPrint(LOG_INFO, "Process : %s\n", program);
}

__attribute__((destructor)) void ModuleDetach()
{
    if (CModuleCall::IsThisThreadInside())
        return; // who knows in what state; the process is at its end
    g_bUnloading = 1;
    C_Finalize(nullptr);
    if (!ShutModule())
        return; // whoever is still inside needs everything
    FreeModuleGlobals();
    LogPrint(LOG_INFO, "%s - DLL_PROCESS_DETACH\n", kEdition.moduleName);
    g_pLogger = nullptr;
    delete g_logger; // closes it
    g_logger = nullptr;
}

} // namespace
