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

TEST(OneProgram, CanRepeatAChangeThatFailedAnywhere) { expectFailedChangesCanBeRepeated<TestModule>(ModuleSetup()); }

TEST(OneProgram, IsNeverTakenForAnother) { expectOwnChangesStayOwn(TestModule().openAsUser()); }
