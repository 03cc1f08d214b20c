/// C_Login and C_Logout with PINs that the program gives.
#include "tests/token_ias/login/card_pins.h"

namespace {

// Differs from the PINs that the cards are set up with, so it is refused until a test makes it the
// PIN of the user, the officer or the signature.
constexpr char kNew[] = "24682468";
const Attributes kPrivateKeys = {{CKA_CLASS, CKO_PRIVATE_KEY}};

bool isEmulated(const Session& session) { return session.get(0, CKA_CUSTOM_EMULATE_SESSION_USER) == Bytes{1}; }

/// Has the card refuse to show the first PIN object that is asked for after this PIN was presented.
void failAfterVerifying(RecordedCard& card, uint8_t reference)
{
    // The fault is armed only when the PIN is seen, so reads with the same instruction before it
    // go through. The hook keeps a reference to the card and stays until the test clears it;
    // otherwise the next login would fail too.
    card.forge = [&card, reference](const Bytes& command, Bytes&) {
        if (countPinAttempts({command}, reference) == 1)
            card.fault(CardFault::Status, 1, 0xCB, 0x6F00);
    };
}

} // namespace

// Rows that leave out the last two fields expect public sessions and no PIN sent. "12", for
// example, gives CKR_PIN_LEN_RANGE, and the count of attempts must then be 0 for all four
// references, so the mistake costs no try.
TEST(Login, AnswersEachUserType)
{
    ModuleSetup noSignaturePin;
    noSignaturePin.profile.layout = 1;
    const ModuleSetup usual;
    const ModuleSetup noGui = withSettings("ExceptionP11=0x80000000");
    constexpr CK_STATE kPublic = CKS_RW_PUBLIC_SESSION, kAsUser = CKS_RW_USER_FUNCTIONS, kAsSo = CKS_RW_SO_FUNCTIONS;
    const struct
    {
        const char* what;
        ModuleSetup setup;
        CK_USER_TYPE userType;
        const char* pin;
        CK_RV code;
        CK_STATE state = kPublic;
        uint8_t presentedTo = 0;
    } rows[] = {
        {"user", usual, CKU_USER, kUserPin, CKR_OK, kAsUser, kUser},
        {"user, wrong PIN", usual, CKU_USER, "9999", CKR_PIN_INCORRECT, kPublic, kUser},
        {"user, short PIN", usual, CKU_USER, "12", CKR_PIN_LEN_RANGE},
        {"user, blocked", withPin(kUser, &IasPinProfile::tries, 0), CKU_USER, kUserPin, CKR_PIN_LOCKED},
        {"user, never set", withPin(kUser, &IasPinProfile::value, ""), CKU_USER, kUserPin,
         CKR_USER_PIN_NOT_INITIALIZED},
        {"user, first value", withFirstValue(kUser), CKU_USER, kUserPin, CKR_PIN_EXPIRED},
        {"user, no PIN and no program", usual, CKU_USER, nullptr, CKR_FUNCTION_FAILED},
        {"user, no PIN and no windows", noGui, CKU_USER, nullptr, CKR_ARGUMENTS_BAD},
        {"SO", usual, CKU_SO, kSoPin, CKR_OK, kAsSo, kAdmin},
        {"SO, wrong PIN", usual, CKU_SO, kUserPin, CKR_PIN_INCORRECT, kPublic, kAdmin},
        {"SO, blocked", withPin(kAdmin, &IasPinProfile::tries, 0), CKU_SO, kSoPin, CKR_PIN_LOCKED},
        {"SO, never set", withPin(kAdmin, &IasPinProfile::value, ""), CKU_SO, kSoPin, CKR_USER_PIN_NOT_INITIALIZED},
        {"SO, first value", withFirstValue(kAdmin), CKU_SO, kSoPin, CKR_PIN_EXPIRED},
        {"signature PIN", usual, CKU_CUSTOM_SIG_PIN, kSignaturePin, CKR_OK, kAsUser, kSignature},
        {"context specific", usual, CKU_CONTEXT_SPECIFIC, kSignaturePin, CKR_OK, kAsUser, kSignature},
        {"signature PIN, wrong", usual, CKU_CUSTOM_SIG_PIN, kUserPin, CKR_PIN_INCORRECT, kPublic, kSignature},
        {"signature PIN, blocked", withPin(kSignature, &IasPinProfile::tries, 0), CKU_CUSTOM_SIG_PIN, kSignaturePin,
         CKR_PIN_LOCKED},
        {"signature PIN, none on the card", noSignaturePin, CKU_CUSTOM_SIG_PIN, kSignaturePin, CKR_DEVICE_ERROR},
        {"emulated user", usual, CKU_CUSTOM_EMULATE_USER, "1", CKR_OK, kAsUser},
        {"emulated user, other text", usual, CKU_CUSTOM_EMULATE_USER, "11", CKR_ARGUMENTS_BAD},
        {"emulated user, no text", usual, CKU_CUSTOM_EMULATE_USER, nullptr, CKR_ARGUMENTS_BAD},
        {"emulated SO", withFirstValue(kAdmin, noGui), CKU_CUSTOM_EMULATE_SO, nullptr, CKR_OK, kAsSo},
        {"emulated SO with a PIN", withFirstValue(kAdmin), CKU_CUSTOM_EMULATE_SO, kSoPin, CKR_ARGUMENTS_BAD},
        {"emulated SO, PIN in service", usual, CKU_CUSTOM_EMULATE_SO, nullptr, CKR_USER_TYPE_INVALID},
        {"session PIN, wrong", usual, CKU_CUSTOM_USER_SESSION_PIN, "12345678", CKR_PIN_INCORRECT},
        {"session PIN, none", usual, CKU_CUSTOM_USER_SESSION_PIN, nullptr, CKR_ARGUMENTS_BAD},
        {"language", usual, CKU_CUSTOM_LANGUAGE, "DE", CKR_OK},
        {"unknown language", usual, CKU_CUSTOM_LANGUAGE, "fr", CKR_ARGUMENTS_BAD},
        {"no language", usual, CKU_CUSTOM_LANGUAGE, nullptr, CKR_ARGUMENTS_BAD},
        {"time-out, no number", usual, CKU_CUSTOM_DLG_TIMEOUT, "abc", CKR_ARGUMENTS_BAD},
        {"policy", usual, CKU_CUSTOM_SIGPIN_POLICY, "1", CKR_OK},
        {"unknown policy", usual, CKU_CUSTOM_SIGPIN_POLICY, "2", CKR_ARGUMENTS_BAD},
        {"reserved", usual, CKU_CUSTOM_RESERVED, "1", CKR_ARGUMENTS_BAD},
        {"PUK dialog with a PIN", usual, CKU_CUSTOM_DLG_PUK_CHANGE, kSoPin, CKR_ARGUMENTS_BAD},
        {"unblocking dialog with a PIN", usual, CKU_CUSTOM_DLG_PIN_UNBLOCK, kSoPin, CKR_ARGUMENTS_BAD},
        {"QPIN unblocking dialog with a PIN", usual, CKU_CUSTOM_DLG_QPIN_UNBLOCK, kSoPin, CKR_USER_NOT_LOGGED_IN},
        {"new QPIN without an SO", usual, CKU_CUSTOM_QPIN_UNBLOCK, "135790", CKR_USER_NOT_LOGGED_IN},
        {"QPIN enabled", withFirstValue(kSignature), CKU_CUSTOM_QPIN_ENABLE, nullptr, CKR_OK},
        {"QPIN in service", usual, CKU_CUSTOM_QPIN_ENABLE, nullptr, CKR_USER_TYPE_INVALID},
        {"QPIN not on the card", noSignaturePin, CKU_CUSTOM_QPIN_ENABLE, nullptr, CKR_USER_TYPE_INVALID},
        {"QPIN enabled with a PIN", withFirstValue(kSignature), CKU_CUSTOM_QPIN_ENABLE, "1", CKR_ARGUMENTS_BAD},
        {"unknown type", usual, 0x8000000C, kUserPin, CKR_USER_TYPE_INVALID},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(row.setup);
        const Session session = module.open(), other = module.open();
        module.card().takeCommands();
        EXPECT_EQ(row.code, session.login(row.userType, row.pin));

        const Commands commands = module.card().takeCommands();
        for (const uint8_t reference : {kUser, kAdmin, kSignature, kPuk}) {
            // The bool compares as 1 or 0, so the PIN in question must be sent exactly once and
            // the others not at all.
            EXPECT_EQ(reference == row.presentedTo, countPinAttempts(commands, reference));
            // After a user or SO login the card holds no verified PIN, though the sessions are
            // logged in. A successful signature login is the exception: its PIN stays verified for
            // the signature to come.
            const bool staysVerified = reference == kSignature && row.presentedTo == kSignature && row.code == CKR_OK;
            EXPECT_EQ(staysVerified, module.card().isVerified(reference));
        }
        EXPECT_EQ(row.state, session.state());
        EXPECT_EQ(row.state, other.state());
        // Opening one more session ends a login with the signature PIN. In the row "signature PIN"
        // the first two sessions are in the user state and the third starts public, while a user
        // or SO login carries over to it. This check has to come last, since it changes what the
        // others look at.
        EXPECT_EQ(row.presentedTo == kSignature ? kPublic : row.state, module.open().state());
    }
}

