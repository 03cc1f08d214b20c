/// Sequences of events around a login: the code, the sessions and the card after each of them.
#include "tests/base/token_eid/login/eid_pins.h"

namespace {

constexpr CK_STATE kPublic = CKS_RW_PUBLIC_SESSION;
constexpr CK_STATE kAsUser = CKS_RW_USER_FUNCTIONS;
constexpr CK_STATE kAsOfficer = CKS_RW_SO_FUNCTIONS;

// What the events of one sequence share. An event may replace the session, and play() refreshes
// the key after each step that ends with the user logged in.
struct Scene
{
    EidModule& module;
    Session session;
    // Not cleared when the login ends, so that a later kSign tries a handle that is no longer
    // valid.
    CK_OBJECT_HANDLE key = 0; // kept from the last login

    RecordedEidCard& card() const { return module.card(); }
};

using Event = std::function<CK_RV(Scene&)>;

// One event and what must hold right after it. Tries left out are expected to be at their full 3.
struct Step
{
    Event event;
    CK_RV code;
    CK_STATE state; // of the old session, and of a new one
    // How many commands to verify a PIN the token itself has sent during the event. It tells a
    // refusal by the card from one that the token decides alone.
    size_t verifications;
    int userTries = 3;
    int adminTries = 3;
};

Event login(CK_USER_TYPE userType, const char* pin)
{
    // Keeps the pointer and not the text, so the PIN must live until the step is played. String
    // literals do.
    return [=](Scene& scene) { return scene.session.login(userType, pin); };
}

Event setPin(const char* oldPin, const char* newPin)
{
    return [=](Scene& scene) { return scene.session.setPin(oldPin, newPin); };
}

/// The event, after another program or a fault has done something.
Event after(const std::function<void(RecordedEidCard&)>& prelude, const Event& event)
{
    // The prelude runs within the step, after the recorded commands were dropped. What it sends as
    // another program is not recorded, so it doesn't add to the verifications.
    return [=](Scene& scene) {
        prelude(scene.card());
        return event(scene);
    };
}

const Event kLogin = login(CKU_USER, kUserPin);
const Event kWrongLogin = login(CKU_USER, "0000");
const Event kOfficerLogin = login(CKU_SO, kSoPin);
const Event kLogout = [](Scene& scene) { return scene.session.logout(); };
const Event kSign = [](Scene& scene) { return signWith(scene.session, scene.key); };

// The officer can't log in while a read-only session is open. That session is closed again so that
// it doesn't disturb the steps that follow.
const Event kOfficerBesideReadOnly = [](Scene& scene) {
    const Session readOnly = scene.module.open(kReadOnly);
    const CK_RV code = scene.session.login(CKU_SO, kSoPin);
    EXPECT_EQ(CKR_OK, readOnly.close());
    return code;
};

// The old handle is invalid after this, so the scene gets a new session for the checks in play(),
// also when closing has reported an error.
const Event kCloseAll = [](Scene& scene) {
    const CK_RV code = C_CloseAllSessions(EidModule::kSlot);
    scene.session = scene.module.open();
    return code;
};

// The card's counter stays as it was, so the token has no sign that the PIN it holds is out of
// date.
void changeUserPin(RecordedEidCard& card) { changeElsewhere(card, kUser, kUserPin, "2468"); }
void raisePinCounter(RecordedEidCard& card) { card.raiseCounters(kPinCounter); }
// The same change, but with the counter raised, which tells the token to give up the PIN that it
// holds.
void changeAndTell(RecordedEidCard& card)
{
    changeUserPin(card);
    raisePinCounter(card);
}
void refuseInformation(RecordedEidCard& card)
{
    for (int i = 0; i < 2; ++i) // the first failure only has the applet selected again
        card.fault(CardFault::Status, 1 + i, kInsInformation, 0x6F00);
}

// Plays the steps in order on one card, so each starts from the sessions, tries and PINs that the
// one before has left.
void play(const EidSetup& setup, const std::vector<Step>& steps)
{
    EidModule module(withKey(setup));
    Scene scene{module, module.open()};
    for (const Step& step : steps) {
        SCOPED_TRACE("step " + std::to_string(&step - steps.data() + 1));
        module.card().takeCommands();
        EXPECT_EQ(step.code, step.event(scene));
        // A fault that was not reached must hit neither the checks below nor the next step.
        module.card().clearFaults();
        EXPECT_EQ(step.verifications, countOf(module.card().takeCommands(), kInsVerifyPin));
        EXPECT_EQ(step.userTries, triesOf(module.card(), kUser));
        EXPECT_EQ(step.adminTries, triesOf(module.card(), kAdmin));
        // Holds after every step, also while somebody is logged in: the token authenticates for an
        // operation and ends it afterwards.
        EXPECT_FALSE(isAuthenticated(module.card()));
        EXPECT_EQ(step.state, scene.session.state());
        // The login is shared by all sessions, so one opened now must be in the same state.
        EXPECT_EQ(step.state, module.open().state());
        // Handles from an earlier login are not used again after a new one.
        if (step.state == kAsUser)
            scene.key = scene.session.findOne(CKO_PRIVATE_KEY, kRsaKey);
        else if (step.state == kPublic) {
            EXPECT_FALSE(showsPrivateKey(scene.session));
        }
    }
}

} // namespace

