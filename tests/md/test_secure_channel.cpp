/// When the wrapper switches secure messaging on and off, and that no PIN gets past it.
#include "tests/md/pin_calls.h"
#include "tests/pkcs11/recording_log.h"

#include <gmock/gmock.h>

using namespace pin_calls;
using testing::Each;
using testing::HasSubstr;
using testing::Not;

namespace {

// Long and irregular digits, so that finding them in a frame or in the log can't be a coincidence.
constexpr char kPin[] = "73914682";
constexpr char kNewPin[] = "50627148";
constexpr char kPuk[] = "91827364";

IasProfile withTellingPins()
{
    IasProfile profile;
    profile.pins.at(0x81).value = kPin;
    profile.pins.at(0x82).value = kPuk;
    return profile;
}

void expectNoPinOnTheWayOrInTheLog(const WrappedCard& on, const CRecordingLog& log)
{
    // Frames are hex text, so there only the hex form can occur. The log is searched for the
    // digits as well.
    for (const char* pin : {kPin, kNewPin, kPuk}) {
        const std::string hex = ToHexText(pin, strlen(pin));
        EXPECT_THAT(on.frames, Each(Not(HasSubstr(hex))));
        EXPECT_THAT(log.GetText(), Not(testing::AnyOf(HasSubstr(pin), HasSubstr(hex))));
    }
}

bool isOn(WrappedCard& on) { return on.applet().get_sm_provider()->get_flags() == kSmOn; }

} // namespace

// One transaction throughout, because the end of a transaction would also end the session and hide
// when the wrapper itself switches it off.
TEST(SecureChannel, BeginsWithTheFirstRoleAndEndsWithTheLast)
{
    WrappedCard on;
    const CChannelLocker transaction = on.lock();
    EXPECT_FALSE(on.wrapper().AuthenticatedStatus(ROLE_USER) || on.wrapper().AuthenticatedStatus(ROLE_ADMIN));
    EXPECT_EQ(0, on.verify());
    // Two status queries, the PIN object, then challenge and authentication (84 82) to open the
    // session, and at last the PIN. The second role needs only its object and the PIN, as the
    // session is already there.
    EXPECT_EQ("CA 20 20 CB 84 82 20", on.takeCommands());
    EXPECT_EQ(0, on.verify(ROLE_3, "123456"));
    EXPECT_EQ("CB 20", on.takeCommands());

    EXPECT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_3, true));
    EXPECT_TRUE(isOn(on));
    EXPECT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, false));
    EXPECT_TRUE(isOn(on));
    on.takeCommands();
    // The card refuses to reset the PIN. The error must reach the caller, but secure messaging has
    // to end all the same, and selecting the applet again is the last command.
    on.watched->fault(CardFault::Status, 1, 0x20, 0x6985);
    EXPECT_EQ(kNtePerm, on.errorOf(on.wrapper().DeauthenticateRolePin(ROLE_USER, true)));
    EXPECT_FALSE(isOn(on) || on.applet().is_session_lost());
    EXPECT_EQ("00A4040C0AA0000000288010420200", on.frames.back());
}

TEST(SecureChannel, AClosingRunAsksOnlyForTheUnknownStates)
{
    WrappedCard on;
    const CChannelLocker transaction = on.lock();
    // These answers are remembered. PIN 82 is known to be off and isn't asked about again, while
    // the states of 83 to 87 must be found out before the session may end.
    EXPECT_FALSE(on.wrapper().AuthenticatedStatus(ROLE_USER) || on.wrapper().AuthenticatedStatus(ROLE_ADMIN));
    EXPECT_EQ(0, on.verify());
    on.takeCommands();
    EXPECT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    EXPECT_EQ("20 20 20 20 20 20 A4", on.takeCommands()); // the reset, PINs 83 to 87, the applet
}

TEST(SecureChannel, ASessionThatOnlyTheCardRemembersIsNotTrusted)
{
    const CRecordingLog log;
    WrappedCard on(withTellingPins());
    const CChannelLocker transaction = on.lock();
    EXPECT_EQ(0, on.verify(ROLE_ADMIN, kPuk));
    // The host forgets the session, and the next line opens one without the wrapper. The wrapper
    // didn't start this session itself, so the PIN that follows must not go out in plain because
    // of it.
    on.applet().get_sm_provider()->set_flags(kSmOff);
    ASSERT_TRUE(on.applet().mutual_authenticate(1));
    EXPECT_EQ(0, on.verify(ROLE_USER, kPin));
    expectNoPinOnTheWayOrInTheLog(on, log);
}

