/// PINs that programs hold while another program changes them.
#include "tests/token/fixture/held_pins.h"
#include "tests/token_ias/login/card_pins.h"

namespace {

constexpr char kNewUserPin[] = "24682468";
constexpr char kNewSoPin[] = "86428642";

const Attributes kPrivateKeys = {{CKA_CLASS, CKO_PRIVATE_KEY}};

// Takes a handle found while logged in, since after a login has ended a search finds no private
// keys.
CK_RV signWith(const Session& session, CK_OBJECT_HANDLE key)
{
    return session.sign(key, CKM_ECDSA_SHA256, bytesOf("text")).code;
}

/// The usual card, but for a PIN that the first wrong value blocks.
ModuleSetup withSingleTry(uint8_t reference)
{
    // The maximum is lowered too, because a right PIN would otherwise set the tries back to more
    // than one.
    return withPin(reference, &IasPinProfile::tries, 1, withPin(reference, &IasPinProfile::maxTries, 1));
}

/// A mistyped PIN that costs a try, somewhere else.
void mistypeElsewhere(TestModule& module, uint8_t reference)
{
    EXPECT_FALSE(hasValue(module.card(), reference, "999999"));
}

} // namespace

TEST(OldPin, CostsWhatAllTokensAreMeasuredBy)
{
    for (const HeldPinStory& story : storiesOfHeldPins()) {
        // The index is worked out from addresses, so storiesOfHeldPins() has to return the same
        // container at both calls.
        SCOPED_TRACE(&story - storiesOfHeldPins().data());
        TestModule module(withKeys());
        const uint8_t reference = story.userType == CKU_SO ? kAdmin : kUser;
        const PinOnCard pin = {
            [&](const char* from, const char* to) { changeElsewhere(module.card(), reference, from, to); },
            [&] { return triesOf(module.card(), reference); }};
        EXPECT_EQ(story.spentTries, countSpentTries(module, story, pin)) << story.what;
    }
}

TEST(OldPin, CostsOneTryHoweverManyProgramsSendIt)
{
    struct Program
    {
        Session session;
        CK_OBJECT_HANDLE key;
    };
    const std::pair<const char*, std::function<void(const Session&)>> rows[] = {
        {"C_SetPIN", [](const Session& session) { EXPECT_EQ(CKR_OK, session.setPin(kUserPin, kNewUserPin)); }},
        {"C_InitPIN",
         [](const Session& session) {
             ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
             EXPECT_EQ(CKR_OK, session.initPin(kNewUserPin));
             EXPECT_EQ(CKR_OK, session.logout());
         }},
    };
    for (const auto& [how, change] : rows) {
        SCOPED_TRACE(how);
        TestModule module(withKeys());
        std::vector<Program> programs;
        for (int i = 0; i < 4; ++i) {
            const Session session = module.openAsUser(module.plugOtherProgram());
            programs.push_back({session, session.findOne(CKO_PRIVATE_KEY, kEcKey)});
        }
        change(module.open());

        for (const Program& program : programs) {
            // The first program sends the old PIN and takes the tries from 3 to 2. The other three
            // give the same answer while the count stays at 2, so they do not send it.
            EXPECT_EQ(CKR_PIN_INCORRECT, signWith(program.session, program.key));
            EXPECT_NE(CKR_OK, signWith(program.session, program.key));
            EXPECT_EQ(2, triesOf(module.card(), kUser));
        }
        // This waits until all old PINs have been dealt with, because a right PIN sets the tries
        // back and would hide what they cost.
        for (const Program& program : programs) {
            EXPECT_EQ(CKR_OK, program.session.login(CKU_USER, kNewUserPin));
            EXPECT_EQ(CKR_OK, signWith(program.session, program.key));
        }
    }
}

