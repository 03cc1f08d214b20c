/// The record that a key pair was generated inside the card, and who holds its logger when.
#include "tests/md/wrapped_card.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// Logged in, in one transaction.
struct KeyMaker : WrappedCard
{
    // The members are initialized before this body runs, so the login already happens under the
    // lock that transaction holds.
    KeyMaker() { EXPECT_EQ(0, verify()); }

    bool generate()
    {
        c_ias_applet_key_ecc key;
        return key.set_byte(kObjectReference, 0x4B) && key.set_int(kKeyPurpose, kPurposeSignatureKey) &&
               applet().generate_key_pair(key);
    }
    bool isRecording() { return applet().get_apdu_logger() != nullptr; }

    const CChannelLocker transaction = lock();
    // Declared after transaction, so it is destroyed first, while the card is still locked.
    std::unique_ptr<CMDKovSession> session;
};

} // namespace

TEST(KeyOriginSession, RecordsTheCardAndWhatItVouchesFor)
{
    for (const unsigned long version : {0, 1, 2}) {
        SCOPED_TRACE(version);
        KeyMaker on;
        ASSERT_TRUE(on.applet().select_file(0x0202)); // whatever was done before
        ASSERT_TRUE(on.wrapper().KOV_Initialize(&on.session, version));
        // While a session records, the repair of mutual authentication must be refused, and the
        // recording must survive that, because the key is generated only afterwards.
        EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CorrectMutualAuth()));
        ASSERT_TRUE(on.generate());
        MD_KOV_DATA data;
        ASSERT_TRUE(on.wrapper().KOV_Finalize(on.session.get(), &data));
        EXPECT_FALSE(on.isRecording());
        on.wrapper().KOV_Release(std::move(on.session));

        CBuffer origin;
        ASSERT_TRUE(on.applet().read_binary(0x0132, 0, 66, origin));
        // The second byte is the object reference that generate() gave to the new key, so the
        // origin file speaks of this key and not of an earlier one.
        ASSERT_EQ("014B", ToHexText(origin.GetData(), 2));
        const std::string record = ToHexText(data.output.data(), data.output.size());
        EXPECT_THAT(record, HasSubstr(ToHexText(origin.GetData(), origin.GetLength())));
        EXPECT_THAT(record, HasSubstr("00470000"));
        EXPECT_THAT(record, HasSubstr("A0000000288010420200"));
        EXPECT_THAT(record, HasSubstr(ToHexText("SIMCARD1", 8)));
        // Versions 0 and 2 must contain this object, and version 1 must lack it.
        EXPECT_EQ(version != 1, record.find("9F7F2A") != std::string::npos);
    }
}

TEST(KeyOriginSession, TheAppletNeverKeepsALoggerThatIsGone)
{
    KeyMaker on;
    // The status 6300 makes the start fail halfway. Neither a session nor a logger may remain
    // after that.
    on.watched->fault(CardFault::Status, 1, 0x86, 0x6300);
    EXPECT_EQ(kNteFail, on.errorOf(on.wrapper().KOV_Initialize(&on.session, 2)));
    EXPECT_EQ(nullptr, on.session);
    EXPECT_FALSE(on.isRecording());

    // Five ways to end a recording. Those that pass nullptr for the session must still take the
    // logger off the applet, although on.session goes on owning a session object until the next
    // start replaces it.
    const std::function<void()> ends[] = {
        [&] { on.session.reset(); },
        [&] { on.wrapper().KOV_Release(nullptr); },
        [&] { EXPECT_TRUE(on.wrapper().KOV_Finalize(nullptr, nullptr)); },
        [&] { EXPECT_TRUE(on.wrapper().KOV_Finalize(on.session.get(), nullptr)); },
        [&] {
            // Even when a SELECT fails during the finish and an error is reported, the logger must
            // be gone.
            on.watched->fault(CardFault::Status, 1, 0xA4, 0x6A82);
            EXPECT_EQ(kScardNoMemory, on.errorOf(on.wrapper().KOV_Finalize(on.session.get(), nullptr)));
        },
    };
    for (const auto& end : ends) {
        ASSERT_TRUE(on.wrapper().KOV_Initialize(&on.session, 2));
        EXPECT_TRUE(on.isRecording());
        end();
        EXPECT_FALSE(on.isRecording());
    }
}

TEST(KeyOriginSession, BeginsThoughTheCardDoesNotTellWhoItIs)
{
    KeyMaker on;
    on.wrapper().DeactivateSecureMessaging(true);
    // command[1] is the instruction and command[2] the first parameter, so each SELECT and each
    // command with 9F there is answered with "not found".
    on.forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == 0xA4 || command[2] == 0x9F)
            answer = twoBytes(0x6A82);
    };
    EXPECT_TRUE(on.wrapper().KOV_Initialize(&on.session, 2));
}

TEST(KeyOriginSession, TheSwitchBelongsToTheCardObject)
{
    WrappedCard on;
    for (const bool enabled : {true, false}) {
        EXPECT_EQ(!enabled, on.wrapper().IsKovEnabled());
        // Set through a second wrapper on the same card and read through the first. The first
        // round also shows that the switch starts off.
        CMDWrapper(on.card.get()).SetKovEnabled(enabled);
        EXPECT_EQ(enabled, on.wrapper().IsKovEnabled());
    }
    CMDWrapper withoutCard(nullptr);
    withoutCard.SetKovEnabled(true);
    EXPECT_FALSE(withoutCard.IsKovEnabled());
}
