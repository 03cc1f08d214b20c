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

/// Loads the proxy under another name, so that it finds its settings beside it.
class CLoadedProxy
{
public:
    explicit CLoadedProxy(const std::string& config) : m_library(Prepare(config)) {}

    CK_FUNCTION_LIST* operator->() const { return m_library.operator->(); }
    CLoadedModule& GetLibrary() { return m_library; }
    void Configure(const std::string& config) const { m_folder.Write("proxy.cfg", config); }

    std::vector<CK_SLOT_ID> GetSlots(CK_BBOOL tokenPresent) const
    {
        CK_SLOT_ID slots[16];
        CK_ULONG count = std::size(slots);
        EXPECT_EQ(CKR_OK, m_library->C_GetSlotList(tokenPresent, slots, &count));
        return {slots, slots + count};
    }

private:
    std::string Prepare(const std::string& config) const
    {
        Configure(config);
        std::filesystem::create_symlink(PROXY_MODULE, m_folder.GetPath("proxy.so"));
        return m_folder.GetPath("proxy.so");
    }

    CTemporaryFolder m_folder;
    CLoadedModule m_library;
};

constexpr char kBothModules[] = "Module1=" FIRST_MODULE "\nModule2=" SECOND_MODULE "\n";

struct CProxyHost : CLoadedProxy
{
    explicit CProxyHost(const std::string& config = kBothModules) : CLoadedProxy(config) {}

    CPlayedModule first{FIRST_MODULE};
    CPlayedModule second{SECOND_MODULE};
};
