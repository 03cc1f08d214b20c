// What happens when the proxy is loaded and unloaded.

#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "common/log/module_logger.h"
#include "pkcs11/api/module_call.h"
#include "proxy/entry/proxy_globals.h"

#include <dlfcn.h>

namespace {

constexpr char kName[] = "talvoproxyp11";
constexpr char kVersion[] = "1.9.24.0521";
constexpr size_t kOptionsOfLog = kLogOptions - 1; // dumps have no limit here

void RemoveAll(std::string& text, std::string_view part)
{
    for (size_t at = 0; (at = text.find(part, at)) != text.npos;)
        text.erase(at, part.size());
}

proxy_location FindLocation(const void* ownFunction)
{
    Dl_info file;
    if (dladdr(ownFunction, &file) == 0 || file.dli_fname == nullptr)
        return {};
    LogPrint(LOG_INFO, "Path    : %s\n", file.dli_fname);

    const char* name = GetFileName(file.dli_fname);
    proxy_location location{std::string(file.dli_fname, name), name};
    RemoveAll(location.name, ".dylib");
    RemoveAll(location.name, ".so");
    LogPrint(LOG_INFO, "Moduke name[dll] : '%s'\n", location.name.c_str());
    if (!location.folder.empty() && location.folder.back() == '/')
        location.folder.pop_back();
    LogPrint(LOG_INFO, "Moduke path[dll] : '%s'\n", location.folder.c_str());
    return location;
}

__attribute__((constructor)) void ModuleAttach()
{
    // From this file only, whatever stands beside the proxy.
    AttachModuleLogger(kProxyConfig, kName, kVersion, kOptionsOfLog);
    InitProxyGlobals(FindLocation(reinterpret_cast<void*>(&ModuleAttach)));
}

__attribute__((destructor)) void ModuleDetach()
{
    DetachModule([] {}, FreeProxyGlobals, [] { DetachModuleLogger(kName); });
}

} // namespace
