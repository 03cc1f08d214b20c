/// The administrator's triple-DES key.
#include "tests/md/pin_calls.h"

#include <gmock/gmock.h>

using namespace pin_calls;

namespace {

const Bytes kOtherKey = FromHexText("0123456789ABCDEF23456789ABCDEF01456789ABCDEF0123");

unsigned long changeKey(WrappedCard& on, const Bytes& key)
{
    return on.errorOf(on.wrapper().MS3DesKeyChange(key.data(), key.size()));
}

} // namespace

TEST(AdminKey, AnswersAKnownChallenge)
{
    WrappedCard on;
    on.forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == 0x84)
            answer = FromHexText("01020304050607089000");
    };
    EXPECT_EQ(kScardWrongChv, authenticateKey(on.wrapper(), kOtherKey));
    EXPECT_EQ("0082003108A901972FF663F20C", on.frames.back());
}

TEST(AdminKey, ChallengeAndResponseInTwoTransactions)
{
    for (const bool afterSession : {false, true}) {
        WrappedCard on;
        CMDWrapper& wrapper = on.wrapper();
        if (afterSession) {
            ASSERT_EQ(0, on.verify());
        }
        EXPECT_EQ(kScardCardNotAuthenticated, on.errorOf(wrapper.MS3DesStatus()));
        Bytes challenge(8);
        ASSERT_TRUE(wrapper.MS3DesChallengeGet(challenge.data(), challenge.size()));
        const Bytes response = tripleDesEncrypt(test_keys::administrator(), challenge);
        EXPECT_TRUE(wrapper.MS3DesResponseAuthenticate(response.data(), response.size()));
        EXPECT_EQ(afterSession, on.applet().is_session_lost()); // PINs still wait for a new one
        EXPECT_TRUE(wrapper.MS3DesStatus());
        EXPECT_TRUE(wrapper.MS3DesDeauthenticate());
        EXPECT_EQ(kScardCardNotAuthenticated, on.errorOf(wrapper.MS3DesStatus()));
        EXPECT_EQ(kNtePerm, on.errorOf(wrapper.MS3DesResponseAuthenticate(response.data(), response.size())));
    }
}

TEST(AdminKey, IsChangedByWhoeverHasShownTheOldOne)
{
    WrappedCard on;
    EXPECT_EQ(kScardWrongChv, changeKey(on, kOtherKey));
    EXPECT_EQ(0, changeKey(on, test_keys::administrator()));
    on.takeCommands();
    EXPECT_EQ(0, changeKey(on, kOtherKey));
    EXPECT_EQ("CA 82 DB", on.takeCommands()); // the state, and no challenge
    EXPECT_EQ(kScardWrongChv, authenticateKey(on.wrapper()));
    EXPECT_EQ(0, authenticateKey(on.wrapper(), kOtherKey));
}

TEST(AdminKey, UnblocksAPin)
{
    IasProfile profile;
    profile.pinPolicy = 2;
    profile.pins.at(0x81).tries = 0;
    profile.pins.at(0x83).unblockingMethod = 0x04;
    WrappedCard on(profile);
    EXPECT_EQ(kScardSecurityViolation, unblockByKey(on.wrapper(), ROLE_USER, "1357"));
    ASSERT_EQ(0, authenticateKey(on.wrapper()));
    on.takeCommands();

    EXPECT_EQ(kScardInvalidParameter, unblockByKey(on.wrapper(), 8, "1357"));
    EXPECT_EQ(kScardInvalidParameter, unblockByKey(on.wrapper(), ROLE_USER, ""));
    EXPECT_EQ(kScardUnexpected, unblockByKey(on.wrapper(), ROLE_3, "1357"));
    EXPECT_EQ(kScardInvalidChv, unblockByKey(on.wrapper(), ROLE_USER, "135"));
    EXPECT_EQ(kScardInvalidChv, unblockByKey(on.wrapper(), ROLE_USER, "13571357135713571"));
    EXPECT_EQ(kScardWrongChv, unblockByKey(on.wrapper(), ROLE_USER, "1234"));
    EXPECT_EQ(0u, on.countFrames("002C"));

    EXPECT_EQ(0, unblockByKey(on.wrapper(), ROLE_USER, "1357"));
    EXPECT_EQ("002C10811031333537FFFFFFFFFFFFFFFFFFFFFFFF", on.frames.back());
    EXPECT_EQ(0, on.verify(ROLE_USER, "1357"));
}

TEST(AdminKey, OtherLengthsAreRefusedBeforeAnyCommand)
{
    WrappedCard on;
    Bytes sixteen(16);
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().MS3DesChallengeGet(sixteen.data(), 16)));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().MS3DesChallengeGet(nullptr, 8)));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().MS3DesResponseAuthenticate(sixteen.data(), 16)));
    EXPECT_EQ(kScardInvalidParameter, authenticateKey(on.wrapper(), sixteen));
    EXPECT_EQ(kScardInvalidParameter, changeKey(on, sixteen));
    EXPECT_EQ("", on.takeCommands());
}