TEST(LoginStates, RightAndWrongPins)
{
    // Wrong PINs take the user from 3 tries to 2, and a right one brings back 3. Sixteen digits
    // are refused without asking the card. After the third wrong PIN in a row even the right one
    // is refused with no command sent. The officer has a counter of their own, and their login
    // leaves the user's at 0.
    play(withoutSessionPins(), {{kLogout, CKR_USER_NOT_LOGGED_IN, kPublic, 0},
                                {kWrongLogin, CKR_PIN_INCORRECT, kPublic, 1, 2},
                                {login(CKU_USER, "1234567890123456"), CKR_PIN_INCORRECT, kPublic, 0, 2},
                                {kLogin, CKR_OK, kAsUser, 1},
                                {kSign, CKR_OK, kAsUser, 1},
                                {kLogout, CKR_OK, kPublic, 0},
                                {kWrongLogin, CKR_PIN_INCORRECT, kPublic, 1, 2},
                                {kWrongLogin, CKR_PIN_INCORRECT, kPublic, 1, 1},
                                {kWrongLogin, CKR_PIN_LOCKED, kPublic, 1, 0},
                                {kLogin, CKR_PIN_LOCKED, kPublic, 0, 0},
                                {login(CKU_SO, "00000000"), CKR_PIN_INCORRECT, kPublic, 1, 0, 2},
                                {kOfficerLogin, CKR_OK, kAsOfficer, 1, 0}});
}

TEST(LoginStates, BadCallsLeaveARunningLoginAlone)
{
    // A length without a pointer is a bad argument, not a request for the dialog.
    const Event withoutBytes = [](Scene& scene) { return C_Login(scene.session, CKU_USER, nullptr, 4); };
    // With session PINs a login of the user takes two verifications and a signature one, while the
    // officer's login takes one. Calls refused because of the present state reach the card with
    // none, and the signature in the middle shows that the login still works.
    play(withSessionPins(), {{kOfficerBesideReadOnly, CKR_SESSION_READ_ONLY_EXISTS, kPublic, 0},
                             {kLogin, CKR_OK, kAsUser, 2},
                             {kWrongLogin, CKR_USER_ALREADY_LOGGED_IN, kAsUser, 0},
                             {kOfficerLogin, CKR_USER_ANOTHER_ALREADY_LOGGED_IN, kAsUser, 0},
                             {kOfficerBesideReadOnly, CKR_SESSION_READ_ONLY_EXISTS, kAsUser, 0},
                             {withoutBytes, CKR_ARGUMENTS_BAD, kAsUser, 0},
                             {kSign, CKR_OK, kAsUser, 1},
                             {kLogout, CKR_OK, kPublic, 0},
                             {kOfficerLogin, CKR_OK, kAsOfficer, 1},
                             {kOfficerLogin, CKR_USER_ALREADY_LOGGED_IN, kAsOfficer, 0},
                             {kLogin, CKR_USER_ANOTHER_ALREADY_LOGGED_IN, kAsOfficer, 0}});
}

TEST(LoginStates, SessionPinsOfTheApplication)
{
    // The session PIN is made by another program, so the one verification expected in this step is
    // that of the token.
    const Event rightValue = [](Scene& scene) {
        return scene.session.loginWith(CKU_CUSTOM_USER_SESSION_PIN, makeSessionPin(scene.card(), kUser, kUserPin));
    };
    // Before the card has made a session PIN this is refused without a command. Later the same
    // value is checked and found wrong, but the user's own tries stay at 3.
    const Event wrongValue = login(CKU_CUSTOM_USER_SESSION_PIN, "12345678");
    // The application may bring a session PIN whether or not the token makes its own. Only the
    // ordinary login differs, with two verifications or one.
    for (const bool tokenMakesThem : {true, false}) {
        SCOPED_TRACE(tokenMakesThem);
        play(tokenMakesThem ? withSessionPins() : EidSetup(),
             {{wrongValue, CKR_USER_NOT_LOGGED_IN, kPublic, 0}, // the card has made none yet
              {rightValue, CKR_OK, kAsUser, 1},
              {kSign, CKR_OK, kAsUser, 1},
              {kLogout, CKR_OK, kPublic, 0},
              {wrongValue, CKR_PIN_INCORRECT, kPublic, 1},
              {kLogin, CKR_OK, kAsUser, tokenMakesThem ? 2u : 1u}});
    }
}

