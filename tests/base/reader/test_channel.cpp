/// Where the channel to the PC/SC service differs in the older generation.
#include "reader/channel_pcsc.h"
#include "reader/pinpad.h"
#include "tests/reader/event_recorder.h"
#include "tests/reader/scripted/pcsc_double.h"

#include <gtest/gtest.h>
#include <winscard.h>

namespace {

// Each test starts with one reader "A" that holds a card, and with a channel already open in the
// user's scope. The double g_pcsc is shared by all tests, so a row sets its own answers, and
// takeCalls counts the calls since it was last asked.
class OlderChannel : public testing::Test
{
protected:
    void SetUp() override
    {
        g_pcsc.setReaders({{"A", SCARD_STATE_PRESENT}});
        m_events.RegisterChannel(&m_channel, false);
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    }

    // Declared before the channel, so it is destroyed after it.
    CEventRecorder m_events;
    CChannelPCSC m_channel;
};

} // namespace

TEST_F(OlderChannel, HasRoomForTwoAnswersAndRepeatsForMoreWithT1)
{
    const struct
    {
        unsigned long protocol;
        unsigned long answerLength;
        int transmissions;
        // 514 bytes fit into one transmission. With 515, T0 fails after its single call, while T1
        // gets the whole answer by a second call.
        bool succeeds;
    } rows[] = {
        {SCARD_PROTOCOL_T0, 514, 1, true}, {SCARD_PROTOCOL_T0, 515, 1, false}, {SCARD_PROTOCOL_T1, 515, 2, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        g_pcsc.protocol = row.protocol;
        g_pcsc.answerLength = row.answerLength;
        const auto connection = m_channel.Connect("A", CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
        CBuffer answer;
        EXPECT_EQ(row.succeeds, m_channel.Transmit(connection.get(), CBuffer("00 B0 00 00"), answer));
        // A failed transmission must leave the answer empty, not partly filled.
        EXPECT_EQ(row.succeeds ? row.answerLength : 0, answer.GetLength());
        EXPECT_EQ(row.transmissions, g_pcsc.takeCalls("SCardTransmit"));
    }
}

TEST_F(OlderChannel, LetsAPinPadConnectByTheNameOfItsReader)
{
    const struct
    {
        const char* what;
        // Answers for the first connections; later ones succeed. The unknown reader needs two
        // refusals because the pad tries again after the first.
        std::deque<long> connects;
        int asked; // for the reader's features
        int disconnectsAtOnce;
    } rows[] = {
        {"with a card", {}, 1, 0},
        {"without one", {SCARD_E_NO_SMARTCARD}, 1, 1},
        {"unknown", {SCARD_E_UNKNOWN_READER, SCARD_E_UNKNOWN_READER}, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        g_pcsc.answer("SCardConnect", row.connects);
        // Drops the count left by the row before.
        g_pcsc.takeCalls("SCardDisconnect");
        {
            const CPinPad pad(&m_channel, "A");
            EXPECT_EQ(row.asked ? 0 : SCARD_E_UNKNOWN_READER, static_cast<long>(pad.GetLastError()));
            EXPECT_EQ(row.asked, g_pcsc.takeCalls("SCardControl"));
            EXPECT_EQ(row.disconnectsAtOnce, g_pcsc.takeCalls("SCardDisconnect"));
        }
        // The pad has just been destroyed: with a card it held its connection until now (1 - 0),
        // without one it had given it up already (1 - 1).
        EXPECT_EQ(row.asked - row.disconnectsAtOnce, g_pcsc.takeCalls("SCardDisconnect"));
    }
}

TEST(OlderService, IsCheckedWithoutAChannel)
{
    g_pcsc.setReaders({});
    EXPECT_EQ(SCARD_E_NO_READERS_AVAILABLE, CChannelPCSC::CheckService(CHANNEL_SCOPE_USER));
    // A communication error is reported as a missing service, but missing readers keep their own
    // code.
    g_pcsc.answer("SCardEstablishContext", {SCARD_F_COMM_ERROR});
    EXPECT_EQ(SCARD_E_NO_SERVICE, CChannelPCSC::CheckService(CHANNEL_SCOPE_USER));

    g_pcsc.takeCalls("SCardReleaseContext");
    for (const bool isOwner : {false, true}) {
        // Only a channel that owns its context may release it on closing.
        CChannelPCSC(7, isOwner).Close(CHANNEL_CLOSE_DEFAULT);
        EXPECT_EQ(isOwner ? 1 : 0, g_pcsc.takeCalls("SCardReleaseContext"));
    }
}
