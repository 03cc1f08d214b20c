/// How many commands the everyday operations send to the eiD card.
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/command_budget.h"

class EidCommands : public testing::TestWithParam<bool>
{};

TEST_P(EidCommands, StayWithinTheirBudgets)
{
    const bool hasKeypad = GetParam();
    EidSetup setup;
    setup.pinPad = hasKeypad ? PinPadMode::Direct : PinPadMode::None;
    EidModule module(withKey(setup));
    expectAtMost(12, "insertion", module);
    const Session session = module.open();
    expectAtMost(15, "first_session", module);
    ASSERT_EQ(CKR_OK, session.login());
    expectAtMost(hasKeypad ? 8 : 6, "login", module);

    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kRsaKey);
    module.tokenInfo();
    session.get(key, CKA_MODULUS);
    const Session further = module.open();
    further.state();
    expectAtMost(0, "questions_and_further_session", module);

    const TestKey publicKey = TestKey::rsa(1);
    EXPECT_EQ(CKR_OK, publicKey.checkSigning(session, key));
    const size_t forOneUse = hasKeypad ? 13 : 12;
    expectAtMost(forOneUse, "signature", module);
    EXPECT_EQ(bytesOf("text"), session.decrypt(key, CKM_RSA_PKCS, publicKey.encrypt(bytesOf("text"))).bytes);
    expectAtMost(forOneUse, "decryption", module);

    ASSERT_EQ(CKR_OK, further.close());
    expectAtMost(2, "closing_a_further_session", module);
    ASSERT_EQ(CKR_OK, session.close());
    expectAtMost(3, "closing_the_last", module);
    const Session next = module.open();
    expectAtMost(6, "next_first_session", module);
    ASSERT_EQ(CKR_OK, next.close());
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, C_Finalize(nullptr));
    expectAtMost(0, "end", module);
}

INSTANTIATE_TEST_SUITE_P(, EidCommands, testing::Bool(),
                         [](const auto& parameter) { return parameter.param ? "OnAKeypad" : "WithoutAKeypad"; });
