/// What each user type of C_Login does, and what a login sends and logs.
#include "tests/base/token_eid/login/eid_pins.h"

// Checks what C_Login does for ordinary and custom user types, and how long a login then lasts and
// what it costs. Most tests run a table of setups or values against an EidModule and read three
// things afterwards: the return code and session state, the commands recorded by the card, and the
// tries left. takeCommands() hands over the record and starts it anew, so where it is called
// decides what a count covers. The later tests compare logins that send the PIN again for each
// signature with logins that hold a session PIN, which another login or a reset can make invalid.
TEST(UserTypes, CheckTheirValuesAndLogNobodyIn)
{
    const struct
    {
        CK_USER_TYPE userType;
        // A timeout is given in seconds and logged in milliseconds, within limits: "10" is raised
        // to 30000, "45" becomes 45000, and "99999999999" stops at 2147483000, the last full
        // second that fits a signed 32-bit number.
        const char* value;
        CK_RV code;
        // An empty text is found in any log, so rows without an entry check nothing here.
        const char* logged = "";
    } rows[] = {
        {CKU_CUSTOM_LANGUAGE, "CS", CKR_OK, "Language : cs\n"},
        {CKU_CUSTOM_LANGUAGE, "fr", CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_LANGUAGE, nullptr, CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_DLG_TIMEOUT, "10", CKR_OK, "Timeout : 30000\n"},
        {CKU_CUSTOM_DLG_TIMEOUT, "45", CKR_OK, "Timeout : 45000\n"},
        {CKU_CUSTOM_DLG_TIMEOUT, "99999999999", CKR_OK, "Timeout : 2147483000\n"},
        {CKU_CUSTOM_DLG_TIMEOUT, "abc", CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_SIGPIN_POLICY, "1", CKR_OK, "SigPinPolicy : 1\n"},
        {CKU_CUSTOM_SIGPIN_POLICY, "2", CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_RESERVED, kUserPin, CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_DLG_PUK_CHANGE, kSoPin, CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_DLG_PIN_UNBLOCK, kSoPin, CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_EMULATE_USER, "2", CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_USER_SESSION_PIN, nullptr, CKR_ARGUMENTS_BAD},
        {CKU_CUSTOM_SO_SESSION_PIN, nullptr, CKR_ARGUMENTS_BAD},
        {CKU_USER, nullptr, CKR_FUNCTION_FAILED}, // there is no PIN program
        {CKU_CONTEXT_SPECIFIC, kUserPin, CKR_USER_TYPE_INVALID},
        {CKU_CUSTOM_SIG_PIN, kUserPin, CKR_USER_TYPE_INVALID,
         "CP11Token_eiD::Login( 0x00000103 [ CKR_USER_TYPE_INVALID ] )\n"},
    };
    EidModule module;
    const Session session = module.open();
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // A new log for each row, so that a line written for an earlier row cannot satisfy this
        // one.
        const TraceLog log;
        EXPECT_EQ(row.code, session.login(row.userType, row.value));
        EXPECT_NE(std::string::npos, log.text().find(row.logged));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    }
    // Counted over the whole table: even the rows that pass a real PIN must not have it verified.
    EXPECT_EQ(0u, countOf(module.card().takeCommands(), kInsVerifyPin));
}

TEST(UserTypes, NeedAPinThatIsSetAndNotBlocked)
{
    const struct
    {
        EidSetup setup;
        CK_USER_TYPE userType;
        // The null PIN of the last row gives CKR_ARGUMENTS_BAD under its setting, while the test
        // above expects CKR_FUNCTION_FAILED for the same call without it.
        const char* pin;
        CK_RV code;
    } rows[] = {
        {with(&EidProfile::userPin, ""), CKU_USER, kUserPin, CKR_USER_PIN_NOT_INITIALIZED},
        {with(&EidProfile::userPin, ""), CKU_CUSTOM_EMULATE_USER, "1", CKR_USER_PIN_NOT_INITIALIZED},
        {with(&EidProfile::adminPin, ""), CKU_SO, kSoPin, CKR_USER_PIN_NOT_INITIALIZED},
        {with(&EidProfile::userTries, 0), CKU_USER, kUserPin, CKR_PIN_LOCKED},
        {with(&EidProfile::adminTries, 0), CKU_CUSTOM_SO_SESSION_PIN, kSoPin, CKR_PIN_LOCKED},
        {withSettings("ExceptionP11=0x80000000"), CKU_USER, nullptr, CKR_ARGUMENTS_BAD},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EidModule module(row.setup);
        EXPECT_EQ(row.code, module.open().login(row.userType, row.pin));
        // The refusal comes from what the module knows of the card, so no try can be lost.
        EXPECT_EQ(0u, countOf(module.card().takeCommands(), kInsVerifyPin));
    }
}