TEST(LoginStates, APinThatAnotherProgramHasChangedLosesOneTry)
{
    // The token offers the old PIN once, which takes the card from 3 tries to 2, and then ends the
    // login instead of trying again. The next signature fails on its handle and costs nothing.
    // Logging in with the new PIN restores the tries.
    play(withoutSessionPins(), {{kLogin, CKR_OK, kAsUser, 1},
                                {after(changeUserPin, kSign), CKR_PIN_INCORRECT, kPublic, 1, 2},
                                {kSign, CKR_OBJECT_HANDLE_INVALID, kPublic, 0, 2},
                                {login(CKU_USER, "2468"), CKR_OK, kAsUser, 1},
                                {kSign, CKR_OK, kAsUser, 1}});
}

TEST(LoginStates, APinThatAnotherProgramTellsToHaveChangedLosesNone)
{
    // Compared with the case above, the raised counter makes the token drop its PIN before it
    // sends it. The login ends with no verification and all 3 tries left.
    play(withoutSessionPins(), {{kLogin, CKR_OK, kAsUser, 1},
                                {after(changeAndTell, kSign), CKR_USER_NOT_LOGGED_IN, kPublic, 0},
                                {kSign, CKR_OBJECT_HANDLE_INVALID, kPublic, 0},
                                {login(CKU_USER, "2468"), CKR_OK, kAsUser, 1},
                                {kSign, CKR_OK, kAsUser, 1}});
}

TEST(LoginStates, APinThatAnotherProgramHasUnblockedServesAtOnce)
{
    const auto unblock = [](RecordedEidCard& card) {
        // The officer's PIN comes first as the proof, then the new value for the user. The two
        // roles in the call follow the same order.
        const Bytes values = pinBlockOf(kSoPin) + pinBlockOf(kUserPin);
        runElsewhere(card, kInsChangePin, kAdmin, kUser, Bytes{EidPins::kBlockLength, 3} + values);
    };
    const EidSetup blocked = with(&EidProfile::userTries, 0, withoutSessionPins());
    // The first step is refused with no verification because no tries are left. The token must not
    // remember that and has to look at the card again in the second step.
    play(blocked, {{kLogin, CKR_PIN_LOCKED, kPublic, 0, 0}, {after(unblock, kLogin), CKR_OK, kAsUser, 1}});
    const Event change = setPin(kUserPin, "2468");
    // A new module starts from the blocked card again. Changing the PIN needs no separate
    // verification, since the command carries the old PIN itself.
    play(blocked, {{change, CKR_PIN_LOCKED, kPublic, 0, 0}, {after(unblock, change), CKR_OK, kPublic, 0}});
}

TEST(LoginStates, AMovedCounterRefusesNoFreshPin)
{
    // A moved counter casts doubt only on a PIN that is held from before. One that was just
    // entered is used, but for the signature in the third step the held one is dropped without a
    // verification.
    play(withSessionPins(), {{after(raisePinCounter, kLogin), CKR_OK, kAsUser, 2},
                             {kSign, CKR_OK, kAsUser, 1},
                             {after(raisePinCounter, kSign), CKR_USER_NOT_LOGGED_IN, kPublic, 0},
                             {kLogin, CKR_OK, kAsUser, 2},
                             {kSign, CKR_OK, kAsUser, 1}});
}

TEST(LoginStates, ASessionPinThatIsGoneEndsTheLogin)
{
    // Making another session PIN replaces the one that the token holds.
    const auto replace = [](RecordedEidCard& card) { makeSessionPin(card, kUser, kUserPin); };
    // The replaced session PIN is tried once and found wrong, but that costs none of the user's
    // tries. After a change of the user's PIN the login ends without a verification, though the
    // counter was not raised. Without session PINs the same change costs a try.
    play(withSessionPins(), {{kLogin, CKR_OK, kAsUser, 2},
                             {after(replace, kSign), CKR_PIN_INCORRECT, kPublic, 1},
                             {kLogin, CKR_OK, kAsUser, 2},
                             {after(changeUserPin, kSign), CKR_USER_NOT_LOGGED_IN, kPublic, 0}});
}

