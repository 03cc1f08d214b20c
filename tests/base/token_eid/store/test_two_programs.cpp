#include "tests/base/token_eid/store/store_helpers.h"
#include "tests/token/fixture/two_programs.h"

TEST(EidTwoPrograms, UndoNothingOfEachOther) { expectNoChangeIsUndone<EidModule>(withoutSessionPins()); }

TEST(EidTwoPrograms, CanBothStoreData)
{
    EidModule module(withoutSessionPins());
    expectBothCanStoreData(module);
}

TEST(EidTwoPrograms, GiveTheNumbersOfDataObjectsBack)
{
    EidModule module(withoutSessionPins());
    expectDataNumbersReturn(module);
}

TEST(EidTwoPrograms, KeepPublicDataPublic)
{
    EidModule module(withoutSessionPins());
    expectPublicDataStaysPublic(module);
}

TEST(EidTwoPrograms, ShowNoDataThatTheOtherHasDestroyed)
{
    EidModule module(withoutSessionPins());
    expectDestroyedDataIsGone(module);
}

TEST(EidTwoPrograms, DestroyNoDataOfEachOtherByAnOldHandle)
{
    EidModule module(withoutSessionPins());
    expectHandlesNameOnlyTheirOwnData(module);
}

TEST(EidTwoPrograms, DestroyNoDataThatTheyHaveNotRead)
{
    EidModule module(withoutSessionPins());
    expectUnreadDataIsNotDestroyed(module);
}

TEST(EidTwoPrograms, SeeEachOthersChangesInNewSessions)
{
    expectNewSessionsSeeTheCardAsItIs<EidModule>(withoutSessionPins());
}

TEST(EidOneProgram, CanRepeatAChangeThatFailedAnywhere) { expectFailedChangesCanBeRepeated<EidModule>(EidSetup()); }

TEST(EidOneProgram, IsNeverTakenForAnother) { expectOwnChangesStayOwn(EidModule().openAsUser()); }

TEST(EidOneProgram, MayChangeAKeyWhereAnEarlierOneHasLeftItsCertificate)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const Bytes certificate = contentOf(module, kMscp, "kxc00");
    for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
    module.card().inside().files().put(kMscp, "kxc00", certificate);
    EXPECT_EQ(CKR_OK, session.set(session.add(smallKey(1).privateKey("k")), {{CKA_LABEL, "changed"}}));
}