// The first login makes the module learn of the bad state, and the second must succeed in the same
// session, so the state has to be read again and not answered from memory.
TEST(Login, IsNotRefusedForWhatAnotherProgramHasPutRight)
{
    const auto unblock = [](RecordedCard& card) { unblockElsewhere(card, kUser, kNew); };
    const auto changeUsersPin = [](RecordedCard& card) { changeElsewhere(card, kUser, kUserPin, kNew); };
    const auto changeOfficersPin = [](RecordedCard& card) { changeElsewhere(card, kAdmin, kSoPin, kNew); };
    const struct
    {
        const char* what;
        ModuleSetup setup;
        CK_USER_TYPE userType;
        CK_RV refusal;
        std::function<void(RecordedCard&)> putRight;
    } rows[] = {
        {"blocked", withPin(kUser, &IasPinProfile::tries, 0), CKU_USER, CKR_PIN_LOCKED, unblock},
        {"never set", withPin(kUser, &IasPinProfile::value, ""), CKU_USER, CKR_USER_PIN_NOT_INITIALIZED, unblock},
        {"first value", withFirstValue(kUser), CKU_USER, CKR_PIN_EXPIRED, changeUsersPin},
        {"SO, first value", withFirstValue(kAdmin), CKU_SO, CKR_PIN_EXPIRED, changeOfficersPin},
    };
    constexpr CK_FLAGS kBad =
        CKF_USER_PIN_LOCKED | CKF_USER_PIN_TO_BE_CHANGED | CKF_SO_PIN_LOCKED | CKF_SO_PIN_TO_BE_CHANGED;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(row.setup);
        const Session session = module.open();
        EXPECT_EQ(row.refusal, session.login(row.userType, kNew));
        row.putRight(module.card());
        EXPECT_EQ(CKR_OK, session.login(row.userType, kNew));
        EXPECT_EQ(CKF_USER_PIN_INITIALIZED, module.tokenInfo().flags & (kBad | CKF_USER_PIN_INITIALIZED));
    }
}

