/*
 * Tests how C_Initialize and C_Finalize treat locking arguments, repeated calls, a channel that
 * fails to open, and threads that keep calling meanwhile. MakeArguments builds the arguments with
 * a chosen number of mutex callbacks. CProgramSettings writes a configuration for the running test
 * program and names it in the environment, which the module reads as it is loaded, so it has to
 * stand before the CScriptedHost. The host then gives access to the module's functions and to the
 * switches for played events and trouble.
 */
#include "tests/common/temporary_folder.h"
#include "tests/pkcs11/module/scripted_host.h"

#include <thread>
#include <unistd.h>

namespace {

// These callbacks lock nothing and just report success. What the tests vary is which of them are
// present.
CK_RV CreateMutex(void**) { return CKR_OK; }
CK_RV UseMutex(void*) { return CKR_OK; }

// Callbacks are filled in the order create, destroy, lock, unlock: 3 leaves out UnlockMutex, and 2
// leaves out both LockMutex and UnlockMutex. The braces set the remaining members to null.
CK_C_INITIALIZE_ARGS MakeArguments(int callbacks, CK_FLAGS flags)
{
    CK_C_INITIALIZE_ARGS args{};
    args.flags = flags;
    args.CreateMutex = callbacks > 0 ? CreateMutex : nullptr;
    args.DestroyMutex = callbacks > 1 ? UseMutex : nullptr;
    args.LockMutex = callbacks > 2 ? UseMutex : nullptr;
    args.UnlockMutex = callbacks > 3 ? UseMutex : nullptr;
    return args;
}

/// Settings with bits for this program, which modules that are loaded in this scope read.
class CProgramSettings
{
public:
    explicit CProgramSettings(const std::string& bits)
    {
        // Settings are keyed by the file name of the executable. A program called "tests" with the
        // bits 0x3 gets the line "tests = 0x3".
        const std::string program = std::filesystem::read_symlink("/proc/self/exe").filename();
        setenv("SCRIPTED_MODULE_CONFIG", m_folder.Write("module.cfg", program + " = " + bits + "\n").c_str(), 1);
    }
    // Runs before m_folder is destroyed, so the variable doesn't outlive the folder it points
    // into.
    ~CProgramSettings() { unsetenv("SCRIPTED_MODULE_CONFIG"); }

private:
    CTemporaryFolder m_folder;
};

} // namespace

// The answers without any settings for the program. A ban on threads is reported ahead of a
// locking problem: callbacks alone give CKR_CANT_LOCK, but with the ban added they give
// CKR_NEED_TO_CREATE_THREADS. The ban passes only in the NSS combination, with all four callbacks
// and system locks.
TEST(Initialize, AnswersTheArgumentsOfRealPrograms)
{
    const struct
    {
        const char* who;
        int callbacks;
        CK_FLAGS flags;
        CK_RV expected;
    } rows[] = {
        {"Java", 0, CKF_OS_LOCKING_OK, CKR_OK},
        {"single-threaded", 0, 0, CKR_OK},
        {"NSS", 4, CKF_OS_LOCKING_OK | CKF_LIBRARY_CANT_CREATE_OS_THREADS, CKR_OK},
        {"NSS, less one callback", 3, CKF_OS_LOCKING_OK | CKF_LIBRARY_CANT_CREATE_OS_THREADS,
         CKR_NEED_TO_CREATE_THREADS},
        {"callbacks only, and no threads", 4, CKF_LIBRARY_CANT_CREATE_OS_THREADS, CKR_NEED_TO_CREATE_THREADS},
        {"callbacks and system locks", 4, CKF_OS_LOCKING_OK, CKR_CANT_LOCK},
        {"half of the callbacks and system locks", 2, CKF_OS_LOCKING_OK, CKR_CANT_LOCK},
        {"callbacks only", 4, 0, CKR_CANT_LOCK},
        {"half of the callbacks", 2, 0, CKR_ARGUMENTS_BAD},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.who);
        // A new host for each row, because after an accepted row a second C_Initialize would
        // answer CKR_CRYPTOKI_ALREADY_INITIALIZED.
        CScriptedHost module;
        CK_C_INITIALIZE_ARGS args = MakeArguments(row.callbacks, row.flags);
        EXPECT_EQ(row.expected, module->C_Initialize(&args));
    }
}

TEST(Initialize, TakesWhatTheConfigurationAllowsTheProgram)
{
    const CProgramSettings settings("0x3");
    CScriptedHost module;

    // The same arguments give CKR_CANT_LOCK in the table above, where the program has no settings.
    CK_C_INITIALIZE_ARGS args = MakeArguments(4, CKF_OS_LOCKING_OK);
    EXPECT_EQ(CKR_OK, module->C_Initialize(&args));
    // The count is now 2. The first C_Finalize brings it to 1 and the slots remain, the second
    // ends the module, and the third finds nothing to end.
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr)) << "counted";
    EXPECT_EQ(1, module.GetTokenCount()) << "one card, one token";
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    EXPECT_EQ(1u, module.GetSlots(CK_TRUE).size()) << "still in use";
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_Finalize(nullptr));
}

