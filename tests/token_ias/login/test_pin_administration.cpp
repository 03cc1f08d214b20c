/// C_SetPIN, C_InitPIN and C_InitToken with PINs that the program gives.
#include "tests/token_ias/login/card_pins.h"

TEST(SetPin, ChangesThePinOfTheSessionsRoleAndEndsTheLogin)
{
    const struct
    {
        const char* who;
        std::optional<CK_USER_TYPE> userType;
        uint8_t reference;
        const char* pin;
    } rows[] = {
        {"nobody", std::nullopt, kUser, kUserPin},
        {"the user", CKU_USER, kUser, kUserPin},
        {"the SO", CKU_SO, kAdmin, kSoPin},
        {"who gave the signature PIN", CKU_CONTEXT_SPECIFIC, kSignature, kSignaturePin},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.who);
        TestModule module(withKeys());
        const Session session = module.open(), other = module.open();
        ASSERT_EQ(CKR_OK, row.userType ? session.login(*row.userType, row.pin) : CKR_OK);
        EXPECT_EQ(CKR_OK, session.setPin(row.pin, "24682468"));

        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_TRUE(hasValue(module.card(), row.reference, "24682468"));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, other.state());
        EXPECT_TRUE(other.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).empty());
        EXPECT_TRUE(module.tokenInfo().flags & CKF_LOGIN_REQUIRED);
    }
}

TEST(SetPin, RefusesWhatItCannotDo)
{
    const ModuleSetup usual;
    const struct
    {
        const char* what;
        ModuleSetup setup;
        const char* oldPin;
        const char* newPin;
        CK_RV code;
        CK_FLAGS session = kReadWrite;
    } rows[] = {
        {"read-only session", usual, kUserPin, "2468", CKR_SESSION_READ_ONLY, kReadOnly},
        {"wrong PIN", usual, "9999", "2468", CKR_PIN_INCORRECT},
        {"wrong PIN, last try", withPin(kUser, &IasPinProfile::tries, 1), "9999", "2468", CKR_PIN_LOCKED},
        {"blocked", withPin(kUser, &IasPinProfile::tries, 0), kUserPin, "2468", CKR_PIN_LOCKED},
        {"never set", withPin(kUser, &IasPinProfile::value, ""), kUserPin, "2468", CKR_PIN_LOCKED},
        {"short new PIN", usual, kUserPin, "24", CKR_PIN_LEN_RANGE},
        {"no new PIN and no windows", withSettings("ExceptionP11=0x80000000"), kUserPin, nullptr, CKR_ARGUMENTS_BAD},
        {"no old PIN and no program", usual, nullptr, "2468", CKR_FUNCTION_FAILED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(row.setup);
        EXPECT_EQ(row.code, module.open(row.session).setPin(row.oldPin, row.newPin));
        EXPECT_FALSE(hasValue(module.card(), kUser, "2468"));
    }
}

TEST(SetPin, ThatIsRefusedKeepsTheLoginButNotTheChosenRole)
{
    TestModule module;
    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    EXPECT_EQ(CKR_PIN_INCORRECT, session.setPin(kUserPin, "2468"));
    EXPECT_EQ(2, triesOf(module.card(), kSignature));
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());

    EXPECT_EQ(CKR_OK, session.setPin(kUserPin, "2468"));
    EXPECT_TRUE(hasValue(module.card(), kUser, "2468"));
}

TEST(SetPin, PutsASignaturePinIntoServiceFromAReadOnlySession)
{
    TestModule module(withFirstValue(kSignature));
    const Session session = module.open(kReadOnly);
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_QPIN_ENABLE, nullptr));
    EXPECT_EQ(CKR_OK, session.setPin(kSignaturePin, "135790"));
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, "135790"));
}

TEST(SetPin, EndsTheLoginAlsoWhenTheCountersCannotBeWritten)
{
    for (const bool isOfficer : {false, true}) {
        TestModule module;
        const Session session = module.open();
        const char* pin = isOfficer ? kSoPin : kUserPin;
        ASSERT_EQ(CKR_OK, session.login(isOfficer ? CKU_SO : CKU_USER, pin));
        module.card().fault(CardFault::Status, 1, kUpdateBinary, 0x6581);
        EXPECT_EQ(CKR_OK, session.setPin(pin, "24682468"));

        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
        EXPECT_EQ(CKR_OK, session.login(isOfficer ? CKU_SO : CKU_USER, "24682468"));
    }
}

