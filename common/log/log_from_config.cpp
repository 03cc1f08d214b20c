/*
 * Reads a target text from the configuration, puts home directories into it and opens a logger on
 * it. The logger is handed over even when its target was refused or couldn't be opened, so a
 * non-null result doesn't prove that lines are written.
 */
#include "common/log/log_from_config.h"

#include "common/configurator.h"
#include "common/linux/process_info.h"
#include "common/log/logger.h"

#include <pwd.h>
#include <unistd.h>

std::string ExpandLogHome(const std::string& target, bool raisedRights)
{
    size_t at = target.find(":~");
    if (at == std::string::npos)
        return target; // without the user database, which may be a server far away

    char buffer[4096];
    passwd entry;
    passwd* user = nullptr;
    getpwuid_r(raisedRights ? geteuid() : getuid(), &entry, buffer, sizeof buffer, &user);
    if (user == nullptr || user->pw_dir == nullptr)
        return target;

    const std::string home = std::string(":") + user->pw_dir;
    std::string expanded = target;
    // The search resumes behind the inserted home, so a ":~" within the home itself isn't expanded
    // again.
    for (; at != std::string::npos; at = expanded.find(":~", at + home.size()))
        expanded.replace(at, 2, home);
    return expanded;
}

std::unique_ptr<CLogger> InitLogFromConfig(const char* configPath, const char* key, size_t maxOptions)
{
    const std::optional<std::string> target = CConfigurator(configPath).GetText(key);
    if (!target)
        return nullptr;
    auto logger = std::make_unique<CLogger>(maxOptions);
    logger->Configure(ExpandLogHome(*target, HasRaisedRights()).c_str(), false);
    // After Configure, which replaces the whole target with its mask, and before Open, which
    // copies the target's mask for the test of each line.
    logger->SetLevelMask(logger->GetLevelMask() & ~LOG_DEBUG);
    logger->Open();
    return logger;
}