TEST(OldPin, OfTheAdministratorCostsOneTryHoweverManyProgramsSendIt)
{
    TestModule module;
    std::vector<Session> officers;
    for (int i = 0; i < 4; ++i) {
        officers.push_back(module.open(kReadWrite, module.plugOtherProgram()));
        ASSERT_EQ(CKR_OK, officers.back().login(CKU_SO, kSoPin));
    }
    const Session changing = module.open();
    ASSERT_EQ(CKR_OK, changing.login(CKU_SO, kSoPin));
    ASSERT_EQ(CKR_OK, changing.setPin(kSoPin, kNewSoPin));

    for (const Session& officer : officers) {
        EXPECT_EQ(CKR_PIN_INCORRECT, officer.initPin("2468"));
        // The refusal has ended this officer's login, so the repeat fails for want of a login and
        // costs no further try.
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, officer.initPin("2468"));
        EXPECT_EQ(2, triesOf(module.card(), kAdmin));
    }
    for (const Session& officer : officers) {
        ASSERT_EQ(CKR_OK, officer.login(CKU_SO, kNewSoPin));
        EXPECT_EQ(CKR_OK, officer.initPin("2468"));
    }
}

TEST(OldPin, EndsTheLoginWhenTheCardRefusesIt)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser(), other = module.open(kReadOnly);
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kEcKey);
    // The search starts while the user is logged in and is read after the login has ended, so it
    // shows whether a key can still slip out of its results.
    ASSERT_EQ(CKR_OK, C_FindObjectsInit(other, nullptr, 0));
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, module.plugOtherProgram()).setPin(kUserPin, kNewUserPin));

    EXPECT_EQ(CKR_PIN_INCORRECT, signWith(session, key));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, other.state());
    EXPECT_TRUE(module.tokenInfo().flags & CKF_LOGIN_REQUIRED);
    EXPECT_TRUE(module.tokenInfo().flags & CKF_USER_PIN_COUNT_LOW);
    EXPECT_TRUE(session.find(kPrivateKeys).empty());
    CK_OBJECT_HANDLE found[100];
    CK_ULONG count = 0;
    ASSERT_EQ(CKR_OK, C_FindObjects(other, found, std::size(found), &count));
    EXPECT_EQ(found + count, std::find(found, found + count, key));

    // The new login lasts: the other program's change has been noticed.
    ASSERT_EQ(CKR_OK, other.login(CKU_USER, kNewUserPin));
    EXPECT_EQ(CKR_OK, signWith(session, key));
    // One session is left, so closing this one must not end the login, though it was the one that
    // logged in.
    ASSERT_EQ(CKR_OK, other.close());
    EXPECT_EQ(CKR_OK, signWith(session, key));
}

TEST(OldPin, EndsTheLoginAlsoOfItsSessionPin)
{
    ModuleSetup setup = withKeys(withSettings("ExceptionP11=0x80000000"));
    setup.pinPad = PinPadMode::Direct;
    TestModule module(setup);
    const Session session = module.open();
    module.pinPad().press("1234E");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kEcKey);
    changeElsewhere(module.card(), kUser, kUserPin, kNewUserPin);

    EXPECT_NE(CKR_OK, signWith(session, key));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    // The session PIN is refused in place of the user PIN, so the old login ends and costs no try.
    EXPECT_EQ(3, triesOf(module.card(), kUser));
    module.pinPad().press("24682468E");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    EXPECT_EQ(CKR_OK, signWith(session, key));

    // The session PIN of another program's login takes the place of ours, and must outlive our login.
    const auto send = [&](uint8_t step, const Bytes& data) {
        // The command is built by hand from class, instruction, step, PIN reference and length,
        // with the data and an expected length of 0 behind it.
        const Bytes header{0x00, kVerify, step, kUser, static_cast<uint8_t>(data.size())};
        return module.card().transmitUnseen(header + data + Bytes{0x00});
    };
    const Bytes challenge(8, 0x55);
    send(0xFB, challenge);
    send(0xFC, pinBlockOf(kNewUserPin));
    // The answer holds 8 bytes and then the status; the first 8 are the other program's session
    // PIN.
    const Bytes theirs = slice(send(0xFD, challenge), 0, challenge.size());
    EXPECT_EQ(CKR_PIN_INCORRECT, signWith(session, key));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    // A status of 90 00 shows that ending our login has left their session PIN in force.
    EXPECT_EQ((Bytes{0x90, 0x00}), send(0xFE, theirs));
}