TEST(PinAdministration, SucceedsOnceTheCardHasTheNewPinWhicheverCommandFails)
{
    for (const bool isOfficer : {false, true})
        for (const CardFault fault : {CardFault::Status, CardFault::Lost}) {
            TestModule module(withKeys());
            const Session session = module.open();
            std::string pin = kUserPin, other = "2468";
            const auto change = [&] {
                EXPECT_EQ(CKR_OK, isOfficer ? session.login(CKU_SO, kSoPin) : session.login(CKU_USER, pin.c_str()));
                module.card().takeCommands();
                return [&] {
                    return isOfficer ? session.initPin(other.c_str()) : session.setPin(pin.c_str(), other.c_str());
                };
            };
            ASSERT_EQ(CKR_OK, change()());
            const int commands = static_cast<int>(module.card().takeCommands().size());
            std::swap(pin, other);
            C_Logout(session);
            for (int failing = 1; failing <= commands; ++failing) {
                SCOPED_TRACE(testing::Message() << (isOfficer ? "C_InitPIN, " : "C_SetPIN, ") << "fault "
                                                << static_cast<int>(fault) << " at command " << failing);
                const auto run = change();
                module.card().fault(fault, failing, kAnyIns, 0x6F00);
                const CK_RV code = run();
                module.card().clearFaults();
                const Commands sent = module.card().takeCommands();
                EXPECT_FALSE(isAnyVerified(module.card()));

                const bool isChanged = hasValue(module.card(), kUser, other);
                const uint8_t instruction = isOfficer ? kResetRetryCounter : kChangeReferenceData;
                const bool isUncertain = fault == CardFault::Lost && sent.at(failing - 1)[1] == instruction;
                EXPECT_EQ(isChanged && !isUncertain, code == CKR_OK);
                if (isChanged)
                    std::swap(pin, other);
                C_Logout(session);
                ASSERT_EQ(CKR_OK, session.login(CKU_USER, pin.c_str()));
                EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
                ASSERT_EQ(CKR_OK, session.logout());
            }
        }
}

TEST(SetPin, ServesAtOnceWhenAnotherProgramHasUnblockedThePin)
{
    TestModule module(withPin(kUser, &IasPinProfile::tries, 0));
    const Session session = module.open();
    EXPECT_EQ(CKR_PIN_LOCKED, session.setPin(kUserPin, "2468"));
    unblockElsewhere(module.card(), kUser, kUserPin);
    EXPECT_EQ(CKR_OK, session.setPin(kUserPin, "2468"));
}

TEST(SetPin, IsNoticedByOtherProgramsButNotTakenForTheirs)
{
    TestModule module;
    const CK_SLOT_ID otherSlot = module.plugOtherProgram();
    const Session theirs = module.openAsUser(otherSlot), ours = module.open();
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close()); // their token learns where the card's counter stands
    ASSERT_EQ(CKR_OK, ours.setPin(kUserPin, "2468"));
    ASSERT_EQ(CKR_OK, ours.login(CKU_USER, "2468"));

    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, ours.state());
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close());
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, theirs.state());
}

TEST(InitPin, GivesTheUserANewPinUnderTheSecurityOfficersLogin)
{
    for (const ModuleSetup& setup :
         {withPin(kUser, &IasPinProfile::tries, 0), withPin(kUser, &IasPinProfile::value, "")}) {
        TestModule module(setup);
        const Session session = module.open();
        ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
        EXPECT_EQ(CKR_PIN_LEN_RANGE, session.initPin("24"));
        EXPECT_EQ(CKR_OK, session.initPin("2468"));

        EXPECT_EQ(CKS_RW_SO_FUNCTIONS, session.state());
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKF_USER_PIN_INITIALIZED,
                  module.tokenInfo().flags & (CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_LOCKED));
        ASSERT_EQ(CKR_OK, session.logout());
        EXPECT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
    }
}

TEST(InitPin, UnblocksASignaturePinThatTheAdministratorsPinUnblocks)
{
    TestModule module(withPin(kSignature, &IasPinProfile::unblockingMethod, 0x42));
    const Session first = module.open(), second = module.open();
    ASSERT_EQ(CKR_OK, first.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKR_OK, second.login(CKU_CUSTOM_QPIN_UNBLOCK, "135790"));
    EXPECT_TRUE(hasValue(module.card(), kSignature, "135790"));
    EXPECT_TRUE(hasValue(module.card(), kUser, kUserPin));
}

TEST(InitPin, SpendsNoTryOfAnotherUnblockingPinOnTheAdministratorsPin)
{
    TestModule module;
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.login(CKU_CUSTOM_QPIN_UNBLOCK, "135790"));
    EXPECT_EQ(3, triesOf(module.card(), kPuk));
}

