/// How the channel takes what goes wrong between it and the PC/SC service.
#include "reader/channel_pcsc.h"
#include "tests/reader/event_recorder.h"
#include "tests/reader/scripted/pcsc_double.h"

#include <gmock/gmock.h>
#include <thread>
#include <winscard.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr unsigned long kEmpty = SCARD_STATE_EMPTY;
constexpr unsigned long kCard = 0x10000 | SCARD_STATE_PRESENT;

class ScriptedService : public testing::Test
{
protected:
    void SetUp() override
    {
        g_pcsc.reset();
        m_events.RegisterChannel(&m_channel, false);
    }

    void OpenWithCard()
    {
        g_pcsc.setReaders({{"A", kCard}});
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
        EXPECT_THAT(m_events.Take(3), ElementsAre("found A", "connected A", "inserted A"));
    }

    /// The handler makes a connection to the card when that is reported.
    static void ConnectToCard(CConnectingHandler& handler, CChannelPCSC& channel)
    {
        handler.RegisterChannel(&channel, false);
        g_pcsc.setReaders({{"A", kCard}});
        ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
        handler.Forget();
    }

    static void StandStill()
    {
        const std::lock_guard<std::mutex> service(g_pcsc.lock);
        std::this_thread::sleep_for(std::chrono::milliseconds(2500));
    }

    std::unique_ptr<CCardConnection> Connect()
    {
        return m_channel.Connect("A", CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
    }

    CEventRecorder m_events;
    CChannelPCSC m_channel;
};

} // namespace

TEST_F(ScriptedService, ReportsEveryReaderOfOneChange)
{
    ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    g_pcsc.setReaders({{"A", kEmpty}, {"B", kCard}, {"C", kEmpty}});
    EXPECT_THAT(m_events.Take(4), ElementsAre("connected A", "connected B", "connected C", "inserted B"));
    g_pcsc.setReaders({{"C", kEmpty}, {"D", kEmpty}});
    EXPECT_THAT(m_events.Take(4), ElementsAre("disconnected A", "removed B", "disconnected B", "connected D"));
}

