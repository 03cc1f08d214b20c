/// C_InitToken, C_InitPIN and C_SetPIN with PINs that the application gives.
#include "tests/base/token_eid/login/eid_pins.h"
#include "tests/token/fixture/held_pins.h"
#include "tests/token/fixture/two_programs.h"

namespace {

// Checks how C_InitToken, C_InitPIN and C_SetPIN act on a simulated card, from a new one to one
// whose PINs are blocked. A test nests helpers such as with(), withKey() and withSettings() into
// an EidSetup, builds an EidModule from it, calls PKCS #11 through Session or initToken(), and
// then compares both sides: return codes, states and flags from the module, PIN values and tries
// from the card. Several tests let more than one program hold a login on the same card, because a
// held PIN goes stale when another program changes it. Card, login and counters carry over between
// the steps of a test, so their order matters.
constexpr CK_FLAGS kBothSet = CKF_TOKEN_INITIALIZED | CKF_USER_PIN_INITIALIZED;

// Takes a setup and returns one, so that it nests with the other helpers, as in
// withKey(recyclable(withSettings(...))).
EidSetup recyclable(EidSetup setup = {}) { return with(&EidProfile::recyclable, true, std::move(setup)); }

/// The second PIN is a key like the third, so no PIN is the administrator's.
void dropAdministrator(EidModule& module) { describePins(module, {3, 0x13, 2, 0, 1, 0x02, 4, 0, 1, 0x02, 4, 0}); }

} // namespace

TEST(InitToken, OnlyChecksAPinThatIsSet)
{
    EidModule module(withKey());
    // Saved before the wrong PIN, so that the comparison after the right one also covers whatever
    // the failed try changed on the card.
    const std::string before = module.card().save();
    EXPECT_EQ(CKR_PIN_INCORRECT, initToken("00000000"));
    EXPECT_TRUE(module.tokenInfo().flags & CKF_SO_PIN_COUNT_LOW);
    EXPECT_EQ(CKR_OK, initToken(kSoPin));
    EXPECT_EQ(before, module.card().save());
    EXPECT_FALSE(isAuthenticated(module.card()));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
    // The session opened for the state check above is still open, since the end of a temporary
    // Session does not close it. That is what C_InitToken refuses here.
    EXPECT_EQ(CKR_SESSION_EXISTS, initToken(kSoPin));
}

TEST(InitToken, PutsANewCardIntoService)
{
    // Either way to a first user PIN gets a new card of its own: C_InitPIN without an officer's
    // login, then C_SetPIN without an old PIN.
    for (const bool byChange : {false, true}) {
        EidModule module(with(&EidProfile::userPin, "", with(&EidProfile::adminPin, "")));
        EXPECT_EQ(CKR_PIN_LEN_RANGE, initToken("12"));
        EXPECT_EQ(0u, module.tokenInfo().flags & kBothSet);
        ASSERT_EQ(CKR_OK, initToken("86428642"));
        // The administrator's PIN alone makes the token initialized. The flag for the user's PIN
        // has to stay off until setFirst() succeeds.
        EXPECT_EQ(CKF_TOKEN_INITIALIZED, module.tokenInfo().flags & kBothSet);
        EXPECT_EQ("86428642", valueOf(module.card(), kAdmin));

        const Session session = module.open();
        const auto setFirst = [&](const char* pin) {
            return byChange ? session.setPin(nullptr, pin) : session.initPin(pin);
        };
        EXPECT_EQ(CKR_PIN_LEN_RANGE, setFirst("24"));
        ASSERT_EQ(CKR_OK, setFirst("2468"));
        // With the user's PIN set, the same C_InitPIN that could give a first PIN without a login
        // now needs the officer.
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("1357"));
        EXPECT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
    }
}

TEST(InitToken, RecyclesACardWhosePinsAreLost)
{
    // Both counters are at zero, so no known PIN could open this card. On a recyclable card the
    // PIN given to C_InitToken becomes the new administrator's PIN instead of being checked.
    EidModule module(withKey(recyclable(with(&EidProfile::adminTries, 0, with(&EidProfile::userTries, 0)))));
    ASSERT_EQ(CKR_OK, initToken("86428642"));
    EXPECT_FALSE(isAuthenticated(module.card()));
    // The mask has three flags and one may remain: the user's PIN is gone with the old content,
    // and the administrator's is no longer locked.
    EXPECT_EQ(CKF_TOKEN_INITIALIZED, module.tokenInfo().flags & (kBothSet | CKF_SO_PIN_LOCKED));
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, "86428642"));
    // Gives the recycled card the usual user PIN again, which the login() without arguments
    // further down relies on.
    ASSERT_EQ(CKR_OK, session.initPin(kUserPin));
    ASSERT_EQ(CKR_OK, session.logout());
    ASSERT_EQ(CKR_OK, session.login());
    EXPECT_TRUE(session.find({{CKA_LABEL, kRsaKey}}).empty());
    session.add(TestKey::rsa(1).privateKey(kRsaKey));
    EXPECT_EQ(CKR_OK, signInLogin(session));
}

