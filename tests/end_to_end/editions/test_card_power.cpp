/// A card that another program switches off serves every module on, and every other program, too.
#include "tests/end_to_end/editions/modules_and_cards.h"
#include "tests/reader/reader_test.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/test_key.h"

TEST(CardPower, IsRestoredUnderALoginThatGoesOn)
{
    const CInstallation installation;
    PcscService service;
    const std::string reader = service.plug();
    const ModulesAndCards served;
    for (const auto& row : served.rows) {
        SCOPED_TRACE(row.module);
        CardPlug plug(row.card);
        service.insert(plug);
        const CLoadedModule module(row.module);
        ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
        const Session session(module.GetFunctions(), module.GetSlots(CK_TRUE).at(0));
        ASSERT_EQ(CKR_OK, session.login());
        const KeyPair pair = session.generateRsa(1024);
        ASSERT_EQ(CKR_OK, pair.code);
        const TestKey key = TestKey::of(session, pair.publicKey);

        COtherProgram(reader).SwitchCardOff();
        EXPECT_EQ(CKR_OK, key.checkSigning(session, pair.privateKey));
        COtherProgram(reader).SwitchCardOff();
        EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
        const COtherProgram next(reader);
    }
}