TEST(Login, ReadsNoMoreOfASettingThanItsLength)
{
    TestModule module;
    const Session session = module.open();
    Bytes language = bytesOf("enx"), timeout = bytesOf("45"), policy = bytesOf("01"); // none ends with a NUL
    // With length 2 only "en" counts, and the x behind it is not part of the language. In the same
    // way the policy below is "0", not "01".
    EXPECT_EQ(CKR_OK, C_Login(session, CKU_CUSTOM_LANGUAGE, language.data(), 2));
    EXPECT_EQ(CKR_OK, C_Login(session, CKU_CUSTOM_DLG_TIMEOUT, timeout.data(), 2));
    EXPECT_EQ(CKR_OK, C_Login(session, CKU_CUSTOM_SIGPIN_POLICY, policy.data(), 1));
    // The length is the largest CK_ULONG while the buffer has two bytes, so it must be refused
    // before the PIN is read.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_Login(session, CKU_USER, policy.data(), CK_UNAVAILABLE_INFORMATION));
}

// The signature at the end is the real check: it needs the PIN held since the login, so it would
// fail if one of the refused values had taken its place.
TEST(Login, LeavesAnExistingLoginAloneWhateverFails)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_USER, "9999"));
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_CUSTOM_USER_SESSION_PIN, "12345678"));
    EXPECT_EQ(CKR_USER_ANOTHER_ALREADY_LOGGED_IN, session.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_CUSTOM_DLG_PUK_CHANGE, nullptr));
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_CUSTOM_DLG_QPIN_CHANGE, nullptr));
    EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_CONTEXT_SPECIFIC, "999999"));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_Login(session, CKU_USER, nullptr, 4));
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
}

TEST(Login, KeepsNoUncheckedPinWhenAnotherProgramLeftTheCardVerified)
{
    TestModule module;
    const Session session = module.open();
    // Programs share the card's security state, so the module finds a verified PIN that it never
    // sent itself.
    ASSERT_TRUE(verifyElsewhere(module.card(), kUser, kUserPin));
    // "9999" was not checked, so it must neither be held for later nor make the sessions user
    // sessions.
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, session.login(CKU_USER, "9999"));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());

    unverifyElsewhere(module.card(), kUser);
    EXPECT_EQ(CKR_OK, session.login());
}