TEST(UserTypes, AnEmulatedUserSeesKeysButCannotUseThem)
{
    EidModule module(withKey());
    // The ways to end an emulated login. The C_SetPIN row sets the PIN to its old value, so that
    // the following round still works on the same card.
    const std::function<CK_RV(const Session&)> endings[] = {
        [](const Session& session) { return session.logout(); },
        [](const Session& session) { return session.setPin(kUserPin, kUserPin); },
        [](const Session& session) { return session.close(); },
    };
    for (const auto& end : endings) {
        SCOPED_TRACE(&end - endings);
        const Session session = module.open();
        // Drops the commands of the previous round, which ended with a real login and a signature.
        module.card().takeCommands();
        ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
        EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
        EXPECT_EQ(CKR_DATA_INVALID, signInLogin(session));
        // The emulated user counts as a different user, so a real login has to wait until the
        // emulated one has ended.
        EXPECT_EQ(CKR_USER_ANOTHER_ALREADY_LOGGED_IN, session.login());
        EXPECT_EQ(0u, countOf(module.card().takeCommands(), kInsVerifyPin));

        EXPECT_EQ(CKR_OK, end(session));
        EXPECT_EQ(CKR_OK, signInLogin(module.openAsUser()));
        // Closing the last session also ends the real login; otherwise the next round could not
        // start its emulated one.
        C_CloseAllSessions(EidModule::kSlot);
    }
}

TEST(UserTypes, ASessionOpenedUnderAnEmulatedLoginSharesItAndCanEndIt)
{
    EidModule module(withKey());
    const Session first = module.open();
    ASSERT_EQ(CKR_OK, first.login(CKU_CUSTOM_EMULATE_USER, "1"));
    EXPECT_EQ(CKS_RO_USER_FUNCTIONS, module.open(kReadOnly).state());
    const Session later = module.open();
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, later.state());

    // The login belongs to the program and not to the session that made it, so it lasts while
    // other sessions are open.
    ASSERT_EQ(CKR_OK, first.close());
    EXPECT_EQ(CKR_OK, later.logout());
    // Private keys were visible through the emulated login and must disappear with it.
    EXPECT_TRUE(later.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).empty());
    EXPECT_EQ(CKR_OK, later.login());
}

TEST(UserTypes, TheOfficersSessionPinLogsInButUnblocksNothing)
{
    EidModule module;
    describePins(module, {3, 0x13, 2, 6, 3, 0x13, 4, 0, 1, 0x02, 4, 0});
    const Session session = module.open();
    const Bytes sessionPin = makeSessionPin(module.card(), kAdmin, kSoPin);
    EXPECT_EQ(CKR_PIN_INCORRECT, session.loginWith(CKU_CUSTOM_SO_SESSION_PIN, Bytes(sessionPin.size(), 0)));
    // Looks at the state through a read-only session and closes it at once, because PKCS #11
    // allows no officer's login while a read-only session is open.
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, [&] {
        const Session readOnly = module.open(kReadOnly);
        const CK_STATE state = readOnly.state();
        readOnly.close();
        return state;
    }());
    ASSERT_EQ(CKR_OK, session.loginWith(CKU_CUSTOM_SO_SESSION_PIN, sessionPin));
    EXPECT_EQ(CKS_RW_SO_FUNCTIONS, session.state());
    // The session holds a session PIN and not the officer's PIN itself, which unblocking needs.
    EXPECT_EQ(CKR_GENERAL_ERROR, session.initPin("2468"));
    EXPECT_EQ(3, triesOf(module.card(), kAdmin));
}

TEST(Login, SendsThePinOnceWhereSessionPinsAreUsed)
{
    // Counts the commands that contain the PIN block anywhere, whatever their instruction. Without
    // session PINs, a login and two signatures give 3; with them, the login alone gives 1.
    const auto countPins = [](const EidSetup& setup) {
        EidModule module(withKey(setup));
        const Session session = module.openAsUser();
        EXPECT_EQ(CKR_OK, signInLogin(session));
        EXPECT_EQ(CKR_OK, signInLogin(session));
        const Commands commands = module.card().takeCommands();
        const Bytes block = pinBlockOf(kUserPin);
        return std::count_if(commands.begin(), commands.end(), [&](const Bytes& command) {
            return std::search(command.begin(), command.end(), block.begin(), block.end()) != command.end();
        });
    };
    EXPECT_EQ(1, countPins(withSessionPins()));
    EXPECT_EQ(3, countPins({}));
    EXPECT_EQ(3, countPins(withoutSessionPins()));
}

