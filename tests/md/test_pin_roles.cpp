/// Asking about, verifying, changing and unblocking the PINs of roles.
#include "tests/md/pin_calls.h"
#include "tests/pkcs11/recording_log.h"

#include <gmock/gmock.h>

using namespace pin_calls;
using testing::Contains;
using testing::HasSubstr;

namespace {

// A number of tries that no card here reports, so a call that leaves its output alone can be told
// from one that writes 0 or 255.
constexpr uint8_t kUntouched = 99;

// Fields are set in the order given. A misspelt name fails the test with that name, but the
// profile is still returned, since a fatal assertion isn't possible in a function with a result.
IasProfile with(std::initializer_list<std::pair<const char*, const char*>> fields)
{
    IasProfile profile;
    for (const auto& [name, value] : fields)
        EXPECT_TRUE(setProfileField(profile, name, value)) << name;
    return profile;
}

/// The card leaves one value out of every PIN object that it sends in plain.
void withhold(WrappedCard& on, uint32_t withheld)
{
    // The id is captured by value because the hook outlives this call. Assigning it replaces an
    // earlier hook, so only the value named last is missing.
    on.forge = [withheld](const Bytes& command, Bytes& answer) {
        c_ias_applet_pin whole;
        // The last two bytes are the status and don't belong to the object. An answer that can't
        // be decoded as a PIN object, such as an encrypted one, passes unchanged.
        if (command[1] != 0xCB || !whole.decode(answer.data(), answer.size() - 2))
            return;
        // The object is built anew from the values that are present, without the withheld one. A
        // missing value is thus really absent and not zero, which is the difference these tests
        // are about.
        c_ias_applet_pin rest;
        for (uint32_t id = kObjectReference; id <= kPolicyLast; ++id)
            if (uint8_t value = 0; id != withheld && whole.get_byte(id, &value))
                rest.set_byte(id, value);
        CBuffer encoded;
        ASSERT_TRUE(rest.encode(encoded));
        answer = Bytes(encoded.GetData(), encoded.GetData() + encoded.GetLength()) + twoBytes(0x9000);
    };
}

/// Most tries, tries left, usage counter, unblocking counter, changed flag; or the error.
std::string infoOf(WrappedCard& on, unsigned long role)
{
    // Printed as ten hex digits in the order of the arguments: "0503FF0A01" is at most 5 tries, 3
    // left, counters FF and 0A, and changed. An error is printed in decimal.
    uint8_t info[5] = {};
    if (!on.wrapper().GetRolePinInfo(role, &info[0], &info[1], &info[2], &info[3], &info[4]))
        return "error " + std::to_string(on.wrapper().GetLastError());
    return ToHexText(info, sizeof info);
}

} // namespace

// The steps build on each other: the change makes the old PIN wrong, the wrong PIN uses up the
// tries, and only the PUK brings the role back. The PUK has a block of 10 bytes and the PIN gets
// pattern padding, so both protocols also carry blocks of different kinds.
TEST(PinRoles, ALifeOfAPinWithEitherProtocol)
{
    for (const char* t0 : {"0", "1"}) {
        WrappedCard on(with({{"t0", t0}, {"pin83.maxAdjacentChars", "3"}, {"pin84.length", "0A"}}));
        CMDWrapper& wrapper = on.wrapper();
        // Without a role, the question is whether any role is authenticated.
        EXPECT_FALSE(wrapper.AuthenticatedStatus());
        EXPECT_EQ(0, change(wrapper, ROLE_3, "123456", "97531"));
        // A successful change also logs the role in.
        EXPECT_TRUE(wrapper.AuthenticatedStatus(ROLE_3));
        EXPECT_FALSE(wrapper.AuthenticatedStatus(ROLE_USER));
        EXPECT_TRUE(wrapper.AuthenticatedStatus());
        EXPECT_TRUE(wrapper.DeauthenticateRolePin(ROLE_3, true));
        EXPECT_FALSE(wrapper.AuthenticatedStatus(ROLE_3));

        // Verifying reports the tries that were left before the attempt, so the first failure
        // gives 3 and the last one 1.
        for (const uint8_t before : {3, 2, 1}) {
            uint8_t tries = kUntouched;
            EXPECT_EQ(kScardWrongChv, verify(wrapper, ROLE_3, "123456", true, &tries));
            EXPECT_EQ(before, tries);
        }
        // Even the right PIN is refused now that no try is left.
        EXPECT_EQ(kScardChvBlocked, on.verify(ROLE_3, "97531"));
        EXPECT_EQ(0, unblock(wrapper, ROLE_3, "87654321", "2468"));
        // Unblocking sets a new PIN but doesn't log in.
        EXPECT_FALSE(wrapper.AuthenticatedStatus(ROLE_3));
        EXPECT_EQ(0, on.verify(ROLE_3, "2468"));
    }
}