TEST(SecureChannel, OperationsInLaterTransactionsRenewTheSession)
{
    const CRecordingLog log;
    WrappedCard on(withTellingPins());
    // No transaction spans these calls, so each of them finds the session of the one before gone
    // and has to open a new one before it sends a PIN.
    EXPECT_EQ(0, on.verify(ROLE_USER, kPin));
    EXPECT_EQ(0, change(on.wrapper(), ROLE_USER, kPin, kNewPin));
    EXPECT_EQ(0, unblock(on.wrapper(), ROLE_USER, kPuk, kPin));
    EXPECT_EQ(0, authenticateKey(on.wrapper()));
    EXPECT_EQ(0, unblockByKey(on.wrapper(), ROLE_USER, kNewPin));
    EXPECT_TRUE(on.wrapper().InvalidateRoleSessionPin(ROLE_USER));
    EXPECT_EQ(0, verify(on.wrapper(), ROLE_USER, kNewPin, false));
    expectNoPinOnTheWayOrInTheLog(on, log);

    // From here on the PIN is expected in plain, which also proves that the search above would
    // find one. It has to come after that search, since the frames are kept.
    on.wrapper().DeactivateSecureMessaging(false);
    EXPECT_EQ("00CA7F3000", on.frames.back());
    EXPECT_EQ(0, verify(on.wrapper(), ROLE_USER, kNewPin, false));
    EXPECT_THAT(on.frames.back(), HasSubstr(ToHexText(kNewPin, strlen(kNewPin))));
}

// The PIN has never been changed, so logging in includes a first change, and both the old and the
// new PIN are under way.
TEST(SecureChannel, NoFaultAtAnyCommandLetsAPinOutInPlain)
{
    IasProfile profile = withTellingPins();
    profile.pins.at(0x81).changed = 0;
    const auto logIn = [](WrappedCard& on) {
        PinChanger user(kPin, kNewPin);
        CMDWrapper wrapper(&user, on.card.get());
        return verify(wrapper, ROLE_USER, kPin, true);
    };
    // A run without faults tells how many commands there are to disturb.
    WrappedCard sound(profile);
    ASSERT_EQ(0, logIn(sound));
    // Every run starts from the same saved card, so the command with a given number is at the same
    // point up to the fault.
    const std::string state = IasCard(profile).save();

    for (const CardFault fault : {CardFault::Status, CardFault::Lost, CardFault::Reset, CardFault::Mac})
        for (size_t command = 1; command <= sound.frames.size(); ++command) {
            SCOPED_TRACE(testing::Message() << "fault " << static_cast<int>(fault) << " at " << command);
            WrappedCard on(profile, state);
            const CRecordingLog log;
            on.watched->fault(fault, static_cast<int>(command), kAnyIns, 0x6A82);
            // The result doesn't matter: the login may fail or succeed, as long as no PIN is seen.
            logIn(on);
            expectNoPinOnTheWayOrInTheLog(on, log);
        }
}

TEST(SecureChannel, ACardThatRefusesTheStaticKeysIsRepaired)
{
    IasProfile profile;
    profile.wrongKey1 = true;
    WrappedCard on(profile);
    EXPECT_EQ(0, on.verify());
    // The first 82 is refused. CB and A4 then find the environment for the repair, a second key
    // set authenticates, DB stores the new keys, and a third authentication with them opens the
    // session for the PIN. The next login needs none of this, so the repair lasts.
    EXPECT_EQ("CA CB 84 82 CB A4 84 82 DB A4 84 82 20", on.takeCommands());
    EXPECT_EQ(0, on.verify());
    EXPECT_EQ("CA CB 84 82 20", on.takeCommands());
}

// The count says which occurrence of the instruction is refused. CB is first used for the PIN
// object and then for the repair, so its second one is hit; likewise the second 82 is the one with
// the other key set.
TEST(SecureChannel, AFailedRepairLooksLikeAWrongPinButCostsNoTry)
{
    const struct
    {
        const char* what;
        bool diversified;
        int refusedIns;
        int count;
    } rows[] = {
        {"the card has keys of its own", true, 0xE0, 1},
        {"it has no environment for a repair", false, 0xCB, 2},
        {"it refuses the second key set, too", false, 0x82, 2},
        {"it refuses the new keys", false, 0xDB, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        IasProfile profile;
        profile.wrongKey1 = true;
        profile.diversifiedKeys = row.diversified;
        WrappedCard on(profile);
        const std::string before = on.watched->save();
        on.watched->fault(CardFault::Status, row.count, row.refusedIns, 0x6985);
        EXPECT_EQ(kScardWrongChv, on.verify());
        // Neither a plain nor a secured PIN command was sent. The saved card is also the same as
        // before, so tries and keys are untouched although the error speaks of a wrong PIN.
        EXPECT_EQ(0u, on.countFrames("0020") + on.countFrames("0C20"));
        EXPECT_EQ(before, on.watched->save());
        EXPECT_FALSE(isOn(on));
    }
}