TEST(LoginStates, AFaultOfTheCardIsNoVerdictOnThePin)
{
    const auto answer = [](uint16_t status) {
        // The card never sees a command that is answered this way. It is not among the recorded
        // ones, so these steps expect 0 verifications and full tries.
        return [=](RecordedEidCard& card) { card.fault(CardFault::Status, 1, kInsVerifyPin, status); };
    };
    // The code follows the status alone, even where the card still has 3 tries: 6200 reads as
    // locked, 6700 as a wrong length, 6985 and 63FF as a wrong PIN. 6F00 is a device error, and
    // when it hits a signature the user stays logged in, so the next one succeeds.
    play(withoutSessionPins(), {{after(answer(0x6F00), kLogin), CKR_DEVICE_ERROR, kPublic, 0},
                                {after(answer(0x6700), kLogin), CKR_PIN_LEN_RANGE, kPublic, 0},
                                {after(answer(0x6985), kLogin), CKR_PIN_INCORRECT, kPublic, 0},
                                {after(answer(0x63FF), kLogin), CKR_PIN_INCORRECT, kPublic, 0},
                                {after(answer(0x6200), kLogin), CKR_PIN_LOCKED, kPublic, 0},
                                {kLogin, CKR_OK, kAsUser, 1},
                                {after(answer(0x6F00), kSign), CKR_DEVICE_ERROR, kAsUser, 0},
                                {kSign, CKR_OK, kAsUser, 1}});
}

TEST(LoginStates, ALostAnswerLeavesNoPinVerified)
{
    // Here the card carries out the command and only its answer is missing. The command is
    // recorded, and the role may be open without the token having been told.
    const auto lose = [](int count) {
        return [=](RecordedEidCard& card) { card.fault(CardFault::Lost, count, kInsVerifyPin); };
    };
    const Event proveOfficer = [](Scene&) { return initToken(kSoPin); };
    // Each failed step must close a role that the card has opened, which play() checks. A lost
    // answer during a signature doesn't end the login.
    play(withSettings("ExceptionP11=1"), {{after(lose(1), kOfficerLogin), CKR_DEVICE_ERROR, kPublic, 1},
                                          {after(lose(1), proveOfficer), CKR_DEVICE_ERROR, kPublic, 1},
                                          {kLogin, CKR_OK, kAsUser, 1},
                                          {after(lose(1), kSign), CKR_DEVICE_ERROR, kAsUser, 1},
                                          {kSign, CKR_OK, kAsUser, 1}});
    // The second verification of a login with session PINs is the one that gets lost, so both are
    // counted.
    play(withSessionPins(), {{after(lose(2), kLogin), CKR_DEVICE_ERROR, kPublic, 2}});
}

TEST(LoginStates, TheLoginEndsAlsoWhenTheCardFails)
{
    // Logging out and closing all sessions report the error of the card, but the token forgets the
    // login in any case. The login after each of them shows that nothing is left in the way.
    play(withSessionPins(), {{kLogin, CKR_OK, kAsUser, 2},
                             {after(refuseInformation, kLogout), CKR_DEVICE_ERROR, kPublic, 0},
                             {kLogin, CKR_OK, kAsUser, 2},
                             {after(refuseInformation, kCloseAll), CKR_DEVICE_ERROR, kPublic, 0},
                             {kLogin, CKR_OK, kAsUser, 2},
                             {kCloseAll, CKR_OK, kPublic, 0}});
}

TEST(LoginStates, AChangeOfThePinEndsTheLogin)
{
    // A wrong old PIN costs a try but keeps the login. A successful change ends it, because the
    // PIN behind it is no longer valid, and restores the tries. No verification is counted for
    // either, as the command for the change carries the old PIN. The same goes for the officer.
    play(withSessionPins(), {{kLogin, CKR_OK, kAsUser, 2},
                             {setPin("0000", "2468"), CKR_PIN_INCORRECT, kAsUser, 0, 2},
                             {setPin(kUserPin, "2468"), CKR_OK, kPublic, 0},
                             {login(CKU_USER, "2468"), CKR_OK, kAsUser, 2},
                             {kSign, CKR_OK, kAsUser, 1},
                             {kLogout, CKR_OK, kPublic, 0},
                             {kOfficerLogin, CKR_OK, kAsOfficer, 1},
                             {setPin(kSoPin, "86428642"), CKR_OK, kPublic, 0},
                             {login(CKU_SO, "86428642"), CKR_OK, kAsOfficer, 1}});
}

