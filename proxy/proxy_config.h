/// Which card modules the proxy loads.
#pragma once

#include "common/configurator.h"

#include <optional>
#include <string>

/// Where the proxy itself was loaded from.
struct proxy_location
{
    std::string folder; // without a slash at the end
    std::string name;   // of the file, without ".so"
};

constexpr char kProxyConfig[] = "/usr/local/etc/vandor/talvoproxy.x64.cfg";
constexpr int kMostModules = 10;

/// Opens the settings beside the proxy or, without such a file, those of the machine.
void OpenProxyConfig(CConfigurator* config, const proxy_location& location);

/// The path of the module with this number, from 1; nothing when the settings name none.
std::optional<std::string> GetModulePath(CConfigurator& config, int number, const proxy_location& location);
