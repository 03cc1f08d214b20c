/// What the monitor reports when readers and cards come and go behind the real PC/SC service.
#include "tests/reader/reader_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The full name as the events show it. The calls to plug() and insert() use only the part before
// the numbers.
constexpr char kReader[] = "Test Reader 00 00";

class ReaderEvents : public testing::Test
{
protected:
    // The recorder is registered first because events already arrive while the channel opens. A
    // failed ASSERT_TRUE leaves only this helper, not the test that calls it.
    void Open()
    {
        m_events.RegisterChannel(&m_channel, false);
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    }

    // Takes the two events of the opening, so that a test afterwards sees only what it causes
    // itself.
    void OpenWithReader()
    {
        m_service.plug();
        Open();
        ASSERT_THAT(m_events.Take(2), ElementsAre("found Test Reader 00 00", "connected Test Reader 00 00"));
    }

    // Destruction runs from the last member to the first: the channel goes while its recorder and
    // the service still exist, and the plugs go before the cards they were made with.
    PcscService m_service{{"Test Reader", "Other Reader"}};
    EchoCard m_card{'A'}, m_otherCard{'B'};
    CardPlug m_plug{m_card}, m_otherPlug{m_otherCard};
    CEventRecorder m_events;
    CChannelPCSC m_channel;
};

} // namespace

TEST_F(ReaderEvents, TellWhatIsThereBeforeOpenReturns)
{
    m_service.plug("Test Reader");
    m_service.plug("Other Reader");
    m_service.insert(m_otherPlug, "Other Reader");
    Open();
    EXPECT_THAT(m_events.Take(0),
                ElementsAre("found Test Reader 00 00", "connected Test Reader 00 00", "found Other Reader 01 00",
                            "connected Other Reader 01 00", "inserted Other Reader 01 00"));
}

TEST_F(ReaderEvents, TellEachChangeOnce)
{
    Open();
    m_service.plug("Test Reader");
    // "found" is told only of readers that are there at the opening; one that is plugged in later
    // is just "connected".
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected Test Reader 00 00"));
    m_service.insert(m_plug);
    EXPECT_THAT(m_events.Take(1), ElementsAre("inserted Test Reader 00 00"));
    m_service.plug("Other Reader");
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected Other Reader 01 00"));
    m_service.insert(m_otherPlug, "Other Reader");
    EXPECT_THAT(m_events.Take(1), ElementsAre("inserted Other Reader 01 00"));
    m_plug.remove();
    EXPECT_THAT(m_events.Take(1), ElementsAre("removed Test Reader 00 00"));
    m_service.unplug("Other Reader");
    EXPECT_THAT(m_events.Take(2), ElementsAre("removed Other Reader 01 00", "disconnected Other Reader 01 00"));
    m_service.unplug("Test Reader");
    EXPECT_THAT(m_events.Take(1), ElementsAre("disconnected Test Reader 00 00"));
}

TEST_F(ReaderEvents, TellACardThatIsSwappedQuickly)
{
    OpenWithReader();
    m_service.insert(m_plug);
    m_events.Take(1);
    // The first card is in the reader at the start, so each round pulls the card that the round
    // before has put in. There is no pause between the two steps, and still both events must come,
    // in this order.
    for (CardPlug* next : {&m_otherPlug, &m_plug, &m_otherPlug}) {
        (next == &m_plug ? m_otherPlug : m_plug).remove();
        ASSERT_TRUE(next->insert(m_service.socketOf()));
        EXPECT_THAT(m_events.Take(2), ElementsAre("removed Test Reader 00 00", "inserted Test Reader 00 00"));
    }
}

TEST_F(ReaderEvents, TellWhenTheServiceIsRestarted)
{
    OpenWithReader();
    m_service.insert(m_plug);
    m_events.Take(1);

    m_service.stop();
    // Nobody has pulled the card or the reader: losing the service alone must end both, the card
    // first.
    EXPECT_THAT(m_events.Take(2), ElementsAre("removed Test Reader 00 00", "disconnected Test Reader 00 00"));
    m_service.start();
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected Test Reader 00 00"));
    m_service.insert(m_plug);
    EXPECT_THAT(m_events.Take(1), ElementsAre("inserted Test Reader 00 00"));
}

TEST_F(ReaderEvents, WaitForAServiceThatIsMissing)
{
    m_service.stop();
    const auto start = std::chrono::steady_clock::now();
    Open();
    // A missing service must not hold up the opening, which succeeds at once and without events.
    // The monitor goes on waiting and notices the later start by itself.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
    EXPECT_THAT(m_events.Take(0), IsEmpty());

    m_service.start();
    m_service.plug();
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected Test Reader 00 00"));
}

TEST_F(ReaderEvents, FailToBeginWhenTheServiceHangs)
{
    // Registered by hand, since the helper Open() expects success and this first attempt has to
    // fail.
    m_events.RegisterChannel(&m_channel, false);
    m_service.freeze();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(m_channel.Open(CHANNEL_SCOPE_USER));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    m_service.thaw();
    EXPECT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER)); // It waits for the threads that were left behind.
}

TEST_F(ReaderEvents, KeepQuietAboutACardThatAnotherProgramHolds)
{
    m_service.plug();
    m_service.insert(m_plug);
    // The other program must have the card before the channel opens. It is held by a pointer so
    // that the test can let go of it midway.
    auto other = std::make_unique<COtherProgram>(kReader, SCARD_SHARE_EXCLUSIVE);
    Open();
    // ElementsAre allows nothing beyond these two, so an "inserted" for the held card would fail
    // here. It may come only after the release.
    EXPECT_THAT(m_events.Take(2), ElementsAre("found Test Reader 00 00", "connected Test Reader 00 00"));
    other.reset();
    EXPECT_THAT(m_events.Take(1), ElementsAre("inserted Test Reader 00 00"));
}

TEST_F(ReaderEvents, EndAtOnceWithTheChannel)
{
    OpenWithReader();
    // Repeating this catches a close that is slow only when it meets the monitor at a certain
    // moment, and shows that the channel can be opened again each time.
    for (int i = 0; i < 20; ++i) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_TRUE(m_channel.Close(CHANNEL_CLOSE_DEFAULT));
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(700));
        EXPECT_FALSE(m_channel.IsOpen());
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    }
}
