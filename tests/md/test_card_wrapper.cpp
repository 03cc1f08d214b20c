/// The card object's creation, and the frame around every operation of the wrapper.
#include "tests/md/wrapped_card.h"
#include "tests/pkcs11/recording_log.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// -1 when the card object doesn't have it.
int valueOf(const c_ias_card& card, uint32_t id)
{
    uint8_t value = 0;
    return card.get_value_byte(id, &value) ? value : -1;
}

} // namespace

TEST(CardWrapper, InitializeLearnsHowTheCardWasPersonalised)
{
    for (const bool t0 : {false, true}) {
        IasProfile profile;
        profile.t0 = t0;
        profile.pinPolicy = 2;
        profile.diversifiedKeys = true;
        profile.defaultPins = t0;
        WrappedCard on(profile);
        ASSERT_NE(nullptr, on.card);
        EXPECT_EQ(1, valueOf(*on.card, kCardStaticItem1));
        EXPECT_EQ(1, valueOf(*on.card, kCardKeyDiversification));
        EXPECT_EQ(2, valueOf(*on.card, kCardPinPolicy));
        EXPECT_EQ(t0 ? 1 : -1, valueOf(*on.card, kCardDefaultPins));
        EXPECT_EQ(t0, on.card->get_pin_list()->find(0x82) != nullptr);
        EXPECT_NE(nullptr, on.wrapper().SetPinPolicy(nullptr));
        EXPECT_EQ(nullptr, on.wrapper().SetPinPolicy(nullptr));
    }
}

TEST(CardWrapper, InitializeAsksNothingTwice)
{
    WrappedCard on;
    for (const bool full : {false, true}) {
        const CMDCardPtr card = CMDWrapper::Initialize(&on.channel, on.connection.get(), full);
        ASSERT_NE(nullptr, card);
        EXPECT_EQ("00A4040C0AA0000000288010420200", on.frames.front());
        EXPECT_EQ("A4 CA A4 B0 A4 B0", on.takeCommands()); // applet, CPLC, signature, static data
        EXPECT_EQ(0x60, valueOf(*card, kCardSerial));
        EXPECT_EQ(0, valueOf(*card, kCardSessionPins));
        EXPECT_EQ(full ? 0 : -1, valueOf(*card, kCardPinPolicy));
    }
}

TEST(CardWrapper, InitializeRefusesOtherCards)
{
    const CRecordingLog log;
    IasProfile otherEdition;
    otherEdition.edition = IasEdition::LX;
    EXPECT_EQ(nullptr, WrappedCard(otherEdition).card);
    EXPECT_THAT(log.GetText(), HasSubstr("CMDWrapper::Initialize (0x80100024).\n"));

    WrappedCard forged;
    forged.forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == 0xB0)
            answer[0] ^= 1;
    };
    forged.insert();
    EXPECT_EQ(nullptr, forged.card);
    EXPECT_THAT(log.GetText(), HasSubstr("CMDWrapper::Initialize (0x8010000c).\n"));
    EXPECT_EQ(0, log.GetIndent());
}

TEST(CardWrapper, AnOperationWithoutACardFailsAndSaysSo)
{
    const CRecordingLog log;
    CMDWrapper wrapper(nullptr);
    bool unblockable = true;
    EXPECT_FALSE(wrapper.IsRoleUnblockable(ROLE_USER, &unblockable));
    EXPECT_FALSE(unblockable);
    EXPECT_EQ(kScardInvalidParameter, wrapper.GetLastError());
    EXPECT_EQ("CMDWrapper::IsRoleUnblockable(0x00000001)\n"
              " CMDWrapper::IsRoleUnblockable (0x80100004).\n"
              "CMDWrapper::IsRoleUnblockable() [ false ]\n",
              log.GetText());

    EXPECT_FALSE(wrapper.CorrectMutualAuth());
    EXPECT_EQ(kScardUnexpected, wrapper.GetLastError());
    wrapper.DeactivateSecureMessaging(true);
    wrapper.ReloadCardInfo();
    EXPECT_EQ(kScardUnexpected, wrapper.GetLastError());
}

TEST(CardWrapper, NothingIsSentWithoutATransaction)
{
    WrappedCard on;
    on.channel.between([&](SimulatedCard&) { on.channel.remove(WrappedCard::kReader); });
    EXPECT_EQ(kScardCommError, on.errorOf(on.wrapper().IsRoleUnblockable(ROLE_USER, nullptr)));
    EXPECT_EQ("", on.takeCommands());
}

TEST(CardWrapper, SelectsTheAppletAgainAfterAnotherProgram)
{
    WrappedCard on;
    on.channel.between([&](SimulatedCard& card) {
        card.transmit(FromHexText("00A4040C05F053494D02"));
        on.takeCommands();
    });
    const CChannelLocker transaction = on.lock();
    uint8_t tries = 0;
    for (const unsigned long role : {ROLE_USER, ROLE_ADMIN})
        EXPECT_TRUE(on.wrapper().GetRolePinInfo(role, nullptr, &tries, nullptr, nullptr, nullptr));
    EXPECT_EQ(3, tries);
    EXPECT_EQ("CA A4 CB CB", on.takeCommands()); // one check for the whole transaction

    on.connection->CardUsedByReader();
    on.watched->fault(CardFault::Status, 1, 0xCA, 0x6D00);
    on.watched->fault(CardFault::Status, 1, 0xA4, 0x6A82);
    EXPECT_EQ(kScardFileNotFound, on.errorOf(on.wrapper().IsRoleUnblockable(ROLE_USER, nullptr)));
}

TEST(CardWrapper, ForgetsWhatAnotherAppletHasSaidOfPins)
{
    WrappedCard on;
    on.forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == 0x20 && answer == FromHexText("6D00"))
            answer = FromHexText("6A88"); // from an applet that has PINs, but not this one
    };
    const CChannelLocker transaction = on.lock();
    on.watched->fault(CardFault::Reset, 2); // after the check of the applet
    EXPECT_FALSE(on.wrapper().AuthenticatedStatus(ROLE_USER));
    EXPECT_TRUE(CMDWrapper::EnsureAppletSelected(on.card.get())); // as the token does when a reset has disturbed it
    on.takeCommands();
    EXPECT_FALSE(on.wrapper().AuthenticatedStatus(ROLE_USER));
    EXPECT_EQ("20", on.takeCommands());
    ASSERT_EQ(0u, on.verify());
    EXPECT_TRUE(on.wrapper().AuthenticatedStatus(ROLE_USER));
}
