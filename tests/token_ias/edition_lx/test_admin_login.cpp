/// Logins with the administrator's key, its vendor attributes, and the end of the administrator's right.
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/edition_lx/managed_card.h"
#include "tests/token_ias/login/scripted_holder.h"

#include <gmock/gmock.h>

// Both ways of login run the same course on a fresh card. A wrong key leaves the session public,
// and the right key must still be accepted in that same session. A second proof of the right key
// is answered CKR_USER_ALREADY_LOGGED_IN and does not cost the session its right.
TEST(LxLogin, MakesASecurityOfficerOfWhoeverProvesTheKey)
{
    for (const auto login : {loginWithKey, loginWithResponse}) {
        TestModule module(withDefaultPins());
        const Session session = module.open();
        // A card with default PINs does not report itself as initialized, and the login with the
        // key has to work in that state too.
        ASSERT_FALSE(module.tokenInfo().flags & CKF_TOKEN_INITIALIZED);
        EXPECT_EQ(CKR_DEVICE_ERROR, login(session, otherAdminKey()));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
        EXPECT_FALSE(isAdministrator(session));

        EXPECT_EQ(CKR_OK, login(session, test_keys::administrator()));
        EXPECT_EQ(CKS_RW_SO_FUNCTIONS, session.state());
        EXPECT_EQ(Bytes{CK_TRUE}, session.get(0, CKA_CUSTOM_EMULATE_SESSION_USER));
        EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, login(session, test_keys::administrator()));
        EXPECT_TRUE(isAdministrator(session));
        // No commands were taken before in this pass, so the refused login is covered as well:
        // neither the wrong key nor the right one may lead to an attempt on the administrator's
        // PIN.
        EXPECT_EQ(0u, countPinAttempts(module.card().takeCommands(), kAdmin));
    }
}

// The first four rows fail by the length of the value, the last two by the user type. For
// 0x80000014 the lengths 7 and 9 stand on both sides of 8, so a value that is one byte short or
// one byte long must not reach the card.
TEST(LxLogin, RefusesWithoutACardCommand)
{
    const struct
    {
        CK_USER_TYPE userType;
        size_t length;
        CK_RV code;
    } rows[] = {
        {0x80000014, 0, CKR_ARGUMENTS_BAD},     {0x80000014, 7, CKR_ARGUMENTS_BAD},
        {0x80000014, 9, CKR_ARGUMENTS_BAD},     {0x80000015, 16, CKR_ARGUMENTS_BAD},
        {0x8000000B, 6, CKR_USER_TYPE_INVALID}, {CKU_CONTEXT_SPECIFIC, 6, CKR_USER_TYPE_INVALID},
    };
    TestModule module;
    const Session session = module.openAsUser();
    // Opening the session and logging in as the user send commands of their own. They are dropped
    // here, so that the comparison after the loop sees just what the rows caused.
    module.card().takeCommands();
    // The rows carry no name, so a failure prints the index of its row.
    for (const auto& row : rows)
        EXPECT_EQ(row.code, session.loginWith(row.userType, Bytes(row.length, '1'))) << &row - rows;
    EXPECT_EQ(Commands{}, module.card().takeCommands());
}

// The read-only session is left open on purpose. It blocks the login although the login is asked
// for in a different session.
TEST(LxLogin, NeedsAllSessionsToBeReadWrite)
{
    TestModule module;
    module.open(kReadOnly);
    EXPECT_EQ(CKR_SESSION_READ_ONLY_EXISTS, loginWithKey(module.open()));
}

TEST(LxLogin, LeavesNoKeyInTheLog)
{
    TestModule module;
    const Session session = module.open();
    // Recording has to start before the login and the key change, because each of them handles a
    // key that could end up in the log.
    const CRecordingLog log;
    ASSERT_EQ(CKR_OK, loginWithKey(session));
    ASSERT_EQ(CKR_OK, session.set(0, {{CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE, otherAdminKey()}}));
    // Both the old and the new key are looked for, and by their first eight bytes, so that a key
    // written only in part is found too.
    for (const Bytes& key : {test_keys::administrator(), otherAdminKey()})
        EXPECT_THAT(log.GetText(), testing::Not(testing::HasSubstr(ToHexText(key.data(), 8))));
}

