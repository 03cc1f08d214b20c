/// The log that a configuration file asks for.
#pragma once

#include "common/log/log_target.h"

#include <memory>
#include <string>

class CLogger;

/// Opened, and without debug lines, whatever the file says. Null when the file has no such key.
std::unique_ptr<CLogger> InitLogFromConfig(const char* configPath, const char* key = "LogP11",
                                           size_t maxOptions = kLogOptions);

/// Puts the user's home directory in the place of "~" at the beginning of a path. In a program with raised rights that
/// is the home of the user whose rights it has: the caller must not choose the file.
std::string ExpandLogHome(const std::string& target, bool raisedRights);
