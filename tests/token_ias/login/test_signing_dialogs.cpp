/// The dialogs that a signature opens for the signature PIN.
#include "tests/token_ias/login/scripted_holder.h"

// Each row holds a script, the result of signing, the tries that the dialog has told and the
// number of PIN attempts sent to the card. With three tries, two wrong values tell "2;1;" and the
// third entry, the right one, signs. Once no try is left, an entry is answered with 0 and not
// sent: the fourth one of the sixth row, and the only one of the last row, though its value is
// right.
TEST(SigningDialogs, StayOpenUntilThePinIsRightBlockedOrCancelled)
{
    const struct
    {
        const char* script;
        CK_RV code;
        const char* triesTold;
        size_t sent;
        uint8_t tries = 3;
    } rows[] = {
        {"pin=123456", CKR_OK, "", 1},
        {"pin=654321 pin=654322 pin=123456", CKR_OK, "2;1;", 3},
        {"cancel", CKR_FUNCTION_CANCELED, "", 0},
        {"pin=654321 cancel", CKR_FUNCTION_CANCELED, "2;", 1},
        {"pin=654321 result=2", CKR_FUNCTION_CANCELED, "2;", 1}, // nobody types any more
        {"pin=654321 pin=654322 pin=654323 pin=123456 result=3", CKR_PIN_LOCKED, "2;1;0;0;", 3},
        {"pin=123456 result=3", CKR_PIN_LOCKED, "0;", 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.script);
        const ScriptedHolder holder;
        TestModule module(holder.at(withKeys(withPin(kSignature, &IasPinProfile::tries, row.tries))));
        const Session session = module.openAsUser();
        // Drops the commands of opening and login, so that the count below is of the signature's
        // attempts alone.
        module.card().takeCommands();
        holder.will(row.script);
        EXPECT_EQ(row.code, signWith(session, kQualifiedKey));
        EXPECT_EQ(row.triesTold, holder.takeDialog().tries);
        EXPECT_EQ(row.sent, countPinAttempts(module.card().takeCommands(), kSignature));
        EXPECT_EQ(row.code == CKR_OK, isAnyVerified(module.card()));
        // Whatever became of the signature PIN, cancelled or blocked, the other key still signs.
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    }
}

TEST(SigningDialogs, LeaveNothingVerifiedWhenTheyAreCancelledAfterALostAnswer)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(withKeys()));
    const Session session = module.openAsUser();
    // The module gets 6F00 in place of the card's own answer to an attempt, so it can't learn that
    // 123456 was right, while the card may already hold the PIN as verified.
    module.card().forge = [](const Bytes& command, Bytes& answer) {
        if (countPinAttempts({command}, kSignature) != 0)
            answer = {0x6F, 0x00};
    };
    holder.will("pin=123456 cancel");
    EXPECT_EQ(CKR_FUNCTION_CANCELED, signWith(session, kQualifiedKey));
    const ShownDialog dialog = holder.takeDialog();
    EXPECT_EQ("123456 refused;", dialog.entries);
    // The right value has cost no try, so the dialog still tells 3 after the refusal.
    EXPECT_EQ("3;", dialog.tries);
    EXPECT_FALSE(isAnyVerified(module.card()));
}

TEST(SigningDialogs, AskForTheUsersPinOnACardWithoutSignaturePin)
{
    const ScriptedHolder holder;
    ModuleSetup setup;
    setup.profile.layout = 1;
    TestModule module(holder.at(setup));
    const Session session = module.openAsUser();
    const KeyPair pair = session.generateEc("prime256v1", {}, KeyUse::SignatureOnly);
    ASSERT_EQ(CKR_OK, pair.code);
    holder.will("pin=9999 pin=1234"); // the card has forgotten it with the signature
    EXPECT_EQ(CKR_OK, TestKey::of(session, pair.publicKey).checkSigning(session, pair.privateKey));
    EXPECT_EQ("9999 refused;1234 accepted;", holder.takeDialog().entries);
}

TEST(SigningDialogs, ChangeAFirstValueWithoutItLookingLikeAnotherProgramsChange)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(withKeys(withFirstValue(kSignature))));
    const Session session = module.openAsUser();
    holder.will("new=246813 pin=123456");
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));

    // A second session gives the module an occasion to notice a changed card. If it took its own
    // change of the PIN for a foreign one, the first session would lose its login.
    EXPECT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
    EXPECT_TRUE(hasValue(module.card(), kSignature, "246813"));
}
