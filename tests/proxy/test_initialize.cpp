#include "proxy/proxy.h"

#include "tests/pkcs11/recording_log.h"
#include "tests/proxy/proxy_host.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace {

int CountCalls(const CPlayedModule& module, const char* function)
{
    const std::vector<fake_call> calls = module->TakeCalls();
    return static_cast<int>(
        std::count_if(calls.begin(), calls.end(), [&](const fake_call& call) { return call.function == function; }));
}

/// Each line stands in the text, in this order.
void ExpectLines(const std::string& text, std::initializer_list<std::string> lines)
{
    size_t at = 0;
    for (const std::string& line : lines) {
        const size_t found = text.find(line + "\n", at);
        ASSERT_NE(std::string::npos, found) << line << "\nis not in\n" << text.substr(at);
        at = found + line.size();
    }
}

} // namespace

TEST(Initialize, LoadsEachModuleOnce)
{
    CProxyHost proxy("Module3=" FIRST_MODULE "\nModule7=" FIRST_MODULE "\n");
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ(1, CountCalls(proxy.first, "C_Initialize"));
    EXPECT_EQ(0, CountCalls(proxy.second, "C_Initialize"));

    // Another library of the program does it again, while the proxy polls.
    proxy.Configure("Module1=" SECOND_MODULE "\n");
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ(0, CountCalls(proxy.first, "C_Initialize"));
    EXPECT_EQ(1, CountCalls(proxy.second, "C_Initialize"));

    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    EXPECT_EQ(1, CountCalls(proxy.first, "C_Finalize"));
    EXPECT_EQ(1, CountCalls(proxy.second, "C_Finalize"));
    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
}

TEST(Initialize, LeavesAModuleToWhoeverHasInitializedItBefore)
{
    CProxyHost proxy;
    proxy.first->SetResult("C_Initialize", CKR_CRYPTOKI_ALREADY_INITIALIZED);
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    EXPECT_EQ(0, CountCalls(proxy.first, "C_Finalize"));
    EXPECT_EQ(1, CountCalls(proxy.second, "C_Finalize"));
}

TEST(Initialize, WorksAgainWhenAFinalizingThreadWasCancelled)
{
    std::atomic<bool> isInside{false};
    CProxyHost proxy;
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    proxy.first->SetWork("C_Finalize", [&] {
        isInside = true;
        usleep(100000);
    });
    std::thread finalizing([&] { proxy->C_Finalize(nullptr); });
    while (!isInside)
        usleep(1000);
    pthread_cancel(finalizing.native_handle());
    finalizing.join();
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
}

TEST(Initialize, ReportsTheFirstModuleThatFails)
{
    const struct
    {
        const char* function;
        CK_RV answer;
        CK_RV expected;
        size_t slots;
    } rows[] = {
        {"C_Initialize", CKR_GENERAL_ERROR, CKR_GENERAL_ERROR, 1},
        {"C_Initialize", CKR_CRYPTOKI_ALREADY_INITIALIZED, CKR_OK, 1},
        {"C_GetSlotList", CKR_DEVICE_ERROR, CKR_DEVICE_ERROR, 1},
        {"C_GetSlotInfo", CKR_DEVICE_ERROR, CKR_DEVICE_ERROR, 1},
        {"C_GetTokenInfo", CKR_DEVICE_ERROR, CKR_OK, 2},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.function);
        CProxyHost proxy;
        proxy.first->SetSlots({{0, "Desk", "One"}});
        proxy.second->SetSlots({{0, "Wall", "Two"}});
        proxy.first->SetResult(row.function, row.answer);
        EXPECT_EQ(row.expected, proxy->C_Initialize(nullptr));
        // The first token got the first id.
        CK_SESSION_HANDLE session = 0;
        EXPECT_EQ(CKR_OK, proxy->C_OpenSession(1, CKF_SERIAL_SESSION, nullptr, nullptr, &session));
        EXPECT_EQ(row.slots == 2 ? CKR_OK : CKR_SLOT_ID_INVALID,
                  proxy->C_OpenSession(2, CKF_SERIAL_SESSION, nullptr, nullptr, &session));
        EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
        EXPECT_TRUE(proxy.GetSlots(CK_FALSE).empty());
    }
}