// PKCS#11 has no read-only state for the security officer, so an open read-only session rules this
// login out. The user has no such limit, as the login at the end shows.
TEST(Login, RefusesTheSecurityOfficerWhileAReadOnlySessionIsOpen)
{
    TestModule module;
    const Session session = module.open(), readOnly = module.open(kReadOnly);
    EXPECT_EQ(CKR_SESSION_READ_ONLY_EXISTS, session.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, readOnly.state());
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_EQ(CKR_OK, session.login());
}

TEST(Login, ThatFailsAfterTheVerificationLeavesEverythingPublic)
{
    TestModule module(withKeys());
    const Session session = module.open();
    failAfterVerifying(module.card(), kUser);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.login());
    module.card().forge = nullptr;

    // The card has accepted the PIN by now, but the login is not complete, so the sessions, the
    // token flags and the card must all fall back together.
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_TRUE(session.find(kPrivateKeys).empty());
    EXPECT_TRUE(module.tokenInfo().flags & CKF_LOGIN_REQUIRED);
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_EQ(CKR_OK, session.login());
    EXPECT_EQ(3u, session.find(kPrivateKeys).size());
}

// The card has accepted the PIN, but an answer with a wrong MAC proves nothing to the module. It
// must withdraw the verification, as the PIN would otherwise stay verified on the card without a
// login.
TEST(Login, LeavesNoPinVerifiedWhenTheAnswerToItIsDamaged)
{
    TestModule module;
    const Session session = module.open();
    module.card().forge = [](const Bytes& command, Bytes& answer) {
        // The last two bytes are the status: in an answer of 16 bytes they are at 14 and 15, and
        // the flipped bit is in byte 13.
        if (countPinAttempts({command}, kUser) == 1)
            answer.at(answer.size() - 3) ^= 1; // the end of the MAC
    };
    EXPECT_EQ(CKR_GENERAL_ERROR, session.login());
    module.card().forge = nullptr;
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_EQ(CKR_OK, session.login());
}

// Three wrong PINs take the tries from 3 to 2, 1 and 0. With 2 left the count is low, with 1 the
// final-try flag joins it, and with 0 the locked flag stands alone.
TEST(Login, ShowsTheTriesThatAreLeftInTheTokenFlags)
{
    constexpr CK_FLAGS kTries = CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED;
    TestModule module;
    const Session session = module.open();
    for (const CK_FLAGS expected :
         {CKF_USER_PIN_COUNT_LOW, CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY, CKF_USER_PIN_LOCKED}) {
        EXPECT_NE(CKR_OK, session.login(CKU_USER, "9999"));
        EXPECT_EQ(expected, module.tokenInfo().flags & kTries);
    }
    EXPECT_EQ(CKR_PIN_LOCKED, session.login());
}

// Looks for the PIN block as one run of bytes in the commands sent. Encrypted it does not show up
// there, so a hit means that it went out in plain.
TEST(Login, SendsThePinInPlainOnlyWhenTheSettingsSaySo)
{
    for (const bool isPlain : {false, true}) {
        TestModule module(withSettings(isPlain ? "ExceptionP11=0x20000000" : ""));
        module.openAsUser();
        const Commands commands = module.card().takeCommands();
        const Bytes block = pinBlockOf(kUserPin);
        EXPECT_EQ(isPlain, std::any_of(commands.begin(), commands.end(), [&](const Bytes& command) {
                      return std::search(command.begin(), command.end(), block.begin(), block.end()) != command.end();
                  }));
    }
}

TEST(Login, TellsThatTheCardIsGone)
{
    TestModule module;
    const Session session = module.open();
    module.card().fault(CardFault::Remove, 1, kVerify);
    EXPECT_EQ(CKR_DEVICE_REMOVED, session.login());
}

// What is refused here is the authentication between card and module, not the PIN. The code
// returned is the one for a wrong PIN, yet the held value must be kept, as the second signature
// shows.
TEST(HeldPin, ServesAgainAfterARefusalThatWasNotItsOwn)
{
    constexpr uint8_t kMutualAuthenticate = 0x82;
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    module.card().forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == kMutualAuthenticate)
            answer = {0x63, 0x00};
    };
    EXPECT_EQ(CKR_PIN_INCORRECT, signWith(session, kEcKey));
    module.card().forge = nullptr;
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
}