TEST(InitPin, LeavesTheUsersPinToBeChangedWhenNobodyMayUnblockTheSignaturePin)
{
    for (const bool isLoggedIn : {false, true}) {
        TestModule module;
        const Session session = isLoggedIn ? module.openAsUser() : module.open();
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.login(CKU_CUSTOM_QPIN_UNBLOCK, "135790"));
        EXPECT_EQ(CKR_OK, session.setPin(kUserPin, "2468"));
        EXPECT_EQ(3, triesOf(module.card(), kSignature));
    }
}

TEST(InitPin, AddressesTheSignaturePinOnlyAsLongAsItsLoginLasts)
{
    const std::pair<const char*, std::function<void(TestModule&, Session&)>> rows[] = {
        {"C_Logout", [](TestModule&, Session& session) { EXPECT_EQ(CKR_OK, session.logout()); }},
        {"the last C_CloseSession",
         [](TestModule& module, Session& session) {
             EXPECT_EQ(CKR_OK, session.close());
             session = module.open();
         }},
        {"C_CloseAllSessions",
         [](TestModule& module, Session& session) {
             EXPECT_EQ(CKR_OK, C_CloseAllSessions(TestModule::kSlot));
             session = module.open();
         }},
    };
    for (const auto& [how, end] : rows) {
        SCOPED_TRACE(how);
        TestModule module(withPin(kSignature, &IasPinProfile::unblockingMethod, 0x42)); // as the user's
        Session session = module.open();
        ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
        end(module, session);
        ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
        EXPECT_EQ(CKR_OK, session.initPin("2468"));
        EXPECT_TRUE(hasValue(module.card(), kUser, "2468"));
        EXPECT_TRUE(hasValue(module.card(), kSignature, kSignaturePin));
    }
}

TEST(InitPin, AddressesAnEnabledSignaturePinAlsoAfterALogout)
{
    TestModule module(withPin(kSignature, &IasPinProfile::unblockingMethod, 0x42, withFirstValue(kSignature)));
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_QPIN_ENABLE, nullptr));
    ASSERT_EQ(CKR_OK, session.login());
    ASSERT_EQ(CKR_OK, session.logout());
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKR_OK, session.initPin("135790"));
    EXPECT_TRUE(hasValue(module.card(), kSignature, "135790"));
}

TEST(PinAdministration, CallsAPinLockedOnlyWhenItIs)
{
    const struct
    {
        const char* what;
        const char* newPin;
        std::optional<CardFault> fault;
        CK_RV code;
    } rows[] = {
        {"a PIN that the card's rules forbid", "7757", std::nullopt, CKR_PIN_INVALID},
        {"a PIN that the module's rules forbid", "2345", std::nullopt, CKR_PIN_INVALID},
        {"the card is pulled", "2468", CardFault::Remove, CKR_DEVICE_REMOVED},
        {"the card fails", "2468", CardFault::Status, CKR_DEVICE_ERROR},
    };
    for (const auto& row : rows)
        for (const bool isOfficer : {false, true}) {
            SCOPED_TRACE(testing::Message() << (isOfficer ? "C_InitPIN, " : "C_SetPIN, ") << row.what);
            ModuleSetup setup = withPin(kUser, &IasPinProfile::maxAdjacentChars, 1);
            setup.profile.pinPolicy = 2;
            TestModule module(setup);
            const Session session = module.open();
            ASSERT_EQ(CKR_OK, isOfficer ? session.login(CKU_SO, kSoPin) : CKR_OK);
            if (row.fault)
                module.card().fault(*row.fault, 1, isOfficer ? kResetRetryCounter : kChangeReferenceData, 0x6F00);
            EXPECT_EQ(row.code, isOfficer ? session.initPin(row.newPin) : session.setPin(kUserPin, row.newPin));
        }
}

