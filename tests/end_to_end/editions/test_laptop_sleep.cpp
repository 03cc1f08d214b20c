/// The card after a laptop's sleep. systemd stops the users' programs before it, and lets them go on after the PC/SC
/// service, when the reader has been away and is back.
#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/child_process.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/session.h"

#include <csignal>
#include <thread>

using namespace std::chrono_literals;

namespace {

CK_UTF8CHAR g_pin[] = {'1', '2', '3', '4'};

/// In a new session, as soon as a card lets it.
CK_SESSION_HANDLE LogIn(const CLoadedModule& module)
{
    for (CK_SESSION_HANDLE session = 0;;) {
        for (const CK_SLOT_ID slot : module.GetSlots(CK_TRUE))
            if (module->C_OpenSession(slot, kReadWrite, nullptr, nullptr, &session) == CKR_OK &&
                module->C_Login(session, CKU_USER, g_pin, sizeof g_pin) == CKR_OK)
                return session;
        CK_SLOT_ID changed = 0;
        EXPECT_EQ(CKR_OK, module->C_WaitForSlotEvent(0, &changed, nullptr));
    }
}

/// A program that is logged in during the sleep.
int SleepLoggedIn(const char* path)
{
    const CLoadedModule module(path);
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    const CK_SESSION_HANDLE session = LogIn(module);
    raise(SIGSTOP);

    EXPECT_NE(CKR_OK, module->C_SetPIN(session, g_pin, sizeof g_pin, g_pin, sizeof g_pin));
    LogIn(module);
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    return testing::Test::HasFailure();
}

} // namespace

TEST(LaptopSleep, LeavesTheCardToAProgramThatGoesOn)
{
    const CInstallation installation;
    PcscService service;
    service.plug();
    IasCard card{IasProfile()};
    EidCard olderCard{EidProfile()};
    const struct
    {
        const char* module;
        SimulatedCard& card;
    } rows[] = {
        {"/usr/local/lib/libtalvokcm11.so", card},
        {"/usr/local/lib/libtalvocm11.so", olderCard},
        {"/usr/local/lib/libtalvoproxyp11.so", card},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.module);
        const pid_t program = fork(); // before the card has a thread
        if (program == 0) {
            alarm(60);
            _exit(SleepLoggedIn(row.module));
        }
        CardPlug plug(row.card);
        service.insert(plug);
        int status = 0;
        waitpid(program, &status, WUNTRACED);
        ASSERT_TRUE(WIFSTOPPED(status));
        service.replug(plug);
        std::this_thread::sleep_for(300ms);
        kill(program, SIGCONT);
        waitpid(program, &status, 0);
        EXPECT_EQ(0, status);
    }
}
