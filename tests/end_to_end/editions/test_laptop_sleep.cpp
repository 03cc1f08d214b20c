/// Cards after a laptop's sleep, during which their readers have been away. systemd stops the users' programs before
/// the sleep, and lets them go on after the PC/SC service; without it they go on at the same time.
#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/child_process.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/session.h"

#include <algorithm>
#include <csignal>
#include <sys/eventfd.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto kSleep = 2500ms;

IasProfile profileOf(IasEdition edition)
{
    IasProfile profile;
    profile.edition = edition;
    return profile;
}

/// One for each card module.
struct Cards
{
    IasCard k{profileOf(IasEdition::K)}, lx{profileOf(IasEdition::LX)}, ks{profileOf(IasEdition::KS)};
    EidCard eid{EidProfile()};
    CardPlug plugs[4]{CardPlug(k), CardPlug(lx), CardPlug(ks), CardPlug(eid)};
};

bool waitUntil(const std::function<bool()>& condition)
{
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (!condition() && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(5ms);
    return condition();
}

/// As soon as there are so many.
std::vector<Session> logInToCards(const CLoadedModule& module, size_t count)
{
    EXPECT_TRUE(waitUntil([&] { return module.GetSlots(CK_TRUE).size() == count; }));
    std::vector<Session> sessions;
    for (const CK_SLOT_ID slot : module.GetSlots(CK_TRUE)) {
        sessions.emplace_back(module.GetFunctions(), slot);
        EXPECT_EQ(CKR_OK, sessions.back().login());
    }
    return sessions;
}

/// A program that is stopped twice while it is logged in. Only the second time the readers are away, and have changed
/// their cards. Afterwards it asks for its sessions before it uses a card, as NSS does.
int sleepLoggedIn(const std::string& path, size_t cardCount)
{
    const CLoadedModule module(path);
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    const std::vector<Session> sessions = logInToCards(module, cardCount);
    const auto countOpen = [&] {
        return std::count_if(sessions.begin(), sessions.end(), [&](const Session& session) {
            CK_SESSION_INFO info;
            return module->C_GetSessionInfo(session, &info) == CKR_OK;
        });
    };

    CK_SLOT_ID slot = 0;
    while (module->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) == CKR_OK) {
    }

    raise(SIGSTOP);
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(cardCount, countOpen());
    EXPECT_EQ(CKR_NO_EVENT, module->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr));

    raise(SIGSTOP);
    EXPECT_TRUE(waitUntil([&] { return countOpen() == 0; }));
    logInToCards(module, cardCount);
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    return testing::Test::HasFailure();
}

void sleepWithAllModules(bool stopsPrograms)
{
    const CInstallation installation;
    const std::string readers[] = {"First", "Second", "Third", "Fourth"};
    PcscService service({std::begin(readers), std::end(readers)});
    const int start = eventfd(0, EFD_SEMAPHORE);
    std::vector<pid_t> programs;
    for (const std::string module : {"kcm", "lxcm", "kscm", "cm", "proxyp"}) {
        programs.push_back(fork()); // before the cards have threads
        if (programs.back() == 0) {
            alarm(120);
            eventfd_t ready;
            eventfd_read(start, &ready);
            _exit(sleepLoggedIn("/usr/local/lib/libtalvo" + module + "11.so", module == "proxyp" ? 4 : 1));
        }
    }
    const auto signalAll = [&](int signal) {
        for (const pid_t program : programs)
            kill(program, signal);
    };
    const auto waitForAll = [&] {
        for (const pid_t program : programs) {
            int status = 0;
            waitpid(program, &status, WUNTRACED);
            EXPECT_TRUE(WIFSTOPPED(status) || status == 0) << status;
        }
    };

    Cards before, after;
    std::map<std::string, CardPlug*> cardsBefore, cardsAfter;
    for (size_t i = 0; i < std::size(readers); ++i) {
        service.plug(readers[i]);
        cardsBefore[readers[i]] = &before.plugs[i];
        cardsAfter[readers[i]] = &after.plugs[(i + 1) % std::size(readers)];
    }
    service.sleep(0ms, cardsBefore);
    eventfd_write(start, programs.size());
    waitForAll();

    service.sleep(kSleep, {});
    signalAll(SIGCONT);
    waitForAll();

    if (!stopsPrograms)
        signalAll(SIGCONT);
    service.sleep(kSleep, cardsAfter);
    signalAll(SIGCONT);
    waitForAll();
}

} // namespace

TEST(LaptopSleep, EndsTheLoginsToCardsThatWereAwayAndShowsTheNewOnes) { sleepWithAllModules(true); }

TEST(LaptopSleep, DoesTheSameToProgramsThatAreNotStopped) { sleepWithAllModules(false); }
