// What hosts do to a module besides calling it.

#include "tests/common/temporary_folder.h"
#include "tests/pkcs11/module/scripted_host.h"
#include "tests/support/child_process.h"
#include "tests/support/exported_names.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <thread>

TEST(Module, ExportsTheFunctionsOfPkcs11AndNothingElse)
{
    // The card module is examined here, since the scripted one also exports the functions that
    // tests play with.
    EXPECT_EQ(GetStandardNames(), GetExportedNames(CARD_MODULE));
}

// Even rounds unload an initialized module without calling C_Finalize, odd rounds one that was
// just loaded. Both have to leave nothing behind that keeps the library in memory.
TEST(Module, LeavesTheProcessWhenItIsUnloaded)
{
    for (int i = 0; i < 100; ++i) {
        CScriptedHost module;
        if (i % 2 == 0) {
            ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
        }
        module.Unload();
        // RTLD_NOLOAD loads nothing and returns a handle just when the library is still resident,
        // so null means that it is really gone.
        ASSERT_EQ(nullptr, dlopen(SCRIPTED_MODULE, RTLD_NOW | RTLD_NOLOAD)) << "round " << i;
    }
}

// Unloading takes the code away, so a thread still inside the module would return into unmapped
// memory. Each row brings four threads into a different kind of call, in a child process where a
// crash shows as a failed row instead of ending the whole test program.
TEST(Module, LetsThreadsOutBeforeItIsUnloaded)
{
    const struct
    {
        const char* where;
        void (*call)(CK_FUNCTION_LIST* module);
    } rows[] = {
        {"waiting for an event",
         [](CK_FUNCTION_LIST* module) {
             CK_SLOT_ID slot;
             module->C_WaitForSlotEvent(0, &slot, nullptr);
         }},
        {"queueing behind a long call",
         [](CK_FUNCTION_LIST* module) {
             CK_SESSION_HANDLE session;
             module->C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
         }},
    };
    for (const auto& row : rows)
        EXPECT_EQ(0, RunInChild([&] {
                      CScriptedHost module;
                      module->C_Initialize(nullptr);
                      module.SetTrouble(TOKEN_TROUBLE_SLOW_SESSIONS);
                      std::vector<std::thread> threads;
                      // The threads get the bare function list and not the host, which is being
                      // unloaded while they are inside.
                      for (int i = 0; i < 4; ++i)
                          threads.emplace_back(row.call, module.operator->());
                      // Half of the 100 ms that one C_OpenSession takes: the threads have had time
                      // to enter, and the first slow call is not over yet.
                      usleep(50000);
                      module.Unload();
                      for (std::thread& thread : threads)
                          thread.join();
                      return 0;
                  }))
            << row.where;
}

