// What programs do to the proxy besides calling it.

#include "tests/proxy/proxy_host.h"
#include "tests/support/child_process.h"
#include "tests/support/exported_names.h"

#include <atomic>
#include <chrono>
#include <malloc.h>
#include <thread>

namespace {

CK_FUNCTION_LIST* g_functions = nullptr;

} // namespace

TEST(Loading, ShowsTheStandardFunctionsAndThreeForTheVersion)
{
    std::set<std::string> expected = GetStandardNames();
    expected.insert({"getVersionString@@V0.1", "getVersionStringCompact@@V0.1", "getBuildType@@V0.1"});
    EXPECT_EQ(expected, GetExportedNames(PROXY_MODULE));

    CLoadedModule proxy(PROXY_MODULE);
    using Text = const char* (*)();
    EXPECT_STREQ("1,9,24,0521", proxy.GetSymbol<Text>("getVersionString")());
    EXPECT_STREQ("1,9,24", proxy.GetSymbol<Text>("getVersionStringCompact")());
    EXPECT_STREQ("", proxy.GetSymbol<Text>("getBuildType")());
    CK_INFO info;
    EXPECT_EQ(CKR_OK, proxy->C_GetInfo(&info));
    EXPECT_EQ("Talvo+ proxy PKCS#11 library    ", std::string(reinterpret_cast<char*>(info.libraryDescription), 32));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_GetInfo(nullptr));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_GetFunctionList(nullptr));
}

TEST(Loading, LeavesNothingBehind)
{
    for (int i = 0; i < 20; ++i) {
        CLoadedProxy proxy(kBothModules);
        if (i % 2 == 0) {
            ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
        }
        proxy.Unload();
        for (const char* module : {PROXY_MODULE, FIRST_MODULE, SECOND_MODULE})
            ASSERT_EQ(nullptr, dlopen(module, RTLD_NOW | RTLD_NOLOAD)) << module << " in round " << i;
    }
}

TEST(Loading, CostsNoMemoryForEachInitialize)
{
    CLoadedProxy proxy("");
    auto repeat = [&] {
        for (int i = 0; i < 64; ++i) {
            EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
            EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
        }
        return mallinfo2().uordblks;
    };
    const size_t before = repeat();
    EXPECT_LT(repeat(), before + 1000);
}

TEST(Loading, DoesNotStandInForTheFunctionsOfItsModules)
{
    CTemporaryFolder folder;
    const std::string card = folder.GetPath("card.so");
    std::filesystem::copy(CARD_MODULE, card);
    ASSERT_EQ(0, system((SIGN_MODULE " " + card).c_str()));
    CLoadedProxy proxy("Module1=" + card);
    // As for a program that is linked with the proxy: every module sees the proxy's names, which are its own too.
    void* visible = dlopen(PROXY_MODULE, RTLD_NOW | RTLD_GLOBAL | RTLD_NOLOAD);
    ASSERT_NE(nullptr, visible);
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ(1u, proxy.GetSlots(CK_TRUE).size());
    dlclose(visible);
}

TEST(Loading, LetsThreadsOutBeforeItIsUndone)
{
    CProxyHost proxy;
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    std::atomic<bool> isFinalizing{false};
    std::atomic<int> calls{0};
    proxy.first->SetWork("C_Finalize", [&] {
        isFinalizing = true;
        while (calls < 4)
            usleep(1000);
        usleep(50000); // they queue behind this
    });
    std::vector<std::thread> callers;
    for (int i = 0; i < 4; ++i)
        callers.emplace_back([&, getSlotList = proxy->C_GetSlotList] {
            while (!isFinalizing)
                usleep(1000);
            ++calls;
            CK_ULONG count = 0;
            getSlotList(CK_TRUE, nullptr, &count);
        });
    proxy.Unload();
    for (std::thread& caller : callers)
        caller.join();
}

TEST(Loading, LetsAProgramEndAtAnyTime)
{
    using End = void (*)(CLoadedModule & proxy, CPlayedModule & card);
    const struct
    {
        const char* what;
        End end;
    } rows[] = {
        {"without C_Finalize", [](CLoadedModule&, CPlayedModule&) { exit(0); }},
        {"with C_Finalize at the end",
         [](CLoadedModule&, CPlayedModule&) {
             atexit([] { g_functions->C_Finalize(nullptr); });
             exit(0);
         }},
        {"inside a call",
         [](CLoadedModule& proxy, CPlayedModule& card) {
             card->SetWork("C_InitToken", [] {
                 usleep(600000); // meanwhile the proxy wants to ask for events
                 exit(0);
             });
             proxy->C_InitToken(1, nullptr, 0, nullptr);
         }},
    };
    const CProxyFolder folder(kBothModules);
    for (const auto& row : rows)
        EXPECT_EQ(0, RunInChild([&] {
                      CLoadedModule proxy(folder.GetModulePath());
                      g_functions = proxy.operator->();
                      CPlayedModule card(FIRST_MODULE);
                      card->SetSlots({{4, "Desk", "Card"}});
                      proxy->C_Initialize(nullptr);
                      row.end(proxy, card);
                      return 1;
                  }))
            << row.what;
}

TEST(Loading, BeginsAnewInAForkedChild)
{
    if (kHasAddressSanitizer || kHasThreadSanitizer)
        GTEST_SKIP() << "the sanitizers want no threads around a fork";
    CProxyHost proxy;
    proxy.first->SetSlots({{4, "Desk", "Card"}});
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));

    std::atomic<bool> stop{false};
    std::thread caller([&] { // is inside at most of the forks
        while (!stop)
            proxy.GetSlots(CK_TRUE);
    });
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(0, RunInChild([&] {
                      CK_ULONG count = 0;
                      if (proxy->C_GetSlotList(CK_TRUE, nullptr, &count) != CKR_OK || count != 0)
                          return 1;
                      if (proxy->C_Initialize(nullptr) != CKR_OK)
                          return 2;
                      if (proxy->C_GetSlotList(CK_TRUE, nullptr, &count) != CKR_OK || count != 1)
                          return 3;
                      return proxy->C_Finalize(nullptr) == CKR_OK ? 0 : 4;
                  }));
    stop = true;
    caller.join();
    EXPECT_EQ(1u, proxy.GetSlots(CK_TRUE).size());
}
