#include "common/log/module_logger.h"

#include "common/log/logger.h"

namespace {

CLogger* g_logger = nullptr; // no owning pointer: a module has no static object with a destructor

} // namespace

void AttachModuleLogger(const char* configPath, const char* name, const char* version, size_t maxOptions)
{
    g_logger = InitLogFromConfig(configPath, "LogP11", maxOptions).release();
    g_pLogger = g_logger;
    LogPrint(LOG_INFO, "%s v.%s - DLL_PROCESS_ATTACH\n", name, version);
}

void DetachModuleLogger(const char* name)
{
    LogPrint(LOG_INFO, "%s - DLL_PROCESS_DETACH\n", name);
    g_pLogger = nullptr;
    delete g_logger; // closes it
    g_logger = nullptr;
}