TEST(LoginStates, ACardThatIsAuthenticatedAlreadyStillChecksThePin)
{
    EidModule module;
    // The user's role is open before the token does anything, so a card asked only whether it is
    // authenticated would say yes.
    verifyElsewhere(module.card(), kUser, kUserPin);
    EXPECT_EQ(CKR_PIN_INCORRECT, initToken("00000000"));
    // A failed call must not close what another program has opened. It also keeps the card
    // authenticated for the login below.
    ASSERT_TRUE(isAuthenticated(module.card()));
    EXPECT_EQ(CKR_PIN_INCORRECT, module.open().login(CKU_USER, "0000"));
}

TEST(LoginStates, AnOperationLeavesTheAuthenticationOfAnotherProgramAlone)
{
    EidModule module(withKey(withoutSessionPins()));
    const Session session = module.openAsUser();
    verifyElsewhere(module.card(), kUser, kUserPin);
    // Leaves out the login, so that only commands of the signature are counted.
    module.card().takeCommands();
    EXPECT_EQ(CKR_OK, signInLogin(session));
    // The role is open already, so the token neither verifies again nor, as the next check shows,
    // closes it afterwards.
    EXPECT_EQ(0u, countOf(module.card().takeCommands(), kInsVerifyPin));
    EXPECT_TRUE(isAuthenticated(module.card()));
    EXPECT_EQ(CKR_OK, session.logout());
    // Logging out is different: it ends the authentication even if another program has opened it.
    EXPECT_FALSE(isAuthenticated(module.card()));
}

TEST(LoginStates, TheLastSessionLeavesNoRoleAuthenticated)
{
    EidModule module;
    ASSERT_EQ(CKR_OK, module.open().login(CKU_SO, kSoPin));
    // The open role is not the one that was logged in, so closing only the officer's would not be
    // enough.
    verifyElsewhere(module.card(), kUser, kUserPin);
    ASSERT_EQ(CKR_OK, C_CloseAllSessions(module.kSlot));
    EXPECT_FALSE(isAuthenticated(module.card()));
}

TEST(LoginStates, ASignatureLeavesNoPinVerifiedWhicheverCommandIsRefused)
{
    EidModule module(withKey(withoutSessionPins()));
    const Session session = module.openAsUser();
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, signInLogin(session));
    // The number of commands in a signature that succeeds gives the range for the loop.
    const int commands = static_cast<int>(module.card().takeCommands().size());
    for (int refused = 1; refused <= commands; ++refused) {
        SCOPED_TRACE(refused);
        module.card().fault(CardFault::Status, refused, kAnyIns, 0x6F00);
        // The code is not checked, because only what is left open on the card matters here.
        signInLogin(session);
        EXPECT_FALSE(isAuthenticated(module.card()));
    }
}

TEST(LoginStates, AStalePinEndsTheLoginInEveryOperationThatNeedsIt)
{
    // Without CKA_TOKEN this is an object of the session. Being private, it must vanish when the
    // login ends.
    const Attributes privateData = {{CKA_CLASS, CKO_DATA}, {CKA_PRIVATE, true}, {CKA_VALUE, Bytes{1, 2, 3}}};
    // Copying the object onto the card is what makes the last operation need the PIN.
    const Attributes onCard = {{CKA_TOKEN, true}};
    const std::function<CK_RV(const Session&, CK_OBJECT_HANDLE key, CK_OBJECT_HANDLE data)> operations[] = {
        [](auto& session, auto key, auto) { return session.decrypt(key, CKM_RSA_PKCS, Bytes(256, 1)).code; },
        [](auto& session, auto key, auto) {
            return session.set(key, {{CKA_LABEL, "other"}});
        },
        [](auto& session, auto key, auto) { return session.destroy(key); },
        [](auto& session, auto, auto) { return session.generateRsa(1024).code; },
        [&](auto& session, auto, auto data) { return session.copy(data, onCard); },
    };
    for (const auto& operation : operations) {
        SCOPED_TRACE(&operation - operations);
        // A new card for each operation, since each run changes the PIN and uses up a try.
        EidModule module(withKey(withoutSessionPins()));
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE data = session.add(privateData);
        // The counter stays as it was, so the token finds out only by offering the old PIN.
        changeUserPin(module.card());
        EXPECT_EQ(CKR_PIN_INCORRECT, operation(session, session.findOne(CKO_PRIVATE_KEY, kRsaKey), data));
        EXPECT_EQ(kPublic, session.state());
        // One try is lost and not more, whichever operation has met the stale PIN.
        EXPECT_EQ(2, triesOf(module.card(), kUser));
        ASSERT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
        // The new login must not bring back the private object of the one that has ended, nor may
        // the copy have reached the card.
        EXPECT_TRUE(session.find({{CKA_CLASS, CKO_DATA}}).empty());
    }
}
