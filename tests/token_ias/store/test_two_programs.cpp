#include "tests/token/fixture/two_programs.h"
#include "tests/token_ias/fixture/test_module.h"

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

TEST(OneProgram, CanRepeatAChangeThatFailedAnywhere) { expectFailedChangesCanBeRepeated<TestModule>(ModuleSetup()); }

TEST(OneProgram, IsNeverTakenForAnother) { expectOwnChangesStayOwn(TestModule().openAsUser()); }