TEST(PinAdministration, ShowsTheTriesThatItsFailuresHaveCost)
{
    constexpr CK_FLAGS kUserTries = CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED;
    constexpr CK_FLAGS kSoTries = CKF_SO_PIN_COUNT_LOW | CKF_SO_PIN_FINAL_TRY | CKF_SO_PIN_LOCKED;
    const struct
    {
        const char* what;
        std::function<CK_RV(TestModule&)> fail;
        std::vector<CK_FLAGS> flags;
    } rows[] = {
        {"C_SetPIN",
         [](TestModule& module) { return module.open().setPin("9999", "2468"); },
         {CKF_USER_PIN_COUNT_LOW, CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY, CKF_USER_PIN_LOCKED}},
        {"C_InitToken",
         [](TestModule&) { return initToken("99999999"); },
         {CKF_SO_PIN_COUNT_LOW, CKF_SO_PIN_COUNT_LOW | CKF_SO_PIN_FINAL_TRY, CKF_SO_PIN_LOCKED}},
        {"C_InitPIN",
         [](TestModule& module) {
             const Session session = module.open();
             EXPECT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
             changeElsewhere(module.card(), kAdmin, kSoPin, "86428642");
             return session.initPin("2468");
         },
         {CKF_SO_PIN_COUNT_LOW}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(withSettings("ExceptionP11=1"));
        for (const CK_FLAGS expected : row.flags) {
            EXPECT_NE(CKR_OK, row.fail(module));
            EXPECT_EQ(expected, module.tokenInfo().flags & (kUserTries | kSoTries));
        }
    }
}

TEST(InitPin, NeverReportsSuccessWithoutHavingWritten)
{
    const ModuleSetup neverSet = withPin(kUser, &IasPinProfile::value, "");
    const auto nothing = [](TestModule&, const Session&) {};
    const struct
    {
        const char* what;
        ModuleSetup setup;
        std::function<void(TestModule&, const Session&)> before;
        CK_RV code = CKR_USER_NOT_LOGGED_IN;
    } rows[] = {
        {"public session", {}, nothing},
        {"user session", {}, [](TestModule&, const Session& session) { session.login(); }},
        {"public session, PIN never set", neverSet, nothing},
        {"no administrator's PIN", withPin(kAdmin, &IasPinProfile::value, ""), nothing},
        {"the SO logged in through another session",
         {},
         [](TestModule& module, const Session&) { module.open().login(CKU_SO, kSoPin); }},
        {"the SO logged out through another session", neverSet,
         [](TestModule& module, const Session& session) {
             session.login(CKU_SO, kSoPin);
             module.open().logout();
         }},
        {"the SO has changed the PIN of the login", neverSet,
         [](TestModule&, const Session& session) {
             session.login(CKU_SO, kSoPin);
             session.setPin(kSoPin, "86428642");
         }},
        {"the administrator's PIN has its first value", withFirstValue(kAdmin),
         [](TestModule&, const Session& session) { session.login(CKU_CUSTOM_EMULATE_SO, nullptr); }, CKR_PIN_EXPIRED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(row.setup);
        const Session session = module.open();
        row.before(module, session);
        EXPECT_EQ(row.code, session.initPin("2468"));
        EXPECT_EQ(0u, countOf(module.card().takeCommands(), kResetRetryCounter));
    }
}

TEST(InitPin, TellsThatTheAdministratorsPinHasChangedAndTriesTheOldOneOnlyOnce)
{
    TestModule module;
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    changeElsewhere(module.card(), kAdmin, kSoPin, "86428642");
    EXPECT_EQ(CKR_PIN_INCORRECT, session.initPin("2468"));
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("2468"));
    EXPECT_EQ(2, triesOf(module.card(), kAdmin));
    EXPECT_TRUE(hasValue(module.card(), kUser, kUserPin));

    ASSERT_EQ(CKR_OK, session.login(CKU_SO, "86428642"));
    EXPECT_EQ(CKR_OK, session.initPin("2468"));
}

TEST(InitToken, ChecksTheAdministratorsPinAndErasesNothing)
{
    const ModuleSetup noGui = withSettings("ExceptionP11=0x80000000");
    const struct
    {
        const char* what;
        ModuleSetup setup;
        const char* pin;
        bool hasSession;
        CK_RV code;
    } rows[] = {
        {"right PIN", withKeys(), kSoPin, false, CKR_OK},
        {"wrong PIN", {}, kUserPin, false, CKR_PIN_INCORRECT},
        {"a session is open", {}, kSoPin, true, CKR_SESSION_EXISTS},
        {"the settings allow sessions", withSettings("ExceptionP11=1"), kSoPin, true, CKR_OK},
        {"no PIN and no windows", noGui, nullptr, false, CKR_ARGUMENTS_BAD},
        {"first value and no windows", withFirstValue(kAdmin, noGui), kSoPin, false, CKR_PIN_EXPIRED},
        {"a card without that PIN", withPin(kAdmin, &IasPinProfile::value, ""), kSoPin, false, CKR_DEVICE_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(row.setup);
        if (row.hasSession)
            module.open();
        const std::string before = module.card().save();
        EXPECT_EQ(row.code, initToken(row.pin));
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(row.code != CKR_PIN_INCORRECT, before == module.card().save());
    }
}