TEST(LxAttributes, TellOfTheKeyAndNotOfASignaturePin)
{
    TestModule module;
    const Session session = module.open();
    // These attributes are read through handle 0, which PKCS #11 gives to no object; here it
    // addresses the token itself.
    for (const CK_ATTRIBUTE_TYPE type : {0x80001010, 0x80001014, 0x80001022, 0x80001024})
        EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, session.read(0, type).code);
    EXPECT_EQ(std::vector<CK_ULONG>{0x10000000}, session.getNumbers(0, 0x80001060));

    // Four bytes cannot hold the challenge. The call must then report CKR_BUFFER_TOO_SMALL and set
    // the length to CK_UNAVAILABLE_INFORMATION instead of writing a part of it.
    CK_BYTE tooSmall[4];
    CK_ATTRIBUTE challenge = {0x80001040, tooSmall, sizeof tooSmall};
    module.card().takeCommands();
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, C_GetAttributeValue(session, 0, &challenge, 1));
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION, challenge.ulValueLen);
    // The challenge is fetched from the card once even though the buffer turns out to be too
    // small.
    EXPECT_EQ(1u, countOf(module.card().takeCommands(), kGetChallenge));
    module.card().fault(CardFault::Status, 1, kGetChallenge, 0x6F00);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.read(0, 0x80001040).code);

    ASSERT_EQ(CKR_OK, loginWithKey(session));
    // A failed query makes the attribute CK_FALSE instead of failing the read. The fault is used
    // up by then, so the next read says CK_TRUE again: the answer comes from the card each time
    // and is not remembered.
    module.card().fault(CardFault::Status, 2, kExternalAuthenticate, 0x6F00); // the first call asks for the length
    EXPECT_EQ(Bytes{CK_FALSE}, session.get(0, 0x80001041));
    EXPECT_EQ(Bytes{CK_TRUE}, session.get(0, 0x80001041));
}

TEST(LxKeyChange, NeedsTheOldKeyAndLeavesOnlyTheNewOne)
{
    const struct
    {
        // How the row changes the key. The C_SetPIN way passes one byte of the new key as the old
        // PIN and must still succeed, since the old key has been proved by the login and not by
        // this argument.
        CK_RV (*change)(const Session&, Bytes);
        // The two ways report a key of 16 bytes differently, so the code belongs to the row.
        CK_RV ofShortKey;
    } rows[] = {
        {[](const Session& session, Bytes key) {
             return session.set(0, {{0x80001042, key}});
         },
         CKR_ATTRIBUTE_VALUE_INVALID},
        {[](const Session& session, Bytes key) { return C_SetPIN(session, key.data(), 1, key.data(), key.size()); },
         CKR_DEVICE_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        TestModule module;
        const Session session = module.open();
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.set(0, {{0x80001042, test_keys::administrator()}}));
        ASSERT_EQ(CKR_OK, loginWithKey(session));
        EXPECT_EQ(row.ofShortKey, row.change(session, Bytes(16, 0x55)));
        // The card refuses one write. The login has to outlast that failure, because the same
        // change is repeated below without another proof of the key.
        module.card().fault(CardFault::Status, 1, kPutData, 0x6581);
        EXPECT_EQ(CKR_DEVICE_ERROR, row.change(session, otherAdminKey()));

        module.card().takeCommands();
        EXPECT_EQ(CKR_OK, row.change(session, otherAdminKey()));
        const Commands commands = module.card().takeCommands();
        EXPECT_EQ(1u, countOf(commands, kPutData));
        // Neither a new challenge nor a change of a PIN may go out, which matters above all for
        // C_SetPIN: for the administrator by key it must end in the same single write as the
        // attribute.
        EXPECT_EQ(0u, countOf(commands, kGetChallenge) + countOf(commands, kChangeReferenceData));
        // Without the logout, the login with the new key below would be answered
        // CKR_USER_ALREADY_LOGGED_IN and prove nothing.
        ASSERT_EQ(CKR_OK, session.logout());
        EXPECT_EQ(CKR_DEVICE_ERROR, loginWithKey(session));
        EXPECT_EQ(CKR_OK, loginWithKey(session, otherAdminKey()));
    }
}