TEST(InitToken, LeavesOpenSessionsNothingOfARecycledCard)
{
    // With this setting C_InitToken is expected to succeed while a session is open. In
    // OnlyChecksAPinThatIsSet, which runs without it, the same situation ends in
    // CKR_SESSION_EXISTS.
    EidModule module(withKey(recyclable(withSettings("ExceptionP11=1"))));
    const Session session = module.openAsUser();
    // The data object shares its label with the key, so that the one search after the recycling
    // covers both.
    session.add({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_LABEL, kRsaKey}, {CKA_VALUE, Bytes{1}}});
    ASSERT_EQ(CKR_OK, initToken(kSoPin));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_TRUE(session.find({{CKA_LABEL, kRsaKey}}).empty());
}

TEST(InitToken, IsNoticedByOtherProgramsWhereverItIsInterrupted)
{
    const EidSetup setup = withKey(recyclable());
    EidModule module(setup);
    // Reduces what a program sees to a return code and a number of objects. If no session can be
    // opened, the handle stays invalid and the count stays 0, so that a failure can be compared
    // like a success. The session is left open; the restart in the loop clears it away.
    const auto look = [] {
        CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
        const CK_RV code = C_OpenSession(EidModule::kSlot, kReadOnly, nullptr, nullptr, &handle);
        CK_ULONG count = 0;
        CK_OBJECT_HANDLE objects[8];
        C_FindObjectsInit(handle, nullptr, 0);
        C_FindObjects(handle, objects, std::size(objects), &count);
        return std::pair(code, count);
    };
    // Goes through the card states that a C_InitToken passes, as if it had been cut off at each of
    // them.
    for (const std::string& state : statesDuring(module.card(), [] { return initToken("86428642"); })) {
        module.insertCard(std::make_shared<RecordedEidCard>(setup.profile, setup.state));
        // Makes the module meet the untouched card first. Without this, it would hold no earlier
        // knowledge of the card that could mislead look() after the change.
        ASSERT_EQ(CKR_OK, module.open().close());
        module.card().turnInto(setup.profile, state);
        const auto seen = look();
        // A module that has just started knows nothing of the earlier card, so its view is the
        // measure: the running module must have seen the same.
        module.restart();
        ASSERT_EQ(look(), seen);
    }
}

TEST(InitToken, ErasesNothingOnACardWithoutAnAdministrator)
{
    EidModule module(withKey(recyclable()));
    dropAdministrator(module);
    // Saved after dropAdministrator(), so that only C_InitToken can cause a difference.
    const std::string before = module.card().save();
    EXPECT_EQ(CKR_DEVICE_ERROR, initToken(kSoPin));
    EXPECT_EQ(before, module.card().save());
}

TEST(InitPin, UnblocksWithThePinOfTheSessionsLogin)
{
    EidModule module(with(&EidProfile::userTries, 0));
    const Session session = module.open(), other = module.open();
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("2468"));
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    // The login counts for both sessions, but the officer's PIN is held by the session that logged
    // in, and C_InitPIN needs that PIN to unblock the user's.
    EXPECT_EQ(CKR_GENERAL_ERROR, other.initPin("2468"));
    EXPECT_EQ(CKR_PIN_LEN_RANGE, session.initPin("24"));
    ASSERT_EQ(CKR_OK, session.initPin("2468"));
    EXPECT_EQ(CKS_RW_SO_FUNCTIONS, session.state());
    EXPECT_FALSE(module.tokenInfo().flags & CKF_USER_PIN_LOCKED);
    EXPECT_EQ("2468", valueOf(module.card(), kUser));

    // The PIN of an earlier login is not kept, whichever session has ended it.
    ASSERT_EQ(CKR_OK, other.setPin(kSoPin, "86428642"));
    // This login succeeds because C_SetPIN has ended the earlier one; otherwise the officer would
    // still be logged in.
    ASSERT_EQ(CKR_OK, other.login(CKU_SO, "86428642"));
    EXPECT_EQ(CKR_GENERAL_ERROR, session.initPin("1357"));
    // The full counter shows that the first session's outdated PIN was not sent to the card.
    EXPECT_EQ(3, triesOf(module.card(), kAdmin));
}

