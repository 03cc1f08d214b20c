/// A dock that is taken off a laptop and put back while a program is busy with the card in the laptop's own reader. Its
/// two readers come back with each other's names.
#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"
#include "tests/reader/reader_test.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/session.h"

#include <future>
#include <set>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// Another maker's card, which remembers how often anybody has wanted something of it.
class ForeignCard : public EchoCard
{
public:
    void power(bool on) override
    {
        uses += on;
        EchoCard::power(on);
    }
    std::atomic<int> uses{0};

protected:
    Bytes answer(const Bytes& command) override
    {
        ++uses;
        return EchoCard::answer(command);
    }
};

/// The slots that have one, by the first words of their readers' names.
std::map<std::string, CK_SLOT_ID> findTokens(const CLoadedModule& module)
{
    std::map<std::string, CK_SLOT_ID> tokens;
    for (const CK_SLOT_ID slot : module.GetSlots(CK_TRUE)) {
        CK_SLOT_INFO info{};
        EXPECT_EQ(CKR_OK, module->C_GetSlotInfo(slot, &info));
        const std::string name(std::begin(info.slotDescription), std::end(info.slotDescription));
        tokens[name.substr(0, name.find(' '))] = slot;
    }
    return tokens;
}

void expectTokens(const CLoadedModule& module, const std::set<std::string>& expected)
{
    std::set<std::string> found;
    for (int i = 0; i < 100 && found != expected; ++i) {
        std::this_thread::sleep_for(50ms);
        found.clear();
        for (const auto& [reader, slot] : findTokens(module))
            found.insert(reader);
    }
    EXPECT_EQ(expected, found);
}

bool takeEvents(const CLoadedModule& module, CK_SLOT_ID wanted)
{
    bool found = false;
    for (CK_SLOT_ID slot = 0; module->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) == CKR_OK;)
        found = found || slot == wanted;
    return found;
}

} // namespace

TEST(Dock, ShowsTheCardsThatHaveComeBackWhileTheProgramWasBusy)
{
    const CInstallation installation;
    IasProfile lxProfile, t0Profile;
    lxProfile.edition = IasEdition::LX;
    t0Profile.t0 = true; // with another ATR than the card that stays in the laptop
    IasCard k{IasProfile()}, otherK{IasProfile()}, t0K(t0Profile), lx(lxProfile);
    EidCard eid{EidProfile()}, otherEid{EidProfile()};
    const struct
    {
        const char* module;
        SimulatedCard &laptop, &left, &right;
        std::set<std::string> before, after; // the readers with a token
        bool isByHand = false; // The cards are put in later than the readers, and the service counts them.
    } rows[] = {
        {"libtalvokcm11.so", k, otherK, eid, {"Laptop", "Left"}, {"Laptop", "Right"}},
        {"libtalvokcm11.so", k, t0K, eid, {"Laptop", "Left"}, {"Laptop", "Right"}},
        {"libtalvokcm11.so", k, otherK, eid, {"Laptop", "Left"}, {"Laptop", "Right"}, true},
        {"libtalvocm11.so", eid, otherEid, k, {"Laptop", "Left"}, {"Laptop", "Right"}},
        // Two modules, whose cards have the same ATR.
        {"libtalvoproxyp11.so", k, otherK, lx, {"Laptop", "Left", "Right"}, {"Laptop", "Left", "Right"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.module);
        PcscService service({"Laptop", "Left", "Right", "Desk"});
        const std::string laptopReader = service.plug("Laptop");
        for (const char* reader : {"Left", "Right", "Desk"})
            service.plug(reader);
        ForeignCard foreign;
        CardPlug laptop(row.laptop), left(row.left), right(row.right), desk(foreign);
        const auto putIn = [&](const std::map<std::string, CardPlug*>& cards) {
            if (!row.isByHand)
                return service.sleep(0ms, cards);
            for (const auto& [reader, card] : cards)
                service.insert(*card, reader);
        };
        putIn({{"Laptop", &laptop}, {"Left", &left}, {"Right", &right}, {"Desk", &desk}});

        const CLoadedModule module(std::string("/usr/local/lib/") + row.module);
        ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
        expectTokens(module, row.before);
        const CK_SLOT_ID laptopSlot = findTokens(module)["Laptop"];
        const Session session(module.GetFunctions(), laptopSlot);
        takeEvents(module, laptopSlot);
        const int foreignUses = foreign.uses;

        COtherProgram other(laptopReader);
        other.Begin();
        auto login = std::async(std::launch::async, [&] { return session.login(); }); // waits for the other program
        std::this_thread::sleep_for(100ms);
        service.unplug("Left");
        std::this_thread::sleep_for(100ms); // The module wants to report that.
        if (row.isByHand) {
            service.unplug("Right");
            service.plug("Left");
            service.plug("Right");
        }
        putIn({{"Left", &right}, {"Right", &left}});
        other.End();
        EXPECT_EQ(CKR_OK, login.get());
        expectTokens(module, row.after);

        std::this_thread::sleep_for(1100ms); // The module looks once a second.
        EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
        EXPECT_FALSE(takeEvents(module, laptopSlot));
        EXPECT_EQ(foreignUses, foreign.uses);
        EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    }
}
