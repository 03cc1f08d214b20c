#include "pkcs11/module_log.h"

#include "base/ground/trace_log.h"
#include "base/ground/trace_sink.h"
#include "common/configurator.h"
#include "common/edition.h"
#include "common/linux/process_info.h"
#include "common/log/log_from_config.h"

using namespace linux_log;

void OpenModuleLog()
{
    if (const std::optional<std::string> setting = CConfigurator(kEdition.configPath).GetText("LogP11"))
        OpenTraceLog(ExpandLogHome(*setting, HasRaisedRights()));
    logSetIndent(0);
    logWrite(TRACE_INFO, "_init\n");
    logIndentInc();
    logWrite(TRACE_INFO, "lib%s.so version : %s\n", kEdition.moduleName, kEdition.moduleVersion);
}

void LogModuleUnloading()
{
    logIndentDec();
    logWrite(TRACE_INFO, "_fini\n");
}

void CloseModuleLog() { CloseTraceLog(); }