TEST(HeldPin, ServesTheNextSignatureWhicheverCommandOfTheLastOneWasRefused)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kEcKey);
    const auto sign = [&] { return session.sign(key, CKM_ECDSA_SHA256, bytesOf("text")).code; };
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, sign());
    const int commands = static_cast<int>(module.card().takeCommands().size());
    for (int refused = 1; refused <= commands; ++refused) {
        SCOPED_TRACE(refused);
        module.card().fault(CardFault::Status, refused, kAnyIns, 0x6F00);
        // The result is left open, because a signature may get over some refusals. What counts is
        // that no PIN stays verified and that the next signature works, which also starts the next
        // round from a working state.
        sign();
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKR_OK, sign());
    }
}

TEST(SignatureLogin, ServesTheNextSignatureAndEndsWithAnyOtherOperation)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey)); // there is no PIN program to ask
    EXPECT_TRUE(module.card().isVerified(kSignature));

    CK_BYTE random[4];
    ASSERT_EQ(CKR_OK, C_GenerateRandom(session, random, sizeof random));
    // Random numbers need no PIN, but they are another operation, and that ends the signature
    // login.
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_NE(CKR_OK, signWith(session, kQualifiedKey));
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
}

TEST(SignatureLogin, SurvivesOnACardThatForgetsItsPinsAtEachSelection)
{
    ModuleSetup setup;
    setup.profile.selectClearsPins = true;
    TestModule module(withKeys(setup));
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
    // On this card a selection between this login and the signature would clear the PIN.
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));
}

TEST(SignatureLogin, SendsARefusedValueOnlyOnce)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const auto logIn = [&](const char* pin) { return session.login(CKU_CONTEXT_SPECIFIC, pin); };
    // Of 3 tries, "999999" and "888888" take one each and 1 is left. The three repeated values are
    // turned away with CKR_FUNCTION_REJECTED before they reach the card; had they been sent too,
    // the PIN would be blocked.
    EXPECT_EQ(CKR_PIN_INCORRECT, logIn("999999"));
    EXPECT_EQ(CKR_FUNCTION_REJECTED, logIn("999999"));
    EXPECT_EQ(CKR_PIN_INCORRECT, logIn("888888"));
    EXPECT_EQ(CKR_FUNCTION_REJECTED, logIn("999999"));
    EXPECT_EQ(CKR_FUNCTION_REJECTED, session.login(CKU_CUSTOM_SIG_PIN, "888888"));
    EXPECT_EQ(1, triesOf(module.card(), kSignature));
    EXPECT_EQ(CKR_OK, logIn(kSignaturePin));
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));
}

TEST(SignatureLogin, TellsThatThePinIsBlockedAlsoForARefusedValue)
{
    TestModule module;
    const Session session = module.open();
    // The first round spends the three tries, and the third value is still answered as incorrect.
    // In the second round the values are known as refused, but the block takes precedence over
    // CKR_FUNCTION_REJECTED.
    for (const CK_RV code : {CKR_PIN_INCORRECT, CKR_PIN_LOCKED})
        for (const char* pin : {"999999", "888888", "777777"})
            EXPECT_EQ(code, session.login(CKU_CONTEXT_SPECIFIC, pin)) << pin;
}

TEST(SignatureLogin, SendsARefusedValueOnlyOnceAlsoAfterALogoutOrInANewSession)
{
    TestModule module;
    Session session = module.openAsUser();
    EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_CONTEXT_SPECIFIC, "999999"));
    for (int i = 0; i < 3; ++i) {
        // The next session opens before the last one closes, because the refused values are
        // forgotten once no session is left.
        const Session next = module.open();
        ASSERT_EQ(CKR_OK, session.logout());
        ASSERT_EQ(CKR_OK, session.close());
        ASSERT_EQ(CKR_OK, next.login());
        EXPECT_EQ(CKR_FUNCTION_REJECTED, next.login(CKU_CONTEXT_SPECIFIC, "999999"));
        session = next;
    }
    EXPECT_EQ(2, triesOf(module.card(), kSignature));
}