// Each way to end the work is tried after a login with the key and after an ordinary login. The
// right must be gone from the card in all cases, and the number of reset commands must be exact.
TEST(LxEndOfWork, TakesTheAdministratorsRightOffTheCard)
{
    const struct
    {
        const char* how;
        CK_RV (*end)(const Session&);
        // The resets expected after the ordinary login, when there is no right to take off.
        // C_CloseSession on the last session sends one all the same, the other ways send none.
        size_t resetsWithoutRight;
    } rows[] = {
        {"C_Logout", [](const Session& session) { return session.logout(); }, 0},
        {"C_CloseSession", [](const Session& session) { return session.close(); }, 1},
        {"C_CloseAllSessions", [](const Session&) { return C_CloseAllSessions(TestModule::kSlot); }, 0},
        {"C_Finalize", [](const Session&) { return C_Finalize(nullptr); }, 0},
    };
    for (const auto& row : rows)
        for (const bool withKey : {true, false}) {
            SCOPED_TRACE(row.how);
            TestModule module;
            const Session session = module.open();
            ASSERT_EQ(CKR_OK, withKey ? loginWithKey(session) : session.login());
            // This probe has 0x00 where countAdminResets() looks for 0xFF, so asking cannot add to
            // the count below.
            ASSERT_EQ(withKey, hasAdminRight(module.card()));
            EXPECT_EQ(CKR_OK, row.end(session));
            EXPECT_FALSE(hasAdminRight(module.card()));
            EXPECT_EQ(withKey ? 1 : row.resetsWithoutRight, countAdminResets(module.card().takeCommands()));
        }
}

TEST(LxEndOfWork, WaitsForTheLastOfTwoSessions)
{
    TestModule module;
    const Session first = module.open();
    const Session second = module.open();
    ASSERT_EQ(CKR_OK, loginWithKey(first));
    ASSERT_EQ(CKR_OK, first.logout());
    ASSERT_EQ(CKR_OK, first.close());
    // With a single session C_Logout takes the right off at once, as the table above has it. Here
    // the second session is still open, so neither the logout nor the first close touches the
    // right, although the second session has never logged in itself.
    EXPECT_TRUE(hasAdminRight(module.card()));
    ASSERT_EQ(CKR_OK, second.close());
    EXPECT_FALSE(hasAdminRight(module.card()));
}

TEST(LxDeletion, NeedsThePinOnlyWithoutTheKey)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    // Drops the login of openAsUser(), so that the one attempt counted below belongs to the
    // deletion.
    module.card().takeCommands();
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, kEcKey)));
    EXPECT_EQ(1u, countPinAttempts(module.card().takeCommands(), kUser));

    ASSERT_EQ(CKR_OK, session.logout());
    ASSERT_EQ(CKR_OK, loginWithKey(session));
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, kRsaKey)));
    const Commands commands = module.card().takeCommands();
    // The commands cover the logout, the login with the key and the deletion. None of them may try
    // a PIN, neither the user's nor the administrator's.
    EXPECT_EQ(0u, countPinAttempts(commands, kUser) + countPinAttempts(commands, kAdmin));
    // After a restart the module has to read the card anew, so the remaining certificate is
    // counted from the card and not from what the module remembers.
    module.restart();
    EXPECT_EQ(1u, module.open().find({{CKA_CLASS, CKO_CERTIFICATE}}).size());
}

TEST(LxSignaturePin, IsAskedForByTheDialogEachTime)
{
    const ScriptedHolder holder;
    ModuleSetup setup = holder.at(withSettings("P11PCUN=5"));
    // With one slot left in the profile the new key has no other place to go.
    setup.profile.keySlots = {usualKeySlots().back()}; // the signature PIN guards it
    TestModule module(setup);
    const KeyPair pair = module.openAsUser().generateEc("prime256v1", {{CKA_LABEL, "q"}}, KeyUse::SignatureOnly);
    EXPECT_EQ(Bytes{CK_FALSE}, module.open().get(pair.privateKey, CKA_ALWAYS_AUTHENTICATE));

    module.restart();
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, "q");
    EXPECT_EQ(Bytes{CK_FALSE}, session.get(key, CKA_ALWAYS_AUTHENTICATE));
    EXPECT_EQ(std::vector<CK_ULONG>{kNoUserType}, session.getNumbers(key, CKA_CUSTOM_KEY_SIGNATURE_ROLE));
    for (int signature = 0; signature < 2; ++signature) {
        // The PIN's verified state is taken away before each signature. The second round therefore
        // needs a dialog of its own, even though the first answer asked to remember the PIN.
        unverifyElsewhere(module.card(), kSignature);
        // The answer must be prepared before the call, because the dialog runs while signWith() is
        // still waiting.
        holder.will("remember pin=123456");
        EXPECT_EQ(CKR_OK, signWith(session, "q"));
        EXPECT_EQ(UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN | UI_PIN_PP_FLAG_SIGNATURE_PIN,
                  holder.takeDialog().operation());
    }
}