// The signal handler calls exit on the very thread that is inside C_WaitForSlotEvent. That call
// can never return, so a cleanup that waits for all calls to leave would wait forever.
TEST(Module, DoesNotHoldUpAProgramThatEndsInsideACall)
{
    if (kHasThreadSanitizer)
        GTEST_SKIP() << "it forbids what such programs do";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(0, RunInChild([] {
                  CScriptedHost module;
                  module->C_Initialize(nullptr);
                  signal(SIGALRM, [](int) { exit(0); }); // as programs do on Ctrl-C
                  // 50 ms, counted in microseconds. The whole run must stay below one second.
                  ualarm(50000, 0);
                  CK_SLOT_ID slot;
                  module->C_WaitForSlotEvent(0, &slot, nullptr);
                  // Reached if the wait returns by itself. The expected 0 comes from the exit in
                  // the handler.
                  return 1;
              }));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST(Module, AnswersBeforeItIsInitialized)
{
    CScriptedHost module;
    CK_ULONG count = 0;
    CK_SLOT_ID slot = 0;
    // C_GetFunctionList checks its argument without needing C_Initialize. The other functions
    // below report the missing initialization.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, module->C_GetFunctionList(nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_GetSlotList(CK_FALSE, nullptr, &count));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_Logout(1));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_WaitForSlotEvent(0, &slot, nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_Finalize(nullptr));
}

// A fork copies the memory but just the calling thread. The child must see an uninitialized module
// and be able to start it, even if a lock was held at that moment by a thread that doesn't exist
// in the child.
TEST(Module, BeginsAnewInAForkedChild)
{
    CScriptedHost module;
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));

    // Another thread is in a call, and so holds the locks, at most of the forks. The allocator of the address sanitizer
    // does not stand that.
    std::atomic<bool> stop{kHasAddressSanitizer};
    std::thread caller([&] {
        CK_SLOT_INFO info;
        while (!stop)
            module->C_GetSlotInfo(0, &info);
    });
    // Whether a fork meets a held lock is a matter of chance, hence 20 attempts. The child's
    // results 1 to 4 tell which step went wrong.
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(0, RunInChild([&] {
                      CK_ULONG count = 0;
                      if (module->C_GetSlotList(CK_TRUE, nullptr, &count) != CKR_CRYPTOKI_NOT_INITIALIZED)
                          return 1;
                      if (module->C_Initialize(nullptr) != CKR_OK)
                          return 2;
                      if (module->C_GetSlotList(CK_TRUE, nullptr, &count) != CKR_OK || count != 1)
                          return 3;
                      return module->C_Finalize(nullptr) == CKR_OK ? 0 : 4;
                  }));
    stop = true;
    caller.join();

    // The children initialized and finalized copies of their own, so the parent still has its slot
    // and card.
    EXPECT_EQ(1u, module.GetSlots(CK_TRUE).size());
}

TEST(Module, LogsWhatItsConfigurationAsksFor)
{
    CTemporaryFolder folder;
    const std::string target = "LogP11=file:" + folder.GetPath("module.log") + "(0x40)\n";
    setenv("SCRIPTED_MODULE_CONFIG", folder.Write("module.cfg", target).c_str(), 1);
    {
        // The inner scope unloads the module before the log is read. Otherwise the line for
        // DLL_PROCESS_DETACH would be missing.
        CScriptedHost module;
        module->C_Logout(0x10001);
        module->C_Initialize(nullptr);
        // A poll that finds no event. Its CKR_NO_EVENT must not show up in the log.
        module.TakeEvent();
        // The null slot pointer is refused with CKR_ARGUMENTS_BAD, so this call doesn't block
        // although it lacks CKF_DONT_BLOCK.
        module->C_WaitForSlotEvent(0, nullptr, nullptr);
        // This reader was never connected here, and the card removal for it is what brings the
        // exception line from OnChannelEvent.
        module.Play(kSecondReader, EVT_CHANNEL_CARD_REMOVED);
    }
    unsetenv("SCRIPTED_MODULE_CONFIG");

    const std::string text = folder.Read("module.log");
    for (const char* line : {
             " INFO     : scriptedp11 v.1.0 - DLL_PROCESS_ATTACH\n",
             " >>       : C_Logout(0x00010001)\n",
             " <<       : C_Logout( 0x00000190 ) [ CKR_CRYPTOKI_NOT_INITIALIZED ]\n",
             " ERROR    : C_WaitForSlotEvent( 0x00000007 ) [ CKR_ARGUMENTS_BAD ]\n",
             " <<       : C_WaitForSlotEvent( 0x00000007 ) [ CKR_ARGUMENTS_BAD ]\n",
             " EXCEPTION:  CP11Manager::OnChannelEvent( )\n",
             " INFO     : scriptedp11 - DLL_PROCESS_DETACH\n",
         })
        EXPECT_NE(std::string::npos, text.find(line)) << line;
    EXPECT_EQ(std::string::npos, text.find("CKR_NO_EVENT")) << "polls are silent";
    EXPECT_EQ(std::string::npos, text.find("SlotId = ")) << "debug lines are off";
}