TEST(PinRoles, EachPinIsPaddedAsItsOwnObjectSays)
{
    // Each of the three rules alone must switch the padding from FF to the pattern.
    for (const char* rule : {"pin81.complexityRule1", "pin81.complexityRule2", "pin81.maxAdjacentChars"}) {
        WrappedCard on(with({{rule, "4"}, {"pin81.length", "8"}, {"pin82.length", "0A"}}));
        EXPECT_EQ(0, verify(on.wrapper(), ROLE_USER, "1234", false));
        // The pattern is counted from the start of the block: four digits cover F1E1F2E2, and
        // F3E3F4E4 remains.
        EXPECT_THAT(on.frames, Contains("002000810831323334F3E3F4E4"));
        EXPECT_EQ(0, unblock(on.wrapper(), ROLE_USER, "12345678", "13579"));
        // The length 12 is 18 bytes, 10 for the PUK's block and 8 for the PIN's. The PUK's eight
        // digits are filled up with FFFF because PIN 82 has no rule, and the five new digits leave
        // E3F4E4.
        EXPECT_THAT(on.frames, Contains("002C0081123132333435363738FFFF3133353739E3F4E4"));
    }
}

// A request that can't succeed has to be stopped before the card counts a try. The limits are
// chosen around PINs of 4, 6 and 8 digits: a least length of 9 refuses the PUK 12345678, and a
// block of 5 bytes can't hold 345678. Values that the card leaves out make the call fail as well,
// instead of being guessed.
TEST(PinRoles, RefusalsThatCostNoTry)
{
    using Call = unsigned long (*)(CMDWrapper&, uint8_t * tries);
    // These lambdas capture nothing, so they convert to the plain function pointers that the table
    // holds.
    const Call verifyRight = [](CMDWrapper& w, uint8_t* t) { return verify(w, ROLE_USER, "1234", true, t); };
    const Call changeToRun = [](CMDWrapper& w, uint8_t* t) { return change(w, ROLE_USER, "1234", "345678", t); };
    const Call unblockToRun = [](CMDWrapper& w, uint8_t* t) { return unblock(w, ROLE_USER, "12345678", "345678", t); };
    const struct
    {
        const char* what;
        IasProfile profile;
        Call call;
        unsigned long error;
        // Rows that say nothing about these two leave no named value out and expect the tries to
        // be untouched. The rows with a simple PIN expect 255 instead, which is no real count.
        uint32_t withheld = 0;
        uint8_t tries = kUntouched;
    } rows[] = {
        {"role 0", {}, [](CMDWrapper& w, uint8_t*) { return verify(w, 0, "1234", true); }, kScardInvalidParameter},
        {"role 8", {}, [](CMDWrapper& w, uint8_t*) { return change(w, 8, "1234", "1357"); }, kScardInvalidParameter},
        {"no new PIN", {}, [](CMDWrapper& w, uint8_t*) { return change(w, 1, "1234", ""); }, kScardInvalidParameter},
        {"no PUK", {}, [](CMDWrapper& w, uint8_t*) { return unblock(w, 1, "", "1357"); }, kScardInvalidParameter},
        {"no such PIN", {}, [](CMDWrapper& w, uint8_t*) { return verify(w, 5, "1234", true); }, kNteBadData},
        {"blocked", with({{"pin81.tries", "0"}}), verifyRight, kScardChvBlocked},
        {"never changed, and no dialog", with({{"pin81.changed", "0"}}), verifyRight, kScardSecurityViolation},
        {"too short", with({{"pin81.minLength", "5"}}), verifyRight, kScardInvalidChv},
        {"too long", with({{"pin81.maxLength", "3"}}), verifyRight, kScardInvalidChv},
        {"longer than the block", with({{"pin81.length", "3"}}), verifyRight, kScardInvalidChv},
        {"current PIN too short", with({{"pin81.minLength", "5"}}), changeToRun, kScardInvalidChv},
        {"new PIN too long", with({{"pin81.maxLength", "5"}}), changeToRun, kScardInvalidChv},
        {"new PIN longer than the block", with({{"pin81.length", "5"}}), changeToRun, kScardInvalidChv},
        {"unblocked PIN too long", with({{"pin81.maxLength", "5"}}), unblockToRun, kScardInvalidChv},
        {"unblocked PIN longer than the block", with({{"pin81.length", "5"}}), unblockToRun, kScardInvalidChv},
        {"PUK too short", with({{"pin82.minLength", "9"}}), unblockToRun, kScardInvalidChv},
        {"PUK longer than its block", with({{"pin82.length", "7"}}), unblockToRun, kScardWrongChv},
        {"changed to a simple PIN", with({{"pinPolicy", "2"}}), changeToRun, kScardWrongChv, 0, 255},
        {"unblocked to a simple PIN", with({{"pinPolicy", "2"}}), unblockToRun, kScardWrongChv, 0, 255},
        {"tries unknown", {}, verifyRight, kScardUnexpected, kPinTriesLeft},
        {"block unknown, to verify", {}, verifyRight, kScardUnexpected, kPinLength},
        {"block unknown, to change", {}, changeToRun, kScardUnexpected, kPinLength},
        {"PUK unknown", {}, unblockToRun, kScardUnexpected, kPinUnblockingMethod},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        WrappedCard on(row.profile);
        withhold(on, row.withheld);
        uint8_t tries = kUntouched;
        EXPECT_EQ(row.error, row.call(on.wrapper(), &tries));
        EXPECT_EQ(row.tries, tries);
        // The data requests 00CA and 00CB account for all frames. So neither a PIN command nor the
        // start of secure messaging was sent.
        EXPECT_EQ(on.frames.size(), on.countFrames("00CA") + on.countFrames("00CB"));
    }
}