TEST_F(ScriptedService, ReportsACardOnlyWhenItCanBeUsed)
{
    OpenWithCard();
    const struct
    {
        const char* what;
        unsigned long state;
        std::vector<std::string> events;
    } rows[] = {
        {"in use elsewhere", kCard | SCARD_STATE_INUSE, {}},
        {"taken by another program", kCard | SCARD_STATE_EXCLUSIVE, {}},
        {"given back", kCard, {"inserted A"}},
        {"doesn't answer", 0x30000 | SCARD_STATE_PRESENT | SCARD_STATE_MUTE, {"removed A"}},
        {"gone", 0x40000 | SCARD_STATE_EMPTY, {}},
        {"another one", 0x50000 | SCARD_STATE_PRESENT, {"inserted A"}},
        {"swapped", 0x70000 | SCARD_STATE_PRESENT, {"removed A", "inserted A"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        g_pcsc.setReaders({{"A", row.state}});
        g_pcsc.takeCalls("SCardGetStatusChange");
        while (g_pcsc.takeCalls("SCardGetStatusChange") == 0) // until the monitor has seen it
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(row.events, m_events.Take(row.events.size()));
    }
}

TEST_F(ScriptedService, ReportsTheCardOfAReaderThatWasFirstNeitherFullNorEmpty)
{
    ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    g_pcsc.setReaders({{"A", 0x40000}}); // as a reader comes back
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected A"));
    g_pcsc.setReaders({{"A", 0x40000 | SCARD_STATE_PRESENT}});
    EXPECT_THAT(m_events.Take(1), ElementsAre("inserted A"));
}

TEST_F(ScriptedService, ReportsTheSwapOfACardThatWasThereBeforeTheService)
{
    g_pcsc.setReaders({{"A", SCARD_STATE_PRESENT}});
    ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    EXPECT_THAT(m_events.Take(3), ElementsAre("found A", "connected A", "inserted A"));
    g_pcsc.setReaders({{"A", 0x20000 | SCARD_STATE_PRESENT}});
    EXPECT_THAT(m_events.Take(2), ElementsAre("removed A", "inserted A"));
}

TEST_F(ScriptedService, ReportsACardAnewWhoseConnectionTheServiceNoLongerKnows)
{
    CConnectingHandler handler;
    CChannelPCSC channel;
    ConnectToCard(handler, channel);
    const auto begin = [&](CCardConnection* connection, long result) {
        g_pcsc.answer("SCardBeginTransaction", {result});
        EXPECT_FALSE(channel.BeginExclusive(connection));
    };
    for (const long result : {SCARD_E_INVALID_VALUE, SCARD_E_INVALID_HANDLE, SCARD_E_READER_UNAVAILABLE}) {
        SCOPED_TRACE(result);
        const auto former = std::move(handler.connection);
        g_pcsc.answer("SCardEndTransaction", {result}); // when the monitor asks
        begin(former.get(), result);
        EXPECT_THAT(handler.Take(2), ElementsAre("removed A", "inserted A"));
        g_pcsc.answer("SCardEndTransaction", {}); // The monitor need not have asked.
        begin(former.get(), result);              // says nothing of the new connection
    }
    begin(handler.connection.get(), SCARD_E_SHARING_VIOLATION);
    begin(handler.connection.get(), SCARD_W_REMOVED_CARD);
    std::this_thread::sleep_for(std::chrono::milliseconds(1100)); // The monitor looks once a second.
    EXPECT_THAT(handler.Take(0), IsEmpty());
}

TEST_F(ScriptedService, ReportsACardAgainWhoseReaderWasAwayWhenTheHandlerConnected)
{
    CConnectingHandler handler;
    CChannelPCSC channel;
    handler.RegisterChannel(&channel, false);
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    g_pcsc.answer("SCardConnect", {SCARD_E_NO_SMARTCARD, SCARD_W_UNRESPONSIVE_CARD});
    g_pcsc.setReaders({{"A", kCard}});
    // The second time the card itself has failed.
    EXPECT_THAT(handler.Take(4), ElementsAre("connected A", "inserted A", "removed A", "inserted A"));
}

TEST_F(ScriptedService, ReportsAfterAStandstillOnlyACardThatHasLostItsConnection)
{
    CConnectingHandler handler;
    CChannelPCSC channel;
    ConnectToCard(handler, channel);
    for (const bool isLost : {false, true}) {
        SCOPED_TRACE(isLost);
        if (isLost)
            g_pcsc.answer("SCardEndTransaction", {SCARD_E_INVALID_VALUE});
        StandStill();
        if (isLost)
            EXPECT_THAT(handler.Take(2), ElementsAre("removed A", "inserted A"));
        else
            EXPECT_THAT(handler.Take(0), IsEmpty());
    }
}

TEST_F(ScriptedService, AsksAgainForALostCardWhoseReaderIsAwayAtFirst)
{
    CConnectingHandler handler;
    CChannelPCSC channel;
    ConnectToCard(handler, channel);
    const auto former = std::move(handler.connection);
    g_pcsc.setReaders({{"A", kCard | SCARD_STATE_UNAVAILABLE}});
    g_pcsc.answer("SCardBeginTransaction", {SCARD_E_INVALID_VALUE});
    EXPECT_FALSE(channel.BeginExclusive(former.get()));
    std::this_thread::sleep_for(std::chrono::milliseconds(1100)); // The monitor looks once a second.
    EXPECT_THAT(handler.Take(0), IsEmpty());
    g_pcsc.answer("SCardEndTransaction", {SCARD_E_INVALID_VALUE});
    g_pcsc.setReaders({{"A", kCard}});
    EXPECT_THAT(handler.Take(2), ElementsAre("removed A", "inserted A"));
}

TEST_F(ScriptedService, LeavesTheCardsOfOthersAloneWhenAConnectionIsLost)
{
    struct : CConnectingHandler
    {
        void OnChannelEvent(const CChannelEvent& event) override
        {
            const bool isOurs = std::string(event.GetReaderName()) == "A";
            isOurs ? CConnectingHandler::OnChannelEvent(event) : CEventRecorder::OnChannelEvent(event);
        }
    } handler;
    CChannelPCSC channel;
    handler.RegisterChannel(&channel, false);
    g_pcsc.setReaders({{"A", kCard}, {"B", kCard}});
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    handler.Forget();

    const auto former = std::move(handler.connection);
    g_pcsc.answer("SCardBeginTransaction", {SCARD_E_INVALID_VALUE});
    g_pcsc.answer("SCardEndTransaction", {SCARD_E_INVALID_VALUE});
    EXPECT_FALSE(channel.BeginExclusive(former.get()));
    EXPECT_THAT(handler.Take(2), ElementsAre("removed A", "inserted A"));

    // After a standstill any card can be another one.
    g_pcsc.answer("SCardEndTransaction", {SCARD_E_INVALID_VALUE});
    StandStill();
    EXPECT_THAT(handler.Take(4), ElementsAre("removed A", "removed B", "inserted A", "inserted B"));
}

TEST_F(ScriptedService, ReportsACardThatWasLostWhileAnEventWaitedForTheProgram)
{
    struct : CConnectingHandler
    {
        void OnChannelEvent(const CChannelEvent& event) override
        {
            if (event.GetEvent() == EVT_CHANNEL_READER_DISCONNECTED)
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            CConnectingHandler::OnChannelEvent(event);
        }
    } handler;
    CChannelPCSC channel;
    ConnectToCard(handler, channel);
    g_pcsc.setReaders({{"A", kCard}, {"B", kEmpty}});
    EXPECT_THAT(handler.Take(1), ElementsAre("connected B"));
    g_pcsc.answer("SCardEndTransaction", {SCARD_E_INVALID_VALUE});
    g_pcsc.setReaders({{"A", kCard}});
    EXPECT_THAT(handler.Take(3), ElementsAre("disconnected B", "removed A", "inserted A"));
}

TEST_F(ScriptedService, StartsAgainAfterAFailure)
{
    OpenWithCard();
    for (const char* function : {"SCardListReaders", "SCardGetStatusChange"}) {
        SCOPED_TRACE(function);
        g_pcsc.answer(function, {SCARD_E_NO_MEMORY});
        EXPECT_THAT(m_events.Take(4), ElementsAre("removed A", "disconnected A", "connected A", "inserted A"));
    }
    g_pcsc.answer("SCardGetStatusChange", {SCARD_E_UNKNOWN_READER});
    EXPECT_THAT(m_events.Take(0), IsEmpty());
}

TEST_F(ScriptedService, OpensWithoutServiceOrPermissionButNotWithoutMemory)
{
    const struct
    {
        long result;
        bool opens;
    } rows[] = {{SCARD_E_NO_SERVICE, true},
                {SCARD_E_SERVICE_STOPPED, true},
                {SCARD_F_COMM_ERROR, true},
                {SCARD_W_SECURITY_VIOLATION, true},
                {SCARD_E_NO_MEMORY, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.result);
        g_pcsc.answer("SCardEstablishContext", {row.result});
        EXPECT_EQ(row.opens, m_channel.Open(CHANNEL_SCOPE_USER));
        EXPECT_EQ(row.opens ? 0 : row.result, m_channel.GetLastError());
        EXPECT_EQ(row.opens, m_channel.IsOpen());
        m_channel.Close(CHANNEL_CLOSE_DEFAULT);
    }
}

TEST_F(ScriptedService, TellsAnEventHandlerThatTheChannelIsClosed)
{
    struct : CChannelManager
    {
        void OnChannelEvent(const CChannelEvent& event) override
        {
            for (busy = true; !event.GetChannel()->IsStopping();)
                std::this_thread::yield();
            ++events;
        }
        std::atomic<bool> busy{false};
        std::atomic<int> events{0};
    } manager;
    CChannelPCSC channel;
    manager.RegisterChannel(&channel, false);
    g_pcsc.setReaders({});
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    g_pcsc.setReaders({{"A", kCard}, {"B", kCard}});
    while (!manager.busy)
        std::this_thread::yield();
    EXPECT_TRUE(channel.Close(CHANNEL_CLOSE_FORCE));
    EXPECT_EQ(1, manager.events); // and no more after it
}

TEST_F(ScriptedService, SendsAgainOnlyAfterAReset)
{
    OpenWithCard();
    const auto connection = Connect();
    const struct
    {
        const char* what;
        std::deque<long> transmit, connect;
        long error;
        int sent;
    } rows[] = {
        {"reset", {SCARD_W_RESET_CARD}, {}, 0, 2},
        {"unpowered, then held by another program", {SCARD_W_UNPOWERED_CARD}, {SCARD_E_SHARING_VIOLATION}, 0, 2},
        {"reset three times", {SCARD_W_RESET_CARD, SCARD_W_RESET_CARD, SCARD_W_RESET_CARD}, {}, 0, 4},
        {"reset for ever", std::deque<long>(9, SCARD_W_RESET_CARD), {}, SCARD_W_RESET_CARD, 4},
        {"gone after the reset", {SCARD_W_RESET_CARD}, {SCARD_E_NO_SMARTCARD}, SCARD_E_NO_SMARTCARD, 1},
        {"answer too long", {SCARD_E_INSUFFICIENT_BUFFER}, {}, SCARD_E_INSUFFICIENT_BUFFER, 1},
        {"lost", {SCARD_E_NOT_TRANSACTED}, {}, SCARD_E_NOT_TRANSACTED, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        g_pcsc.answer("SCardTransmit", row.transmit);
        g_pcsc.answer("SCardConnect", row.connect);
        CBuffer answer;
        EXPECT_EQ(row.error == 0, m_channel.Transmit(connection.get(), CBuffer("00 C0 00 00"), answer));
        EXPECT_EQ(row.error, m_channel.GetLastError());
        EXPECT_EQ(row.error == 0 ? 1 : 0, answer.GetLength());
        EXPECT_EQ(row.sent, g_pcsc.takeCalls("SCardTransmit"));
    }
}

TEST_F(ScriptedService, ConnectsAnewAfterACommandThatReachedNoCard)
{
    OpenWithCard();
    const auto connection = Connect();
    const auto countConnects = [&](bool answers) {
        g_pcsc.takeCalls("SCardConnect");
        const CChannelLocker locker(&m_channel, connection.get());
        CBuffer answer;
        EXPECT_EQ(answers, m_channel.Transmit(connection.get(), CBuffer("00 C0 00 00"), answer));
        return g_pcsc.takeCalls("SCardConnect");
    };
    for (const long failure : {SCARD_E_NOT_TRANSACTED, SCARD_E_PROTO_MISMATCH}) {
        g_pcsc.answer("SCardTransmit", {failure});
        EXPECT_EQ(0, countConnects(false));
        EXPECT_EQ(1, countConnects(true));
        EXPECT_EQ(0, countConnects(true));
    }
}

TEST_F(ScriptedService, FollowsAChangeOfProtocol)
{
    OpenWithCard();
    const auto connection = Connect();
    EXPECT_EQ(CHANNEL_PROTOCOL_T0, connection->GetProtocol());
    g_pcsc.protocol = SCARD_PROTOCOL_T1;
    g_pcsc.answer("SCardBeginTransaction", {SCARD_W_RESET_CARD});
    CChannelLocker locker(&m_channel, connection.get());
    EXPECT_EQ(CHANNEL_PROTOCOL_T1, connection->GetProtocol());
    CBuffer answer;
    ASSERT_TRUE(m_channel.Transmit(connection.get(), CBuffer("00 C0 00 00"), answer));
    EXPECT_EQ(SCARD_PROTOCOL_T1, answer.GetData()[0]);
    g_pcsc.protocol = SCARD_PROTOCOL_T0;
}

TEST_F(ScriptedService, TellsWhetherTheCardIsThere)
{
    OpenWithCard();
    const auto connection = Connect();
    m_channel.Close(CHANNEL_CLOSE_DEFAULT); // the monitor would take the answers
    const struct
    {
        const char* what;
        long result;
        unsigned long state, status;
    } rows[] = {
        {"there", 0, kCard | SCARD_STATE_INUSE, CARD_STATUS_PRESENT},
        {"gone", 0, 0x20000 | SCARD_STATE_EMPTY, CARD_STATUS_ABSENT},
        {"another one", 0, 0x30000 | SCARD_STATE_PRESENT, CARD_STATUS_ABSENT},
        {"no reader", 0, SCARD_STATE_UNKNOWN, CARD_STATUS_UNKNOWN},
        {"no service", SCARD_E_NO_SERVICE, kCard, CARD_STATUS_UNKNOWN},
    };
    for (const auto& row : rows) {
        g_pcsc.setReaders({{"A", row.state}});
        g_pcsc.answer("SCardGetStatusChange", {row.result});
        EXPECT_EQ(row.status, connection->GetCardStatus()) << row.what;
    }
}

TEST_F(ScriptedService, HearsOnlyOfTheOutermostTransaction)
{
    OpenWithCard();
    const std::unique_ptr<CCardConnection> connection = Connect();
    {
        const CChannelLocker outer(&m_channel, connection.get());
        EXPECT_TRUE(CChannelLocker(&m_channel, connection.get()).IsHeld());
        EXPECT_EQ(1, g_pcsc.takeCalls("SCardBeginTransaction"));
        EXPECT_EQ(0, g_pcsc.takeCalls("SCardEndTransaction"));
    }
    EXPECT_EQ(1, g_pcsc.takeCalls("SCardEndTransaction"));
}