TEST(OldPin, EndsTheLoginAlsoWithItsLastTry)
{
    TestModule module(withSingleTry(kAdmin));
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    changeElsewhere(module.card(), kAdmin, kSoPin, kNewSoPin);
    // The old PIN spends the single try, so this is a block and not a wrong PIN, and even the new
    // PIN is refused afterwards.
    EXPECT_EQ(CKR_PIN_LOCKED, session.initPin("2468"));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(CKR_PIN_LOCKED, session.login(CKU_SO, kNewSoPin));
}

TEST(OldPin, IsNeverSentOnItsLastTryThoughNothingTellsOfTheChange)
{
    TestModule module(withKeys());
    std::vector<Session> users, officers;
    for (int i = 0; i < 4; ++i) {
        users.push_back(module.openAsUser(module.plugOtherProgram()));
        officers.push_back(module.open(kReadWrite, module.plugOtherProgram()));
        ASSERT_EQ(CKR_OK, officers.back().login(CKU_SO, kSoPin));
    }
    // As on a reader's keypad, where nobody is authenticated who could raise the card's counter.
    changeElsewhere(module.card(), kUser, kUserPin, kNewUserPin);
    changeElsewhere(module.card(), kAdmin, kSoPin, kNewSoPin);

    for (const Session& user : users)
        EXPECT_EQ(CKR_PIN_INCORRECT, signWith(user, kEcKey));
    for (const Session& officer : officers)
        EXPECT_EQ(CKR_PIN_INCORRECT, officer.initPin("2468"));
    // Four programs hold each old PIN, but the tries go from 3 to 2 to 1 and stay there. After two
    // sends a held PIN is turned away unsent, with the answer for a wrong one.
    EXPECT_EQ(1, triesOf(module.card(), kUser));
    EXPECT_EQ(1, triesOf(module.card(), kAdmin));

    // The last try is enough for the new PIN, and its success gives the tries back for the
    // programs that follow.
    for (const Session& user : users) {
        EXPECT_EQ(CKR_OK, user.login(CKU_USER, kNewUserPin));
        EXPECT_EQ(CKR_OK, signWith(user, kEcKey));
    }
    for (const Session& officer : officers) {
        EXPECT_EQ(CKR_OK, officer.login(CKU_SO, kNewSoPin));
        EXPECT_EQ(CKR_OK, officer.initPin(kNewUserPin));
    }
}

TEST(OldPin, OfAnotherProgramEndsNoLoginWithTheNewOne)
{
    TestModule module(withKeys());
    const Session theirs = module.openAsUser(module.plugOtherProgram()), session = module.open();
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, module.plugOtherProgram()).setPin(kUserPin, kNewUserPin));
    EXPECT_EQ(CKR_PIN_INCORRECT, signWith(theirs, kEcKey));
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, kNewUserPin));
    // The tries drop without a change of the PIN, and the held value is still the right one.
    mistypeElsewhere(module, kUser);
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
}

TEST(OldPin, IsNotSuspectedForALostTryAlone)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    mistypeElsewhere(module, kUser);
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    // The mistyped value left 2 tries; the held PIN was sent all the same, was right and brought
    // back 3.
    EXPECT_EQ(3, triesOf(module.card(), kUser));
}

TEST(HeldPin, LeavesItsLastTryToTheHolder)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    for (int i = 0; i < 2; ++i)
        mistypeElsewhere(module, kUser);
    // Two mistyped values leave 1 of 3 tries. The held PIN is right, but the module gives up the
    // login rather than risk the last try; a PIN given anew by the holder may use it.
    EXPECT_EQ(CKR_PIN_INCORRECT, signWith(session, kEcKey));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(1, triesOf(module.card(), kUser));
    EXPECT_EQ(CKR_OK, session.login());
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
}

// Here 1 is the full count, so a rule that holds back at one try left would stop all signatures.
// The loop signs twice because the first success must not change that.
TEST(HeldPin, ServesAlsoWhenItNeverHasMoreThanOneTry)
{
    TestModule module(withKeys(withSingleTry(kUser)));
    const Session session = module.openAsUser();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
}
