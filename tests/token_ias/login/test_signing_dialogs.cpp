/// The dialogs that a signature opens for the signature PIN.
#include "tests/token_ias/login/scripted_holder.h"

TEST(SigningDialogs, TellWhyNoSignatureWasMade)
{
    const struct
    {
        const char* script;
        uint8_t tries;
        CK_RV code;
    } rows[] = {
        {"cancel", 3, CKR_FUNCTION_CANCELED},
        {"pin=654321", 3, CKR_PIN_INCORRECT},
        {"pin=123456", 0, CKR_PIN_LOCKED},
        {"pin=12", 3, CKR_PIN_LEN_RANGE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.script);
        const ScriptedHolder holder;
        TestModule module(holder.at(withKeys(withPin(kSignature, &IasPinProfile::tries, row.tries))));
        const Session session = module.openAsUser();
        holder.will(row.script);
        EXPECT_EQ(row.code, signWith(session, kQualifiedKey));
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    }
}

TEST(SigningDialogs, ChangeAFirstValueWithoutItLookingLikeAnotherProgramsChange)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(withKeys(withFirstValue(kSignature))));
    const Session session = module.openAsUser();
    holder.will("new=246813 pin=123456");
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));

    EXPECT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
    EXPECT_TRUE(hasValue(module.card(), kSignature, "246813"));
}
