#include "proxy/proxy_config.h"

#include "common/bytes/path_text.h"
#include "common/linux/process_info.h"
#include "common/log/log.h"

namespace {

constexpr size_t kLongestPath = 519;

bool OpenConfig(CConfigurator* config, const char* path)
{
    if (!config->Open(path))
        return false;
    LogPrint(LOG_INFO, "Config : '%s'\n", path);
    return true;
}

} // namespace

void OpenProxyConfig(CConfigurator* config, const proxy_location& location)
{
    if (!location.folder.empty() && !location.name.empty()) {
        const std::string beside = location.folder + "/" + location.name + ".cfg";
        LogPrint(LOG_INFO, "Config[ex] : '%s'\n", beside.c_str());
        if (OpenConfig(config, beside.c_str()))
            return;
    }
    if (!OpenConfig(config, kProxyConfig))
        LogPrint(LOG_ERROR, "Config not found!\n");
}

std::optional<std::string> GetModulePath(CConfigurator& config, int number, const proxy_location& location)
{
    std::optional<std::string> path = config.GetText(("Module" + std::to_string(number)).c_str());
    if (!path)
        return std::nullopt;
    // Whoever started a program with raised rights doesn't decide through variables what is loaded.
    if (!HasRaisedRights())
        path = ExpandPath(*path, kLongestPath);
    // The loader would look for a name without a slash in other places than the signature check.
    if (path->find('/') == std::string::npos)
        path = location.folder + "/" + *path;
    return path;
}