TEST(Initialize, LetsNoModuleWaitForASlowOne)
{
    // The first one is there under another name, too, but nobody calls one library from two threads.
    CProxyHost proxy(std::string(kBothModules) + "Module3=/." FIRST_MODULE "\n");
    std::atomic<int> inFirst{0};
    std::atomic<bool> isSecondDone{false};
    proxy.first->SetWork("C_Initialize", [&] {
        EXPECT_EQ(1, ++inFirst);
        for (int i = 0; i < 10000 && !isSecondDone; ++i)
            usleep(1000);
        EXPECT_TRUE(isSecondDone);
        usleep(10000);
        --inFirst;
    });
    proxy.second->SetWork("C_Initialize", [&] { isSecondDone = true; });
    proxy.first->SetResult("C_Initialize", CKR_DEVICE_ERROR);
    proxy.second->SetResult("C_Initialize", CKR_GENERAL_ERROR);
    EXPECT_EQ(CKR_DEVICE_ERROR, proxy->C_Initialize(nullptr)) << "the first in the list, not in time";
    EXPECT_EQ(2, CountCalls(proxy.first, "C_Initialize"));
}

TEST(Initialize, GetsByWithoutNewThreads)
{
    CProxyHost proxy;
    std::vector<std::thread::id> callers;
    for (const CPlayedModule* module : {&proxy.first, &proxy.second})
        (*module)->SetWork("C_Initialize", [&] { callers.push_back(std::this_thread::get_id()); });

    pthread_attr_t usual;
    pthread_attr_t tooLarge;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&tooLarge);
    pthread_attr_setstacksize(&tooLarge, size_t{1} << 50);
    pthread_setattr_default_np(&tooLarge);
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    pthread_setattr_default_np(&usual);
    EXPECT_EQ(std::vector(2, std::this_thread::get_id()), callers);
}

TEST(Initialize, TellsInTheLogWhatItDoes)
{
    CTemporaryFolder folder;
    std::filesystem::copy(SECOND_MODULE, folder.GetPath("unsigned.so"));
    const std::string config =
        folder.Write("p.cfg", "Module2=unsigned.so\nModule5=" FIRST_MODULE "\nModule6=" SECOND_MODULE "\n");
    CPlayedModule first(FIRST_MODULE);
    first->SetSlots({{4, "Desk", ""}, {5, "Wall", "Card"}});

    CRecordingLog log;
    CProxy proxy({folder.GetPath("."), "p"});
    {
        CTMutexLocker lock(proxy.GetMutex());
        proxy.Initialize(nullptr);
        proxy.Finalize(nullptr);
    }
    std::string text = log.GetText();
    for (size_t at = 0; (at = text.find("\n ", at)) != text.npos;)
        text.erase(at + 1, 1);
    const std::string name = GetFileName(FIRST_MODULE);
    ExpectLines(text, {
                          "Config : '" + folder.GetPath("./p.cfg") + "'",
                          "Module signature file : " + folder.GetPath("./unsigned.so.psig"),
                          "Signature data read operation failed!",
                          "VerifyModuleSignature( 0x00000020 ) [ CKR_DATA_INVALID ]",
                          "[5] -> " FIRST_MODULE,
                          "CP11Module::Load( 0x00000000 ) [ CKR_OK ]",
                          "Module : " + name,
                          "CP11Module::C_Initialize((nil))",
                          "CP11Module::C_Initialize( 0x00000000 ) [ CKR_OK ]",
                          "Module : " + std::string(GetFileName(SECOND_MODULE)),
                          "CP11Module::C_Initialize((nil))",
                          "SlotId [1] -> ( " + name + " [5] )",
                          "SlotId [2] -> ( empty )",
                          "Slot monitor started.",
                          ">> Slot monitor",
                          "Slot monitor finished.",
                          "<< Stop monitor",
                          ">> Finalize",
                          "CP11Module::C_Finalize( 0x00000000 ) [ CKR_OK ]",
                          ">> Unload",
                          "CP11Module::Unload( 0x00000000 ) [ CKR_OK ]",
                          "<< Stop monitor check",
                      });
    EXPECT_EQ(std::string::npos, text.find("\n[2] ->"));
}
