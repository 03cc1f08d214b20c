// What hosts do to a module besides calling it.

#include "tests/pkcs11/module/scripted_host.h"

#include <cstdio>
#include <fstream>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#ifdef __has_feature
constexpr bool kHasAddressSanitizer = __has_feature(address_sanitizer);
#else
constexpr bool kHasAddressSanitizer = false;
#endif

namespace {

std::string RunCommand(const std::string& command)
{
    std::string output;
    FILE* pipe = popen(command.c_str(), "r");
    char part[4096];
    while (size_t length = fread(part, 1, sizeof part, pipe))
        output.append(part, length);
    pclose(pipe);
    return output;
}

/// What the work returns in a child process; -1 when the child doesn't end by itself.
template <typename Work>
int RunInChild(const Work& work)
{
    pid_t child = fork();
    if (child == 0) {
        alarm(20);
        _exit(work());
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

} // namespace

TEST(Module, ExportsTheFunctionsOfPkcs11AndNothingElse)
{
    std::set<std::string> expected{"V0.1"};
#define P11_FUNCTION(name, group) expected.insert(#name "@@V0.1");
#include "pkcs11/function_table.def"
#undef P11_FUNCTION

    std::set<std::string> exported;
    std::istringstream symbols(RunCommand("nm -D --defined-only " CARD_MODULE));
    for (std::string address, kind, name; symbols >> address >> kind >> name;)
        exported.insert(name);
    EXPECT_EQ(expected, exported);
}

TEST(Module, LeavesTheProcessWhenItIsUnloaded)
{
    for (int i = 0; i < 100; ++i) {
        CScriptedHost module;
        if (i % 2 == 0) {
            ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
        }
        module.Unload();
        ASSERT_EQ(nullptr, dlopen(SCRIPTED_MODULE, RTLD_NOW | RTLD_NOLOAD)) << "round " << i;
    }
}

TEST(Module, AnswersBeforeItIsInitialized)
{
    CScriptedHost module;
    CK_ULONG count = 0;
    CK_SLOT_ID slot = 0;
    EXPECT_EQ(CKR_ARGUMENTS_BAD, module->C_GetFunctionList(nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_GetSlotList(CK_FALSE, nullptr, &count));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_Logout(1));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_WaitForSlotEvent(0, &slot, nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_Finalize(nullptr));
}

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

    EXPECT_EQ(1u, module.GetSlots(CK_TRUE).size());
}

TEST(Module, LogsWhatItsConfigurationAsksFor)
{
    char folder[] = "/tmp/module_log_XXXXXX";
    ASSERT_NE(nullptr, mkdtemp(folder));
    const std::string config = std::string(folder) + "/module.cfg";
    const std::string log = std::string(folder) + "/module.log";
    std::ofstream(config) << "LogP11=file:" << log << "(0x40)\n";
    setenv("SCRIPTED_MODULE_CONFIG", config.c_str(), 1);
    {
        CScriptedHost module;
        module->C_Logout(0x10001);
        module->C_WaitForSlotEvent(CKF_DONT_BLOCK, nullptr, nullptr);
    }
    unsetenv("SCRIPTED_MODULE_CONFIG");

    std::stringstream written;
    written << std::ifstream(log).rdbuf();
    const std::string text = written.str();
    EXPECT_NE(std::string::npos, text.find("scriptedp11 v.1.0 - DLL_PROCESS_ATTACH\n"));
    EXPECT_NE(std::string::npos, text.find(" >>       : C_Logout(0x00010001)\n"));
    EXPECT_NE(std::string::npos, text.find(" <<       : C_Logout( 0x00000190 ) [ CKR_CRYPTOKI_NOT_INITIALIZED ]\n"));
    EXPECT_EQ(std::string::npos, text.find("SlotId = ")) << "debug lines are off";
    EXPECT_NE(std::string::npos, text.find("scriptedp11 - DLL_PROCESS_DETACH\n"));
    RunCommand(std::string("rm -r ") + folder);
}