// Here the card itself says no, in contrast to the refusals above, and tries are used up.
TEST(PinRoles, TheCardRefusesAChange)
{
    WrappedCard on(with({{"pin81.tries", "2"}, {"pin81.maxAdjacentChars", "2"}, {"pinPolicy", "1"}}));
    uint8_t tries = kUntouched;
    EXPECT_EQ(kScardWrongChv, change(on.wrapper(), ROLE_USER, "0000", "1357", &tries));
    // A change reports what is left after the attempt, 1 of 2, unlike a verification, which
    // reports the count before it.
    EXPECT_EQ(1, tries);
    EXPECT_EQ(kScardWrongChv, unblock(on.wrapper(), ROLE_USER, "00000000", "1357", &tries));
    // After a failed unblocking the count is that of the PUK: 3 have become 2, while the PIN
    // itself has only 1 left.
    EXPECT_EQ(2, tries);

    const CRecordingLog log;
    tries = kUntouched;
    // The current PIN is right, but three equal digits break the limit of 2. This isn't a wrong
    // PIN, so the error differs and no number of tries is reported. The log has to tell the user's
    // support which rules apply.
    EXPECT_EQ(kNteBadData, change(on.wrapper(), ROLE_USER, "1234", "1112", &tries));
    EXPECT_EQ(kUntouched, tries);
    EXPECT_THAT(log.GetText(), HasSubstr("PIN [0x00000081] min. length : 4 (0x04)!\n"));
    EXPECT_THAT(log.GetText(), HasSubstr("Pin policy error code : 0x00000001]\n"));
    EXPECT_EQ(0, change(on.wrapper(), ROLE_USER, "1234", "3456")); // only policy 2 minds a run
}