TEST(Login, OutlastsOtherLoginsAndResetsUnlessItNeedsASessionPin)
{
    const struct
    {
        PinPadMode reader;
        const char* settings;
        bool lasts;
    } rows[] = {
        {PinPadMode::None, "", true},
        {PinPadMode::None, "SessionPinP11=1", false},
        {PinPadMode::Direct, "", false},
        {PinPadMode::Direct, "SessionPinP11=0", true},
        {PinPadMode::Direct, "ExceptionP11=0x40000000", true},
        {PinPadMode::Direct, "P11NonPPadReaders=des", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << nameOf(row.reader) << " " << row.settings);
        EidModule module(withKey({{}, "", row.settings, row.reader}));
        const CK_SLOT_ID otherProgram = module.plugOtherProgram();
        // Two events that take away what the card remembers of a login: a login by another
        // program, and a reset.
        const std::function<void()> events[] = {[&] { module.openAsUser(otherProgram); },
                                                [&] { module.card().reset(); }};
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kRsaKey);
        for (const auto& happen : events) {
            happen();
            // Signing comes first, because it is the failed use that makes the module notice the
            // loss and end the login.
            EXPECT_EQ(row.lasts, signWith(session, key) == CKR_OK) << &happen - events;
            // Where the login was lost, this one succeeds and also prepares the next event.
            EXPECT_EQ(row.lasts ? CKR_USER_ALREADY_LOGGED_IN : CKR_OK, session.login());
        }
        EXPECT_EQ(3, triesOf(module.card(), kUser));
    }
}

TEST(Login, IsNotBlockedByStaleSessionPinsWhereEachCostsATry)
{
    EidModule module(withKey(with(&EidProfile::strict, true, withSessionPins())));
    std::vector<Session> programs;
    for (int i = 0; i < 5; ++i) // each login ends the session PIN of the one before
        programs.push_back(module.openAsUser(module.plugOtherProgram()));
    // Four of the five programs hold a stale session PIN. At one try each they would use up the
    // counter of three, so the module has to stop while one is left.
    for (const Session& program : programs)
        signInLogin(program);
    EXPECT_EQ(1, triesOf(module.card(), kUser));
}

TEST(Login, KeepsTheTokensFlagsUpToDate)
{
    constexpr CK_FLAGS kWatched = CKF_LOGIN_REQUIRED | CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY;
    EidModule module;
    const Session session = module.open();
    session.login(CKU_USER, "0000");
    // The counter goes from 3 to 2 here and to 1 with the wrong old PIN of C_SetPIN, which adds
    // the flag for the final try. The right PIN then clears both warnings, and the login flag
    // returns with the logout.
    EXPECT_EQ(CKF_LOGIN_REQUIRED | CKF_USER_PIN_COUNT_LOW, module.tokenInfo().flags & kWatched);
    session.setPin("0000", "2468");
    EXPECT_EQ(kWatched, module.tokenInfo().flags & kWatched);
    session.login();
    EXPECT_EQ(0u, module.tokenInfo().flags & kWatched);
    session.logout();
    EXPECT_EQ(CKF_LOGIN_REQUIRED, module.tokenInfo().flags & kWatched);
}

TEST(Login, LogsNoPin)
{
    // Too long to turn up by chance.
    constexpr char kFirst[] = "9753186420", kSecond[] = "9753186421", kOfficers[] = "9753186422";
    const TraceLog log;
    EidModule module(
        withKey(with(&EidProfile::userPin, kFirst, with(&EidProfile::adminPin, kOfficers, withSessionPins()))));
    // Comes before the session is opened, since C_InitToken would otherwise answer
    // CKR_SESSION_EXISTS.
    ASSERT_EQ(CKR_OK, initToken(kOfficers));
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, kFirst));
    ASSERT_EQ(CKR_OK, signInLogin(session));
    ASSERT_EQ(CKR_OK, session.setPin(kFirst, kSecond));
    // Possible without a logout, because C_SetPIN has ended the user's login.
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kOfficers));
    ASSERT_EQ(CKR_OK, session.initPin(kFirst));

    const std::string text = log.text();
    // Proves that the calls were logged at all; with an empty log the search for secrets would
    // pass without meaning.
    for (const char* line : {"CP11Token::InitToken(0x", "CP11Token_eiD::InitToken( )\n", "CP11Token_eiD::InitPIN( )\n",
                             "Requested role does not support session PIN !\n"})
        EXPECT_NE(std::string::npos, text.find(line)) << line;
    // The hex forms are the characters 9753 in ASCII, as a dump of a command would show them, with
    // and without blanks.
    for (const char* secret : {"97531864", "39 37 35 33", "39373533"})
        EXPECT_EQ(std::string::npos, text.find(secret)) << secret;
}

TEST(Login, TakesASessionPinWhicheverFeatureOffersIt)
{
    // Each value must be enough by itself for the card's session PIN to be accepted.
    for (const uint8_t features : {0x22, 0x24}) {
        EidModule module;
        module.card().forgeInformation(kFeatures, {0, features, 0, 0, 0, 5});
        module.insertCard();
        const Bytes sessionPin = makeSessionPin(module.card(), kUser, kUserPin);
        EXPECT_EQ(CKR_OK, module.open().loginWith(CKU_CUSTOM_USER_SESSION_PIN, sessionPin));
    }
}
