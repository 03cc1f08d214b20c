/// The logger of a loaded module, from its load hook to its unload hook.
#pragma once

#include "common/log/log_from_config.h"

/// Opens the log that the settings ask for under "LogP11", if they do, and writes the module's first line.
void AttachModuleLogger(const char* configPath, const char* name, const char* version, size_t maxOptions = kLogOptions);
/// Writes the module's last line and closes the log.
void DetachModuleLogger(const char* name);
