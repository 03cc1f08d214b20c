// What happens when the module is loaded and unloaded.

#include "common/edition.h"
#include "common/linux/process_info.h"
#include "common/log/log.h"
#include "pkcs11/api/module_call.h"
#include "pkcs11/entry/module_globals.h"
#include "pkcs11/module_log.h"

#include <dlfcn.h>

namespace {

__attribute__((constructor)) void ModuleAttach()
{
    InitModuleGlobals();
    OpenModuleLog();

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

__attribute__((destructor)) void ModuleDetach() { DetachModule(LogModuleUnloading, FreeModuleGlobals, CloseModuleLog); }

} // namespace