TEST(InitPin, SpendsOneTryOfAPinThatAnotherProgramHasChanged)
{
    EidModule module;
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    changeElsewhere(module.card(), kAdmin, kSoPin, "86428642");
    // The session still holds the old PIN and finds out by using it, which takes the counter from
    // 3 to 2. The failure ends the login, so the next call is refused without a second try.
    EXPECT_EQ(CKR_PIN_INCORRECT, session.initPin("2468"));
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("2468"));
    EXPECT_EQ(2, triesOf(module.card(), kAdmin));
}

TEST(InitPin, HasOnlyTheUsersPinOnACardWithoutAnAdministrator)
{
    EidModule module;
    dropAdministrator(module);
    const Session session = module.open();
    module.card().fault(CardFault::Status, 1, kInsChangePin, 0x6F00);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.initPin("2468"));
    // Nobody is logged in here, and the call succeeds with the PIN that the card already has. Any
    // other value counts as a wrong PIN, as the loop below shows.
    EXPECT_EQ(CKR_OK, session.initPin(kUserPin));
    for (const CK_RV code : {CKR_PIN_INCORRECT, CKR_PIN_INCORRECT, CKR_PIN_LOCKED, CKR_PIN_LOCKED})
        EXPECT_EQ(code, session.initPin("2468"));
    EXPECT_EQ(4u, countOf(module.card().takeCommands(), kInsChangePin));
}

TEST(SetPin, TellsWhyItRefuses)
{
    EidModule module(with(&EidProfile::strict, true, withSettings("ExceptionP11=0x80000000")));
    const Session session = module.open();
    EXPECT_EQ(CKR_SESSION_READ_ONLY, module.open(kReadOnly).setPin(kUserPin, "2468"));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, session.setPin(kUserPin, nullptr));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, session.initPin(nullptr));
    // Calls the C function directly, to pass null pointers together with a length of 4.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_SetPIN(session, nullptr, 4, nullptr, 4));
    EXPECT_EQ(CKR_PIN_LEN_RANGE, session.setPin(kUserPin, "24"));
    EXPECT_FALSE(isAuthenticated(module.card())); // although the old PIN was right
    module.card().fault(CardFault::Status, 1, kInsChangePin, 0x6F00);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.setPin(kUserPin, "2468"));

    // Empties the record, so that the count at the end covers the loop alone.
    module.card().takeCommands();
    // The third wrong PIN blocks the counter of three, so none of the refusals above may have cost
    // a try. The fourth call is answered without a command, hence three commands for four calls.
    for (const CK_RV code : {CKR_PIN_INCORRECT, CKR_PIN_INCORRECT, CKR_PIN_LOCKED, CKR_PIN_LOCKED})
        EXPECT_EQ(code, session.setPin("0000", "2468"));
    EXPECT_EQ(3u, countOf(module.card().takeCommands(), kInsChangePin));
}

TEST(ChangedPin, LosesNoTryHoweverManyProgramsHoldTheOldOne)
{
    const std::pair<const char*, std::function<void(const Session&)>> rows[] = {
        {"C_SetPIN", [](const Session& session) { EXPECT_EQ(CKR_OK, session.setPin(kUserPin, "2468")); }},
        {"C_InitPIN",
         [](const Session& session) {
             ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
             EXPECT_EQ(CKR_OK, session.initPin("2468"));
             EXPECT_EQ(CKS_RW_SO_FUNCTIONS, session.state());
             // The officer's PIN must survive its first use, so that one login serves for several
             // calls.
             EXPECT_EQ(CKR_OK, session.initPin("2468"));
         }},
    };
    for (const auto& [how, change] : rows) {
        SCOPED_TRACE(how);
        // Where only a login may raise the counters, they must be raised before it ends.
        EidModule module(withKey(with(&EidProfile::strict, true, withoutSessionPins())));
        std::vector<std::pair<Session, CK_OBJECT_HANDLE>> programs;
        // Four holders of the old PIN are more than the three tries: if each spent one, the PIN
        // would be blocked before the last had its turn.
        for (int i = 0; i < 4; ++i) {
            const Session session = module.openAsUser(module.plugOtherProgram());
            programs.emplace_back(session, session.findOne(CKO_PRIVATE_KEY, kRsaKey));
        }
        change(module.open());
        for (const auto& [session, key] : programs) {
            EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, signWith(session, key));
            // A repeated attempt must not fall back on the old PIN either; the counter is read
            // after both.
            EXPECT_NE(CKR_OK, signWith(session, key));
            EXPECT_EQ(3, triesOf(module.card(), kUser));
            ASSERT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
            EXPECT_EQ(CKR_OK, signWith(session, key));
        }
    }
}