// With 0x2 the ban on threads is accepted even without callbacks, but callbacks without system
// locks still fail, now with CKR_CANT_LOCK. The row with 0x1 shows that this bit doesn't lift the
// ban.
TEST(Initialize, LetsProgramsForbidThreadsOnlyWhenTheConfigurationSaysSo)
{
    constexpr CK_FLAGS kNoThreads = CKF_LIBRARY_CANT_CREATE_OS_THREADS;
    const struct
    {
        const char* who;
        const char* bits;
        int callbacks;
        CK_FLAGS flags;
        CK_RV expected;
    } rows[] = {
        {"half of the callbacks", "0x2", 2, kNoThreads | CKF_OS_LOCKING_OK, CKR_OK},
        {"no callbacks", "0x2", 0, kNoThreads, CKR_OK},
        {"callbacks only", "0x2", 4, kNoThreads, CKR_CANT_LOCK},
        {"the other bit", "0x1", 0, kNoThreads, CKR_NEED_TO_CREATE_THREADS},
    };
    for (const auto& row : rows) {
        // Declared before the host, and so destroyed after it: the variable is set for as long as
        // the module is loaded.
        const CProgramSettings settings(row.bits);
        CScriptedHost module;
        CK_C_INITIALIZE_ARGS args = MakeArguments(row.callbacks, row.flags);
        EXPECT_EQ(row.expected, module->C_Initialize(&args)) << row.who;
    }
}

TEST(Initialize, OpensOneChannelHoweverOftenItIsCalled)
{
    const CProgramSettings settings("0x1");
    CScriptedHost module;
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    module.SetTrouble(TOKEN_TROUBLE_CHANNEL_FAILS); // A further channel would not open.
    // CKR_OK proves that no second channel was opened, since the trouble would have made that
    // fail.
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    // One of the two calls is still open after the C_Finalize, so g_channel must still be set for
    // this event to arrive.
    module.Play(kFirstReader, EVT_CHANNEL_CARD_REMOVED);
    EXPECT_EQ(0, module.TakeEvent()) << "the first channel still reports";
}

TEST(Initialize, IsRefusedTwiceAndWorksAgainAfterFinalize)
{
    CScriptedHost module;
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_ALREADY_INITIALIZED, module->C_Initialize(nullptr));
    // Any pointer but null is refused here. The refusal leaves the module initialized, as the next
    // call shows.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, module->C_Finalize(&module));
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    EXPECT_EQ(0, module.GetTokenCount());
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    EXPECT_EQ(std::vector<CK_SLOT_ID>{0}, module.GetSlots(CK_TRUE)) << "slots are numbered from 0 again";
}

TEST(Initialize, ForgetsWhatAChannelHasReportedThatDoesNotOpen)
{
    CScriptedHost module;
    module.SetTrouble(TOKEN_TROUBLE_CHANNEL_FAILS);
    // The scripted channel has reported its reader and card by the time it fails, so a token may
    // exist already. The count of 0 shows that it was destroyed, and the slot list further down
    // that no old slot has kept the number 0.
    EXPECT_EQ(CKR_GENERAL_ERROR, module->C_Initialize(nullptr));
    EXPECT_EQ(0, module.GetTokenCount());

    module.SetTrouble(TOKEN_TROUBLE_NONE);
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    EXPECT_EQ(std::vector<CK_SLOT_ID>{0}, module.GetSlots(CK_TRUE));
}

// Thread 0 blocks in the wait for events while the other five open, query and close sessions in
// slot 0. Their results are not checked, because a card or module that has just gone makes
// refusals legitimate. What counts is that nothing crashes or hangs and that each restart
// succeeds.
TEST(Initialize, ServesEveryoneWhileReadersComeAndTheModuleGoes)
{
    CScriptedHost module;
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; ++i)
        threads.emplace_back([&, i] {
            while (!stop) {
                CK_SLOT_ID slot = 0;
                CK_SESSION_HANDLE session = 0;
                CK_SESSION_INFO info;
                if (i == 0)
                    module->C_WaitForSlotEvent(0, &slot, nullptr);
                else if (module->C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session) == CKR_OK) {
                    module->C_GetSessionInfo(session, &info);
                    module->C_CloseSession(session);
                }
            }
        });
    // The monitor is one thread, and gone when C_Finalize returns: so both are played here.
    for (int i = 0; i < 300; ++i) {
        module.Play(kFirstReader, EVT_CHANNEL_CARD_REMOVED);
        module.Play(kSecondReader, EVT_CHANNEL_READER_CONNECTED);
        module.Play(kFirstReader, EVT_CHANNEL_CARD_INSERTED);
        // Every tenth round restarts the module, beginning with round 0, which makes 30 restarts
        // under load.
        if (i % 10 == 0) {
            EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
            EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
        }
    }
    // Set before the last C_Finalize, which wakes thread 0 from its wait, so that the thread then
    // finds the flag and leaves. Joining before C_Finalize could hang on that wait.
    stop = true;
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    for (std::thread& thread : threads)
        thread.join();
}
