#include "pkcs11/module_log.h"

#include "common/edition.h"
#include "common/log/module_logger.h"

void OpenModuleLog() { AttachModuleLogger(kEdition.configPath, kEdition.moduleName, kEdition.moduleVersion); }

void LogModuleUnloading() {}

void CloseModuleLog() { DetachModuleLogger(kEdition.moduleName); }
