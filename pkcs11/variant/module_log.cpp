#include "pkcs11/module_log.h"

#include "common/log/module_logger.h"
#include "editions/edition.h"

void OpenModuleLog() { AttachModuleLogger(kEdition.configPath, kEdition.moduleName, kEdition.moduleVersion); }

void LogModuleUnloading() {}

void CloseModuleLog() { DetachModuleLogger(kEdition.moduleName); }