TEST(ChangedPin, LosesNoMoreTriesThanOnOtherCards)
{
    for (const HeldPinStory& story : storiesOfHeldPins()) {
        // The difference is the index of the story. It relies on storiesOfHeldPins() giving the
        // same container both times.
        SCOPED_TRACE(&story - storiesOfHeldPins().data());
        EidModule module(withKey());
        const EidPins::Index index = story.userType == CKU_SO ? kAdmin : kUser;
        // Lets the shared stories change the PIN and read its counter without knowing the card.
        // Both functions refer to locals of this iteration and must not outlive it.
        const PinOnCard pin = {
            [&](const char* from, const char* to) { changeElsewhere(module.card(), index, from, to); },
            [&] { return triesOf(module.card(), index); }};
        // The number in the story is an upper limit, so spending fewer tries passes as well.
        EXPECT_GE(story.spentTries, countSpentTries(module, story, pin)) << story.what;
    }
}

TEST(ChangedPin, OfTheOfficerLosesNoTryEither)
{
    EidModule module;
    std::vector<Session> officers;
    for (int i = 0; i < 4; ++i) {
        officers.push_back(module.open(kReadWrite, module.plugOtherProgram()));
        ASSERT_EQ(CKR_OK, officers.back().login(CKU_SO, kSoPin));
    }
    const Session changing = module.open();
    ASSERT_EQ(CKR_OK, changing.login(CKU_SO, kSoPin));
    ASSERT_EQ(CKR_OK, changing.setPin(kSoPin, "86428642"));
    for (const Session& officer : officers) {
        // Unlike the change in SpendsOneTryOfAPinThatAnotherProgramHasChanged, this one went
        // through C_SetPIN, and the other officers lose their login without losing a try.
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, officer.initPin("2468"));
        EXPECT_EQ(3, triesOf(module.card(), kAdmin));
        ASSERT_EQ(CKR_OK, officer.login(CKU_SO, "86428642"));
        EXPECT_EQ(CKR_OK, officer.initPin("2468"));
    }
}

TEST(SetPin, EndsTheLoginAlsoWhenTheCounterCannotBeRaised)
{
    for (const auto& [userType, pin] : {std::pair{CKU_USER, kUserPin}, std::pair{CKU_SO, kSoPin}}) {
        EidModule module(withoutSessionPins());
        const Session session = module.open();
        ASSERT_EQ(CKR_OK, session.login(userType, pin));
        // Arms one failure as soon as the change command is seen. The change itself still goes
        // through, as the login with the new PIN proves, so the failure meets whatever the module
        // sends next.
        module.card().forge = [&](const Bytes& command, Bytes&) {
            if (command[1] == kInsChangePin)
                module.card().fault(CardFault::Status, 1, kAnyIns, 0x6F00);
        };
        EXPECT_EQ(CKR_OK, session.setPin(pin, "86428642"));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
        EXPECT_EQ(CKR_OK, session.login(userType, "86428642"));
    }
}

TEST(FirstPins, ThatAnotherProgramHasSetAreNotSetAgain)
{
    const struct
    {
        std::function<CK_RV(const Session&)> call;
        CK_RV code;
    } rows[] = {
        {[](const Session& session) { return session.setPin(kUserPin, "2468"); }, CKR_OK},
        {[](const Session& session) { return session.initPin("2468"); }, CKR_USER_NOT_LOGGED_IN},
        {[](const Session& session) { return session.login(); }, CKR_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EidModule module(with(&EidProfile::userPin, ""));
        const Session session = module.open();
        // Sets the PIN after the module has seen the card without one, so each row starts from
        // outdated knowledge. C_InitPIN, for example, would need no login on a card without a user
        // PIN, but must now ask for the officer.
        changeElsewhere(module.card(), kUser, kUserPin, kUserPin);
        EXPECT_EQ(row.code, row.call(session));
        EXPECT_EQ(3, triesOf(module.card(), kUser));
    }
}