// kNew is wrong at first and is remembered as refused; then each row makes it the right PIN, and
// the module must send it again instead of rejecting it.
TEST(SignatureLogin, SendsARefusedValueAgainWhenItMayHaveBecomeRight)
{
    const struct
    {
        const char* after;
        std::function<void(TestModule&, Session&)> act;
    } rows[] = {
        {"a change by another program",
         [](TestModule& module, Session&) { changeElsewhere(module.card(), kSignature, kSignaturePin, kNew); }},
        {"the end of all sessions",
         [](TestModule& module, Session& session) {
             // The refused value left 2 tries, the change sets them back to 3 and the mistyped
             // value takes one. The count is 2 again, so it is the end of the sessions that has to
             // make the module forget.
             changeElsewhere(module.card(), kSignature, kSignaturePin, kNew);
             EXPECT_FALSE(hasValue(module.card(), kSignature, "999999")); // and so the tries tell nothing
             EXPECT_EQ(CKR_OK, session.close());
             session = module.open();
         }},
        {"C_CloseAllSessions",
         [](TestModule& module, Session& session) {
             changeElsewhere(module.card(), kSignature, kSignaturePin, kNew);
             EXPECT_FALSE(hasValue(module.card(), kSignature, "999999"));
             EXPECT_EQ(CKR_OK, C_CloseAllSessions(TestModule::kSlot));
             session = module.open();
         }},
        {"a change by this program",
         [](TestModule&, Session& session) {
             EXPECT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin)); // lets C_SetPIN mean this PIN
             // The answer is CKR_PIN_INCORRECT and not CKR_FUNCTION_REJECTED, so the right PIN
             // just before has cleared the first refusal. This puts it back, and the change of the
             // PIN has to clear it.
             EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_CONTEXT_SPECIFIC, kNew));
             EXPECT_EQ(CKR_OK, session.setPin(kSignaturePin, kNew));
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.after);
        TestModule module;
        Session session = module.open();
        EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_CONTEXT_SPECIFIC, kNew));
        row.act(module, session);
        EXPECT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kNew));
    }
}

// C_SetPIN gets the same value twice so that the ordinary login afterwards works with kUserPin in
// all rows.
TEST(EmulatedLogin, EndsWhereverALoginEnds)
{
    const struct
    {
        const char* how;
        std::function<CK_RV(const Session&)> end;
    } rows[] = {
        {"C_Logout", [](const Session& session) { return session.logout(); }},
        {"the last C_CloseSession", [](const Session& session) { return session.close(); }},
        {"C_CloseAllSessions", [](const Session&) { return C_CloseAllSessions(TestModule::kSlot); }},
        {"C_SetPIN", [](const Session& session) { return session.setPin(kUserPin, kUserPin); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.how);
        TestModule module(withKeys());
        const Session emulated = module.open();
        ASSERT_EQ(CKR_OK, emulated.login(CKU_CUSTOM_EMULATE_USER, "1"));
        EXPECT_TRUE(isEmulated(emulated));
        EXPECT_NE(CKR_OK, signWith(emulated, kEcKey)); // the card still wants its PIN
        ASSERT_EQ(CKR_OK, row.end(emulated));

        // An emulated login left behind would get in the way of this one: it would be refused as
        // already logged in.
        const Session session = module.openAsUser();
        EXPECT_FALSE(isEmulated(session));
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    }
}

TEST(Logout, MakesEverySessionPublicAndLeavesNothingVerified)
{
    TestModule module(withKeys());
    const Session session = module.open(), readOnly = module.open(kReadOnly);
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.logout());
    ASSERT_EQ(CKR_OK, session.login());
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    EXPECT_EQ(CKS_RO_USER_FUNCTIONS, readOnly.state());
    EXPECT_FALSE(module.tokenInfo().flags & CKF_LOGIN_REQUIRED);

    // A login belongs to the token, so the read-only session may end what the other one began,
    // along with the signature login.
    EXPECT_EQ(CKR_OK, readOnly.logout());
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, readOnly.state());
    EXPECT_TRUE(module.tokenInfo().flags & CKF_LOGIN_REQUIRED);
    EXPECT_TRUE(session.find(kPrivateKeys).empty());
    EXPECT_FALSE(isAnyVerified(module.card()));
}

TEST(Logout, EndsTheLoginAlsoWhenTheCardFails)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    module.card().forge = [](const Bytes& command, Bytes& answer) {
        // In ISO 7816 a VERIFY with P1 set to FF withdraws a verification, so it is that step of
        // the logout that seems to fail.
        if (command[1] == kVerify && command[2] == 0xFF)
            answer = {0x6F, 0x00};
    };
    EXPECT_EQ(CKR_DEVICE_ERROR, session.logout());
    module.card().forge = nullptr;
    // The error is passed on, but a card that fails must not keep the sessions logged in.
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_TRUE(session.find(kPrivateKeys).empty());
    EXPECT_EQ(CKR_OK, session.login());
}
