/// A program that has loaded the proxy with settings of its own, and two card modules that the test plays.
#pragma once

#include "tests/common/temporary_folder.h"
#include "tests/proxy/fake_module/fake_module.h"
#include "tests/support/loaded_module.h"

class CPlayedModule
{
public:
    explicit CPlayedModule(const char* path) : m_library(path) {}
    CFakeModule* operator->() const { return m_library.GetSymbol<decltype(&GetFakeModule)>("GetFakeModule")(); }

private:
    CLoadedModule m_library; // keeps what the test has set while the proxy loads and unloads it
};

/// The proxy under another name, so that it finds its settings beside it.
class CProxyFolder
{
public:
    explicit CProxyFolder(const std::string& config)
    {
        Configure(config);
        std::filesystem::create_symlink(PROXY_MODULE, GetModulePath());
    }
    void Configure(const std::string& config) const { m_folder.Write("proxy.cfg", config); }
    std::string GetModulePath() const { return m_folder.GetPath("proxy.so"); }

private:
    CTemporaryFolder m_folder;
};

struct CLoadedProxy : CProxyFolder, CLoadedModule
{
    explicit CLoadedProxy(const std::string& config) : CProxyFolder(config), CLoadedModule(GetModulePath()) {}
};

constexpr char kBothModules[] = "Module1=" FIRST_MODULE "\nModule2=" SECOND_MODULE "\n";

struct CProxyHost : CLoadedProxy
{
    explicit CProxyHost(const std::string& config = kBothModules) : CLoadedProxy(config) {}

    CPlayedModule first{FIRST_MODULE};
    CPlayedModule second{SECOND_MODULE};
};