TEST(PinRoles, APinThatWasNeverChangedIsChangedFirst)
{
    WrappedCard on(with({{"pin83.changed", "0"}}));
    // Answers the request for a first change with the current and the new value. The wrapper keeps
    // a pointer to it, so it has to be declared first.
    PinChanger user("123456", "9753");
    CMDWrapper wrapper(&user, on.card.get());
    // The call succeeds with the old PIN, although the card has the new one afterwards: the first
    // change takes the place of the verification.
    EXPECT_EQ(0, verify(wrapper, ROLE_3, "123456", true));
    EXPECT_EQ("role 3 flags 3", user.requests);
    EXPECT_TRUE(wrapper.AuthenticatedStatus(ROLE_3));
    EXPECT_EQ(0, on.verify(ROLE_3, "9753"));

    card_cache_record counters;
    EXPECT_TRUE(wrapper.ReadCacheFile(kAllCacheCounters, &counters, nullptr));
    // The change is also counted in the card's cache file, where other programs can notice it.
    EXPECT_EQ(1, counters.pinFreshness);
}

// A dialog can end without a usable PIN, and its own error must get through to the caller. When
// the change was done on the PIN pad, the missing values are no error, since there is nothing left
// to send.
TEST(PinRoles, AFirstChangeThatGivesNoPin)
{
    const struct
    {
        const char* what;
        const char* current;
        const char* changed;
        uint64_t device;
        unsigned long result;
        unsigned long error;
    } rows[] = {
        {"cancelled", "1234", "1357", UI_PIN_PP_DEVICE_DIALOG, 0x50, 0x50},
        {"no new value", "1234", "", UI_PIN_PP_DEVICE_DIALOG, 0, kScardUnexpected},
        {"wrong current value", "0000", "1357", UI_PIN_PP_DEVICE_DIALOG, 0, kScardWrongChv},
        {"done on the PIN pad", "", "", UI_PIN_PP_DEVICE_PINPAD, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // The PIN and its PUK are both unchanged, so verifying and unblocking each lead to the
        // dialog and must end alike.
        WrappedCard on(with({{"pin81.changed", "0"}, {"pin82.changed", "0"}}));
        PinChanger user(row.current, row.changed);
        user.device = row.device;
        user.result = row.result;
        CMDWrapper wrapper(&user, on.card.get());
        EXPECT_EQ(row.error, verify(wrapper, ROLE_USER, "1234", false));
        EXPECT_EQ("role 1 flags 1", user.requests);
        EXPECT_EQ(row.error, unblock(wrapper, ROLE_USER, "12345678", "2468"));
        // Also true for the row that succeeds: after the dialog the caller's original values are
        // not sent.
        EXPECT_EQ(0u, on.countFrames("0020") + on.countFrames("002C"));
    }
}

TEST(PinRoles, AnUnblockingPinThatWasNeverChangedIsChangedFirst)
{
    // PIN 83 is blocked, and its PUK is still the delivered one. The PUK has to be replaced first,
    // and the unblocking must then use 97531 and not the value that the caller passed.
    WrappedCard on(with({{"pin83.tries", "0"}, {"pin84.changed", "0"}}));
    PinChanger user("87654321", "97531");
    CMDWrapper wrapper(&user, on.card.get());
    EXPECT_EQ(0, unblock(wrapper, ROLE_3, "87654321", "2468"));
    EXPECT_EQ("role 4 flags 3", user.requests);
    EXPECT_EQ(0, on.verify(ROLE_3, "2468"));
    EXPECT_EQ(0, on.verify(ROLE_4, "97531"));
}

TEST(PinRoles, CountersAreAlwaysTheCardsOwn)
{
    WrappedCard on(with({{"pin81.maxTries", "5"}, {"pin85", "1234"}, {"pin85.changed", "0"}}));
    EXPECT_EQ("0503FF0A01", infoOf(on, ROLE_USER));
    {
        // A single transaction, so that a count remembered from the call before would show: it
        // must fall from 3 to 2 at once.
        const CChannelLocker transaction = on.lock();
        EXPECT_EQ(kScardWrongChv, on.verify(ROLE_USER, "0000"));
        EXPECT_EQ("0502FF0A01", infoOf(on, ROLE_USER));
    }
    withhold(on, kPolicyMaxTries);
    // Without a maximum from the card, role 1 shows 3 and not the 5 that was read before. For role
    // 5 the maximum becomes 0.
    EXPECT_EQ("0302FF0A01", infoOf(on, ROLE_USER));
    EXPECT_EQ("0003FF0A00", infoOf(on, ROLE_5));
    withhold(on, kPinChangedFlag);
    // A missing flag counts as changed, although this PIN was set up as unchanged. A missing
    // unblocking counter, however, fails the whole query.
    EXPECT_EQ("0303FF0A01", infoOf(on, ROLE_5));
    withhold(on, kPinUnblockingCounter);
    EXPECT_EQ("error 1168", infoOf(on, ROLE_USER));
}

TEST(PinRoles, LengthsAndRulesAreReadOnce)
{
    WrappedCard on(with({{"pin81.maxLength", "8"}, {"pin81.complexityRule2", "7"}, {"pin81.maxAdjacentChars", "2"}}));
    // Only role 5 has no PIN here. Its query must fail and still fill both bounds with FF, which
    // start as 0.
    const auto sizes = [&on](unsigned long role) {
        uint8_t bounds[2] = {};
        EXPECT_EQ(role != ROLE_5, on.wrapper().GetRolePinInfoSize(role, &bounds[0], &bounds[1]));
        return ToHexText(bounds, sizeof bounds);
    };
    EXPECT_EQ("0408", sizes(ROLE_USER));
    // Empties the record of commands, so that the rules below are seen to come from the object
    // read for the lengths.
    on.takeCommands();
    uint8_t rules[3] = {};
    EXPECT_TRUE(on.wrapper().GetRolePinPolicyInfo(ROLE_USER, &rules[0], &rules[1], &rules[2]));
    // At most 2 adjacent characters, FF for the first rule, which wasn't set, and 7 for the
    // second.
    EXPECT_EQ("02FF07", ToHexText(rules, sizeof rules));
    EXPECT_EQ("", on.takeCommands());

    // What was read is kept, so each missing value needs a role that hasn't been asked about yet.
    // A missing maximum becomes 0x10, which is 16, and a missing minimum becomes 0.
    withhold(on, kPolicyMaxLength);
    EXPECT_EQ("0410", sizes(ROLE_ADMIN));
    withhold(on, kPolicyMinLength);
    EXPECT_EQ("0010", sizes(ROLE_3));
    EXPECT_EQ("FFFF", sizes(ROLE_5));
}

TEST(PinRoles, WhoUnblocksAndWhatIsInitialised)
{
    // The method is the number of the role that unblocks, as 2 for role 1 and 4 for role 3. With
    // 3F the PIN can't be unblocked, but the value itself is still reported. A usage counter of 0
    // makes a PIN uninitialised.
    WrappedCard on(with({{"pin82.unblockingMethod", "3F"}, {"pin83.usageCounter", "0"}}));
    const struct
    {
        unsigned long role;
        bool unblockable;
        int method;
        bool initialized;
    } rows[] = {{ROLE_USER, true, 2, true}, {ROLE_ADMIN, false, 0x3F, true}, {ROLE_3, true, 4, false}};
    for (const auto& row : rows) {
        // Each output starts with a wrong value, so one that is never written fails the test.
        bool unblockable = !row.unblockable;
        int method = -1;
        bool initialized = !row.initialized;
        EXPECT_TRUE(on.wrapper().IsRoleUnblockable(row.role, &unblockable) &&
                    on.wrapper().GetRolePinUnblock(row.role, &method) &&
                    on.wrapper().IsRolePinInitialized(row.role, &initialized));
        EXPECT_EQ(row.unblockable, unblockable);
        EXPECT_EQ(row.method, method);
        EXPECT_EQ(row.initialized, initialized);
    }

    // With this profile the question can't be answered, and that must be an error rather than a
    // plain no.
    WrappedCard withoutStateFile(with({{"defaultPins", "1"}}));
    EXPECT_FALSE(withoutStateFile.wrapper().IsRolePinInitialized(ROLE_USER, nullptr));
    EXPECT_EQ(kScardUnexpected, withoutStateFile.wrapper().GetLastError());
}
