#include "tests/token/fixture/two_programs.h"
#include "tests/token_ias/fixture/test_module.h"

namespace {

/// For a reset by another program that dies: the applet that is selected then denies that the card has the file.
void denyFilesOfUnselectedApplet(const Bytes& command, Bytes& answer)
{
    if (command[1] == 0xA4 && answer == Bytes{0x6D, 0x00})
        answer = {0x6A, 0x82};
}

} // namespace

TEST(TwoPrograms, UndoNothingOfEachOther) { expectNoChangeIsUndone<TestModule>(ModuleSetup()); }

TEST(TwoPrograms, CanBothStoreData)
{
    TestModule module;
    expectBothCanStoreData(module);
}

TEST(TwoPrograms, GiveTheNumbersOfDataObjectsBack)
{
    TestModule module;
    expectDataNumbersReturn(module);
}

TEST(TwoPrograms, KeepPublicDataPublic)
{
    TestModule module;
    expectPublicDataStaysPublic(module);
}

TEST(TwoPrograms, ShowNoDataThatTheOtherHasDestroyed)
{
    TestModule module;
    expectDestroyedDataIsGone(module);
}

TEST(TwoPrograms, DestroyNoDataOfEachOtherByAnOldHandle)
{
    TestModule module;
    expectHandlesNameOnlyTheirOwnData(module);
}

TEST(TwoPrograms, DestroyNoDataThatTheyHaveNotRead)
{
    TestModule module;
    expectUnreadDataIsNotDestroyed(module);
}

TEST(TwoPrograms, SeeEachOthersChangesInNewSessions) { expectNewSessionsSeeTheCardAsItIs<TestModule>(ModuleSetup()); }

TEST(TwoPrograms, SeeInNewSessionsWhatAFailedChangeHasLeft)
{
    constexpr int kUpdateBinary = 0xD6;
    const ModuleSetup setup;
    TestModule module(setup);
    addObjectsToChange(module.openAsUser());
    CK_SLOT_ID reader = 0;
    for (const Change& change : changesOfOneProgram()) {
        const auto changeWhatIsKnown = [&](const Session& session) {
            reader = module.plugOtherProgram();
            EXPECT_EQ(CKR_OK, module.open(kReadWrite, reader).close());
            return change(session);
        };
        sweepCard(module, setup.profile, CardFault::Status, kUpdateBinary, changeWhatIsKnown,
                  [&](const Session&, CK_RV) {
                      const Picture seen = pictureOf(module.openAsUser(reader));
                      module.restart();
                      EXPECT_EQ(pictureOf(module.openAsUser()), seen);
                  });
    }
}

TEST(OneProgram, CanStoreDataAfterAResetDuringItsFirstSessionsStart)
{
    TestModule module;
    module.card().forge = denyFilesOfUnselectedApplet;
    const Session other = module.openAsUser(module.plugOtherProgram());
    size_t count = 1;
    for (size_t command = 1; command <= count && !HasFailure(); ++command) {
        SCOPED_TRACE(command);
        const CK_OBJECT_HANDLE note = other.add(dataObject("note", {1}));
        module.card().takeCommands();
        module.card().fault(CardFault::Reset, static_cast<int>(command), kAnyIns, true);
        const Session session = module.open();
        module.card().clearFaults();
        count = module.card().takeCommands().size();
        ASSERT_EQ(CKR_OK, session.login());
        EXPECT_EQ(CKR_OK, session.create(dataObject("new", {2})));
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, "new")));
        EXPECT_EQ(CKR_OK, session.close());
        EXPECT_EQ(CKR_OK, other.destroy(note));
    }
}

TEST(OneProgram, SeesItsPrivateDataAgainAtTheLoginAfterOneWithAReset)
{
    TestModule module;
    module.card().forge = denyFilesOfUnselectedApplet;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE secret = session.add(dataObject("secret", {1}, true));
    size_t count = 1;
    for (size_t command = 1; command <= count && !HasFailure(); ++command) {
        SCOPED_TRACE(command);
        EXPECT_EQ(CKR_OK, session.logout());
        module.card().takeCommands();
        module.card().fault(CardFault::Reset, static_cast<int>(command), kAnyIns, true);
        const CK_RV code = session.login();
        module.card().clearFaults();
        count = std::max(count, module.card().takeCommands().size());
        if (code == CKR_OK) {
            EXPECT_EQ(CKR_OK, session.destroy(session.add(dataObject("new", {2}, true))));
            EXPECT_EQ(CKR_OK, session.logout());
        }
        ASSERT_EQ(CKR_OK, session.login());
        EXPECT_EQ(secret, session.findOne(CKO_DATA, "secret"));
    }
}

TEST(OneProgram, CanRepeatAChangeThatFailedAnywhere) { expectFailedChangesCanBeRepeated<TestModule>(ModuleSetup()); }

TEST(OneProgram, IsNeverTakenForAnother) { expectOwnChangesStayOwn(TestModule().openAsUser()); }
