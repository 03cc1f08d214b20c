/// Cards behind the real PC/SC service, while other programs use them, too.
#include "tests/reader/after_connect.h"
#include "tests/reader/reader_test.h"

#include <filesystem>
#include <future>
#include <sys/wait.h>

using std::chrono::milliseconds;
using testing::ElementsAre;

namespace {

using Clock = std::chrono::steady_clock;

/// Connects in one step with the first transaction.
struct CReadingHandler : CEventRecorder
{
    // The attempt comes before the event is recorded. Once a test has taken "inserted" from the
    // recorder, connection therefore already holds the result: null after a failure, else a
    // connection with its transaction begun.
    void OnChannelEvent(const CChannelEvent& event) override
    {
        if (event.GetEvent() == EVT_CHANNEL_CARD_INSERTED && wantsCard)
            connection =
                event.GetChannel()->ConnectExclusive(event.GetReaderName(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        CEventRecorder::OnChannelEvent(event);
    }
    // Every insertion that is handled while wantsCard is set overwrites this, also with null when
    // the attempt fails.
    std::unique_ptr<CCardConnection> connection;
    // Atomic, since a test changes it while the channel may be delivering events on another
    // thread.
    std::atomic<bool> wantsCard{true};
};

// Linux lists each thread of the process as one directory here, so the number of entries is the
// number of threads. It is a snapshot: compare two counts only when no other thread is about to
// start or end.
size_t CountThreads()
{
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), std::filesystem::directory_iterator());
}

// Each test begins with a card in a reader, an open channel and m_connection, which shares the
// card and holds no transaction. The members depend on their order: the connection is destroyed
// first, then the channel, the recorder it reports to, the plug, the card, and the service last.
class CardAccess : public testing::Test
{
protected:
    void SetUp() override
    {
        m_reader = m_service.plug();
        m_service.insert(m_plug);
        // Registered before Open, so that nothing the channel reports while it opens is missed.
        m_events.RegisterChannel(&m_channel, false);
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
        // Drops what opening has reported, so that tests can count events from here.
        m_events.Forget();
        m_connection = Connect();
        ASSERT_NE(nullptr, m_connection);
    }

    // Begins no transaction, and gives null on failure. With both protocols offered the card
    // settles on T0, which ConnectsAndSendsCommands checks.
    std::unique_ptr<CCardConnection> Connect()
    {
        return m_channel.Connect(m_reader.c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
    }

    /// Returns when everybody can know of it.
    void RemoveCard()
    {
        // Older events must go first, or Take(1) could return one of them in place of the removal.
        m_events.Forget();
        m_plug.remove();
        EXPECT_THAT(m_events.Take(1), ElementsAre("removed " + m_reader));
    }

    /// 0 when the card has answered as it should.
    unsigned long Send()
    {
        // The command carries two data bytes, 12 34, and the card echoes them before 90 00. A
        // refused transmission gives the channel's error code and a wrong answer gives 1, so
        // callers can test for a precise error or just for 0.
        CBuffer answer;
        if (!m_channel.Transmit(m_connection.get(), CBuffer("00 EE 00 00 02 12 34"), answer))
            return m_channel.GetLastError();
        const Bytes bytes(answer.GetData(), answer.GetData() + answer.GetLength());
        return bytes == Bytes{0x12, 0x34, 0x90, 0x00} ? 0 : 1;
    }

    /// The call is the first one that meets it.
    void ExpectAClearFailureWhenTheServiceHangs(const std::function<unsigned long()>& call)
    {
        // The first call has to find out that the service no longer answers and gets 15 seconds
        // for it. The four steps after it share 1.5 seconds, so they must use what is known by
        // then and not wait for the service again.
        m_service.freeze();
        const auto start = Clock::now();
        EXPECT_EQ(SCARD_E_NO_SERVICE, call());
        EXPECT_LT(Clock::now() - start, milliseconds(15000));
        const auto known = Clock::now();
        EXPECT_NE(0, Send());
        // Without the service nobody can say whether the card is there, so neither present nor
        // absent would be right.
        EXPECT_EQ(CARD_STATUS_UNKNOWN, m_connection->GetCardStatus());
        EXPECT_FALSE(m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE));
        // Destroying the connection counts towards the time limit as well, since it must not wait
        // for a service that is silent.
        m_connection.reset();
        EXPECT_LT(Clock::now() - known, milliseconds(1500));

        m_service.thaw();
        // The channel reports the reader as gone and as new when the service answers again. Taking
        // all four events first makes sure that it has recovered before the next Connect.
        EXPECT_THAT(m_events.Take(4), ElementsAre("removed " + m_reader, "disconnected " + m_reader,
                                                  "connected " + m_reader, "inserted " + m_reader));
        m_connection = Connect();
        ASSERT_NE(nullptr, m_connection);
        EXPECT_EQ(0, Send());
    }

    PcscService m_service{{"Test Reader", "Other Reader"}};
    // The full name as the service gives it, which can be longer than the one asked for: "Other
    // Reader" is reported as "Other Reader 01 00".
    std::string m_reader;
    EchoCard m_card;
    // Refers to m_card, so the card has to be declared before it.
    CardPlug m_plug{m_card};
    CEventRecorder m_events;
    CChannelPCSC m_channel;
    std::unique_ptr<CCardConnection> m_connection;
};

} // namespace

TEST_F(CardAccess, ConnectsAndSendsCommands)
{
    EXPECT_EQ(m_reader, m_connection->GetReaderName());
    EXPECT_EQ(m_reader, m_channel.GetReaderName());
    EXPECT_EQ(CHANNEL_PROTOCOL_T0, m_connection->GetProtocol());
    unsigned long length = 0;
    const unsigned char* atr = m_connection->GetATR(&length);
    EXPECT_EQ(m_card.atr(), Bytes(atr, atr + length));
    EXPECT_EQ(CARD_STATUS_PRESENT, m_connection->GetCardStatus());
    EXPECT_EQ(0, Send());

    // The object outlives its disconnection but no longer belongs to the channel. Its status is
    // then unknown, and Send is refused as a wrong parameter, just as for a foreign connection.
    EXPECT_TRUE(m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_RESET));
    EXPECT_EQ(CARD_STATUS_UNKNOWN, m_connection->GetCardStatus());
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, Send());
    EXPECT_GE(m_card.resets(), 1);
}

TEST_F(CardAccess, RefusesWhatIsNoConnectionOfItsOwn)
{
    // Has the right type but was never handed out by the channel, so it must be refused exactly
    // like a null pointer.
    CCardConnection foreign(CHANNEL_TYPE_PCSC, "", CHANNEL_PROTOCOL_T0, CBuffer());
    // The cast gives both elements the same type, without which the list could not be deduced.
    for (CCardConnection* connection : {&foreign, static_cast<CCardConnection*>(nullptr)}) {
        EXPECT_FALSE(m_channel.BeginExclusive(connection));
        EXPECT_EQ(SCARD_E_INVALID_PARAMETER, m_channel.GetLastError());
    }
    EXPECT_EQ(nullptr, m_channel.Connect("No such reader", CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0));
    EXPECT_EQ(SCARD_E_UNKNOWN_READER, m_channel.GetLastError());
}

TEST_F(CardAccess, GoesOnWithACardThatAnotherProgramHasReset)
{
    // PC/SC tells every other connection of a reset by failing its next call. The channel has to
    // take that notice and repeat the work, so that the caller sees only success.
    COtherProgram other(m_reader);
    other.ResetCard();
    EXPECT_EQ(0, Send());
    other.ResetCard();
    // This time the status query is the first to meet the reset. It must still say present, and
    // must not spoil the transaction and the command that follow.
    EXPECT_EQ(CARD_STATUS_PRESENT, m_connection->GetCardStatus());
    CChannelLocker locker(&m_channel, m_connection.get());
    EXPECT_TRUE(locker.IsHeld());
    EXPECT_EQ(0, Send());
}

TEST_F(CardAccess, GivesACardItsPowerBack)
{
    // In the first round m_connection is the first to find the card without power. In the second,
    // another program has reconnected before it, so that it has to cope with a card whose lost
    // power was already dealt with elsewhere.
    for (const bool isHandled : {false, true}) {
        SCOPED_TRACE(isHandled ? "another program has taken it for a reset" : "nobody has seen it");
        COtherProgram other(m_reader);
        // The temporary is gone before the next statement, while other keeps the connection it had
        // before the power went and can reconnect with it.
        COtherProgram(m_reader).SwitchCardOff();
        if (isHandled)
            other.ReconnectOnly();
        EXPECT_EQ(0, Send());
        const COtherProgram next(m_reader); // everybody can connect
    }
}

TEST_F(CardAccess, OutlivesAProgramThatSwitchesTheCardOffAgainAndAgain)
{
    // The temporary locker lives until the whole expression is evaluated, so Send still runs
    // inside the transaction. If the transaction is not held, Send is skipped.
    const auto use = [&] { return CChannelLocker(&m_channel, m_connection.get()).IsHeld() && Send() == 0; };
    // Thirty programs in a row connect, switch the card off and leave, while this thread goes on
    // using the card.
    const auto careless = std::async(std::launch::async, [&] {
        for (int i = 0; i < 30; ++i)
            COtherProgram(m_reader).SwitchCardOff();
    });
    while (careless.wait_for(milliseconds(1)) != std::future_status::ready)
        use(); // which may fail in the moment when the power goes
    // The last switch-off may only be noticed here, so this result is not checked. From the next
    // use on nothing disturbs the card and success is required.
    use();
    EXPECT_TRUE(use());
    const COtherProgram next(m_reader);
}

TEST_F(CardAccess, DoesNotAnswerAResetWithAnother)
{
    // Two connections in one process both learn of each reset. If each answered with a reset of
    // its own, the other would see that one as new, and they would never come to rest.
    const std::unique_ptr<CCardConnection> second = Connect();
    const auto use = [&](CCardConnection* connection) {
        for (int i = 0; i < 20; ++i)
            EXPECT_TRUE(CChannelLocker(&m_channel, connection).IsHeld());
    };
    const auto useBoth = [&] {
        // The future waits in its destructor, so both threads have finished their 20 transactions
        // when useBoth returns and the count of resets is stable.
        const auto other = std::async(std::launch::async, use, second.get());
        use(m_connection.get());
    };
    COtherProgram careless(m_reader);
    COtherProgram(m_reader).ResetCard();
    useBoth();
    // This one is the reset that the other program made; the 40 transactions after it have added
    // none.
    EXPECT_EQ(1, m_card.resets());
    COtherProgram(m_reader).SwitchCardOff();
    useBoth();
    // Giving the card its power back must not show up as a reset either.
    EXPECT_EQ(1, m_card.resets());

    COtherProgram(m_reader).SwitchCardOff();
    // This reconnection comes before ours and hides that the power was lost.
    careless.ReconnectOnly();
    useBoth();
    // Here a reset is needed, but how many it takes is left open, as two connections are at work.
    // Once it is settled, another 40 transactions must not add to the number.
    const int resets = m_card.resets();
    EXPECT_GT(resets, 1);
    useBoth();
    EXPECT_EQ(resets, m_card.resets());
}

TEST_F(CardAccess, ResetsACardOnceThatStaysSilent)
{
    COtherProgram other(m_reader); // so the service never switches the card off
    // Sends all commands in one transaction and returns the result of the last one only. So use(3)
    // shows how things stand after the third command, whatever the first two gave.
    const auto use = [&](int commands) {
        const CChannelLocker locker(&m_channel, m_connection.get());
        unsigned long result = 0;
        for (int i = 0; i < commands; ++i)
            result = Send();
        return result;
    };
    const auto order = [&](CardFault fault, int count) {
        // The card is served by another thread, so its faults may be changed only under the lock.
        const std::lock_guard<std::mutex> lock(m_plug.cardLock());
        m_card.fault(fault, count, kAnyIns, 0x6F00);
    };
    // A single failure of these kinds is no reason for a reset: the next transaction works and the
    // count stays at 0.
    for (const CardFault fault : {CardFault::Lost, CardFault::Status}) {
        order(fault, 1);
        EXPECT_NE(0, use(1));
        EXPECT_EQ(0, use(1));
    }
    EXPECT_EQ(0, m_card.resets());

    order(CardFault::Silent, 1);
    // After the silence the rest of the transaction fails as well, and no reset happens within it.
    // The card is reset only for the next transaction, where the count goes from 0 to 1.
    EXPECT_EQ(SCARD_E_NOT_TRANSACTED, use(3));
    EXPECT_EQ(0, m_card.resets());
    EXPECT_EQ(0, use(2)); // the first command is lost
    EXPECT_EQ(1, m_card.resets());
    other.ReconnectOnly(); // it was told

    for (int count = 1; count < 10; ++count) // a reset doesn't help
        order(CardFault::Silent, count);
    // Four transactions fail in a row, yet the count goes only from 1 to 2. A card that stays
    // silent after its reset is not reset again each time.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(SCARD_E_NOT_TRANSACTED, use(1));
    EXPECT_EQ(2, m_card.resets());
}

TEST_F(CardAccess, NumbersTheTimesWithoutOtherPrograms)
{
    // Outside a transaction the number is 0, as other programs may use the card at any moment.
    EXPECT_EQ(0, m_connection->GetEpoch());
    unsigned long first;
    {
        CChannelLocker outer(&m_channel, m_connection.get());
        first = m_connection->GetEpoch();
        EXPECT_NE(0, first);
        // A transaction is shared by the whole process: the inner locker joins it from another
        // thread and keeps its number. If it waited for the outer one, join would never return.
        // Its end must not end the outer transaction, so the number is compared once more
        // afterwards.
        std::thread([&] {
            CChannelLocker inner(&m_channel, m_connection.get());
            EXPECT_EQ(first, m_connection->GetEpoch());
        }).join();
        EXPECT_EQ(first, m_connection->GetEpoch());
        // Reconnecting changes the number even though the locker is still there, so code that
        // remembers the old one can tell that the card may have changed since.
        EXPECT_TRUE(m_channel.Reconnect(m_connection.get()));
        EXPECT_NE(first, m_connection->GetEpoch());
    }
    EXPECT_EQ(0, m_connection->GetEpoch());
    CChannelLocker next(&m_channel, m_connection.get());
    // Numbers grow and do not start again, so an old one cannot be mistaken for the current one.
    EXPECT_GT(m_connection->GetEpoch(), first);
}

TEST_F(CardAccess, WaitsForAnotherProgramAndHoldsNobodyUp)
{
    const auto idle = Connect();
    COtherProgram other(m_reader);
    other.Begin();
    // No launch policy is given, but the checks for a timeout also show that both calls run on
    // threads of their own: a deferred one would report deferred.
    auto begun = std::async([&] { return m_channel.BeginExclusive(m_connection.get()); });
    auto connected = std::async([&] { return Connect(); });
    EXPECT_EQ(std::future_status::timeout, begun.wait_for(milliseconds(300)));
    // No further wait is needed, as the 300 milliseconds above have passed for this call, too.
    EXPECT_EQ(std::future_status::timeout, connected.wait_for(milliseconds(0)));

    // The rest of the process goes on, and so does the monitor.
    const auto start = Clock::now();
    // The first query goes to the very connection whose transaction is being awaited, the second
    // to one that is idle. Neither may queue behind the waiting calls.
    EXPECT_EQ(CARD_STATUS_PRESENT, m_connection->GetCardStatus());
    EXPECT_EQ(CARD_STATUS_PRESENT, idle->GetCardStatus());
    m_service.plug("Other Reader");
    EXPECT_LT(Clock::now() - start, milliseconds(3000));
    EXPECT_THAT(m_events.Take(1), ElementsAre("connected Other Reader 01 00"));

    other.End();
    EXPECT_TRUE(begun.get());
    // Ended before the second result is fetched, because a transaction of our own could keep that
    // Connect waiting.
    EXPECT_TRUE(m_channel.EndExclusive(m_connection.get()));
    EXPECT_NE(nullptr, connected.get());
}

TEST_F(CardAccess, WaitsForACardThatAnotherProgramHasForItself)
{
    // PC/SC grants exclusive use only while nobody else is connected, so our own connection has to
    // go first.
    m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE);
    auto other = std::make_unique<COtherProgram>(m_reader, SCARD_SHARE_EXCLUSIVE);
    // Connect waits for the card here and does not fail at once with a sharing violation.
    auto connected = std::async([&] { return Connect(); });
    EXPECT_EQ(std::future_status::timeout, connected.wait_for(milliseconds(300)));
    other.reset();
    EXPECT_NE(nullptr, connected.get());
}

TEST_F(CardAccess, IsAwaitedAtTheStartWhileAnotherProgramHoldsTheCard)
{
    CConnectingHandler detector;
    COtherProgram other(m_reader);
    other.Begin();
    // Ends the transaction from another thread, since this one is busy in Open. The future is
    // declared after other, so its destructor waits for the thread before other is destroyed.
    const auto ending = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(milliseconds(2000));
        other.End();
    });
    CChannelPCSC channel;
    detector.RegisterChannel(&channel, false);
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    // Checked without waiting for an event: the handler has connected before Open returns, so its
    // attempt must have lasted through the two seconds.
    EXPECT_NE(nullptr, detector.connection);
}

TEST_F(CardAccess, IsReportedAgainWhenAnEventHandlerCameTooEarly)
{
    CConnectingHandler detector;
    COtherProgram other(m_reader);
    other.Begin();
    CChannelPCSC channel;
    detector.RegisterChannel(&channel, false);
    const auto start = Clock::now();
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    // Here the transaction outlasts the handler's patience. Open must come back in limited time,
    // with the card reported but not connected.
    EXPECT_LT(Clock::now() - start, milliseconds(8000));
    EXPECT_EQ(nullptr, detector.connection);
    EXPECT_THAT(detector.Take(3), ElementsAre("found " + m_reader, "connected " + m_reader, "inserted " + m_reader));

    other.End();
    // The same card is reported a second time as soon as it is free, which gives the handler
    // another chance without anybody touching the reader.
    EXPECT_THAT(detector.Take(1), ElementsAre("inserted " + m_reader));
    EXPECT_NE(nullptr, detector.connection);
}

TEST_F(CardAccess, IsReportedAgainAfterAnExclusiveUse)
{
    struct : CConnectingHandler
    {
        void OnChannelEvent(const CChannelEvent& event) override
        {
            // Takes the card exclusively before the base class tries to connect, so that the first
            // attempt is bound to fail. The exchange leaves the second report undisturbed.
            if (event.GetEvent() == EVT_CHANNEL_CARD_INSERTED && std::exchange(isFirst, false))
                other = std::make_unique<COtherProgram>(event.GetReaderName(), SCARD_SHARE_EXCLUSIVE);
            CConnectingHandler::OnChannelEvent(event);
        }
        bool isFirst = true;
        std::unique_ptr<COtherProgram> other;
    } detector;
    m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE);
    // The card has to arrive after the channel is open, so that "inserted" comes from the running
    // monitor and not from Open.
    RemoveCard();
    CChannelPCSC channel;
    detector.RegisterChannel(&channel, false);
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    detector.Forget();
    m_service.insert(m_plug);
    EXPECT_THAT(detector.Take(1), ElementsAre("inserted " + m_reader));
    EXPECT_EQ(nullptr, detector.connection);

    std::this_thread::sleep_for(milliseconds(300)); // Nobody tries to connect any more.
    detector.other.reset();
    // This report can only come from the end of the exclusive use, because the card itself has not
    // moved.
    EXPECT_THAT(detector.Take(1), ElementsAre("inserted " + m_reader));
    EXPECT_NE(nullptr, detector.connection);
}

TEST_F(CardAccess, BeginsATransactionThoughTheCardIsResetMeanwhile)
{
    const struct
    {
        const char* what;
        void (COtherProgram::*interfere)();
    } rows[] = {{"reset", &COtherProgram::ResetCard}, {"switched off", &COtherProgram::SwitchCardOff}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // The hook runs between the two steps of ConnectExclusive, when the connection exists and
        // the transaction has not begun. This is the gap in which another program can still reset
        // the card or switch it off.
        g_afterNextConnect = [&] { (COtherProgram(m_reader).*row.interfere)(); };
        m_connection = m_channel.ConnectExclusive(m_reader.c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        ASSERT_NE(nullptr, m_connection);
        EXPECT_NE(0, m_connection->GetEpoch());
        EXPECT_EQ(0, Send());
        EXPECT_TRUE(m_channel.EndExclusive(m_connection.get()));
        // Would block if our transaction were still held after EndExclusive.
        COtherProgram(m_reader).Begin();
    }
}

TEST_F(CardAccess, IsKeptForAnEventHandlerThatCameTooEarlyAndForNobodyElse)
{
    for (const bool isWanted : {true, false}) {
        SCOPED_TRACE(isWanted ? "taken" : "not taken");
        RemoveCard();
        CReadingHandler handler;
        CChannelPCSC channel;
        handler.RegisterChannel(&channel, false);
        ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
        std::unique_ptr<COtherProgram> other;
        // The other program steps in right after the handler's connection is made, so only the
        // transaction is missing when the handler gives up.
        g_afterNextConnect = [&] {
            other = std::make_unique<COtherProgram>(m_reader);
            other->Begin();
        };
        handler.Forget();
        m_service.insert(m_plug);
        EXPECT_THAT(handler.Take(1), ElementsAre("inserted " + m_reader));
        EXPECT_EQ(nullptr, handler.connection);

        handler.wantsCard = isWanted;
        // From now on any new connection fails the test: the second attempt has to receive the one
        // that was kept from the first.
        g_afterNextConnect = [&] { ADD_FAILURE() << "connects anew"; };
        other->End();
        EXPECT_THAT(handler.Take(1), ElementsAre("inserted " + m_reader));
        // Cleared before the round ends, so that connections made later do not set it off.
        g_afterNextConnect = nullptr;
        EXPECT_EQ(isWanted, handler.connection != nullptr);
        EXPECT_TRUE(!isWanted || channel.EndExclusive(handler.connection.get()));
        const auto start = Clock::now();
        // Must succeed quickly in both rounds. If the handler does not take what was kept for it,
        // the transaction has to be given up, or it would lock out all other programs.
        other->Begin();
        EXPECT_LT(Clock::now() - start, milliseconds(1000));
    }
}

TEST_F(CardAccess, IsAwaitedByOneThreadThoughTheServiceStandsStill)
{
    RemoveCard();
    CReadingHandler handler;
    CChannelPCSC channel;
    handler.RegisterChannel(&channel, false);
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    handler.Forget();
    std::unique_ptr<COtherProgram> other;
    // As in the test above, the handler gets its connection but not its transaction, so a thread
    // stays behind to wait for it.
    g_afterNextConnect = [&] {
        other = std::make_unique<COtherProgram>(m_reader);
        other->Begin();
    };
    m_service.insert(m_plug);
    EXPECT_THAT(handler.Take(1), ElementsAre("inserted " + m_reader));

    // Counted while that thread is waiting. After the freeze the number must be the same, so no
    // second thread may have been started beside the first.
    const size_t threadCount = CountThreads();
    m_service.freeze();
    std::this_thread::sleep_for(milliseconds(1500));
    m_service.thaw();
    EXPECT_THAT(handler.Take(1), ElementsAre("removed " + m_reader));
    std::this_thread::sleep_for(milliseconds(300));
    EXPECT_EQ(threadCount, CountThreads());

    // The thread has waited in vain, and the next card is reported all the same.
    m_plug.remove();
    ASSERT_TRUE(m_plug.insert(m_service.socketOf()));
    EXPECT_THAT(handler.Take(2), ElementsAre("removed " + m_reader, "inserted " + m_reader));
    EXPECT_NE(nullptr, handler.connection);
}

TEST_F(CardAccess, GivesUpWaitingWhenTheChannelIsClosed)
{
    COtherProgram other(m_reader);
    const struct
    {
        // The two rows stop ConnectExclusive at different points. In the first the other program
        // begins after the connection is made, so the transaction is awaited; in the second it has
        // begun before, so connecting itself is held up.
        const char* what;
        std::function<void()> before, afterConnect;
    } rows[] = {{"for the transaction", [] {}, [&] { other.Begin(); }},
                {"for the connection", [&] { other.Begin(); }, nullptr}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const size_t threadCount = CountThreads();
        auto channel = std::make_unique<CChannelPCSC>();
        m_events.RegisterChannel(channel.get(), false);
        ASSERT_TRUE(channel->Open(CHANNEL_SCOPE_USER));
        row.before();
        g_afterNextConnect = row.afterConnect;
        auto connected = std::async(std::launch::async, [&] {
            return channel->ConnectExclusive(m_reader.c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        });
        EXPECT_EQ(std::future_status::timeout, connected.wait_for(milliseconds(200)));

        // Closing, fetching the result, destroying the channel and opening a new one share two
        // seconds, and the other program holds its transaction all the while. None of these steps
        // may therefore wait for the card.
        const auto start = Clock::now();
        EXPECT_TRUE(channel->Close(CHANNEL_CLOSE_DEFAULT));
        EXPECT_EQ(nullptr, connected.get());
        channel.reset();
        channel = std::make_unique<CChannelPCSC>(); // doesn't wait for it, either
        m_events.RegisterChannel(channel.get(), false);
        EXPECT_TRUE(channel->Open(CHANNEL_SCOPE_USER));
        EXPECT_LT(Clock::now() - start, milliseconds(2000));

        other.End();
        m_connection = Connect();
        ASSERT_NE(nullptr, m_connection);
        EXPECT_EQ(0, Send());
        // The channel's own threads have to end first, so that only the abandoned one can keep the
        // count above its old value.
        channel.reset();
        // There is no time limit here: a thread that never ended would keep the test from
        // returning.
        while (CountThreads() > threadCount) // The thread that was given up ends now, too.
            std::this_thread::sleep_for(milliseconds(1));
    }
}

TEST_F(CardAccess, FailsClearlyWhenTheCardHasGone)
{
    ASSERT_TRUE(m_channel.BeginExclusive(m_connection.get()));
    m_plug.remove();
    EXPECT_THAT(m_events.Take(1), ElementsAre("removed " + m_reader));
    // Removal has its own error code and the status absent, which callers can tell from a service
    // that has failed, where the status is unknown.
    EXPECT_EQ(SCARD_W_REMOVED_CARD, Send());
    EXPECT_EQ(CARD_STATUS_ABSENT, m_connection->GetCardStatus());

    // The next card is not held up by what was begun with the last one.
    m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE);
    m_service.insert(m_plug);
    // Would wait forever if the transaction begun with the removed card still counted.
    COtherProgram(m_reader).Begin();
    m_connection = Connect();
    EXPECT_EQ(0, Send());
}

TEST_F(CardAccess, DoesNotGoOnWithACardThatCameDuringASleep)
{
    m_service.sleep(milliseconds(0),
                    {{"Test Reader", &m_plug}}); // A reader that comes with its card looks always the same.
    m_connection = Connect();
    ASSERT_NE(nullptr, m_connection);
    // A card without power leaves the command unanswered.
    m_card.power(false);
    EXPECT_EQ(SCARD_E_NOT_TRANSACTED, Send()); // so that the next transaction connects anew

    EchoCard other('B');
    CardPlug otherPlug(other);
    m_service.sleep(milliseconds(0), {{"Test Reader", &otherPlug}});
    // The reader has the same name and again holds a card, but not the one this connection was
    // made with. Connecting anew in silence would send the caller's next commands to a stranger's
    // card.
    EXPECT_FALSE(m_channel.BeginExclusive(m_connection.get()));
    EXPECT_NE(0, Send());
}

TEST_F(CardAccess, IsBackAfterASleepDuringALongCommand)
{
    // While this lock is held the card cannot answer, which makes the command as long as the test
    // wants.
    std::unique_lock<std::mutex> slowCard(m_plug.cardLock());
    auto sent = std::async(std::launch::async, [&] { return Send(); });
    EXPECT_EQ(std::future_status::timeout, sent.wait_for(milliseconds(200)));
    auto woken = std::async(std::launch::async, [&] { m_service.sleep(milliseconds(0), {{"Test Reader", &m_plug}}); });
    EXPECT_EQ(std::future_status::timeout, woken.wait_for(milliseconds(200)));
    // Has to come before either future is waited for, as both depend on the card's answer.
    slowCard.unlock();
    woken.get();
    // Whether the command succeeds is left open. Only a new connection must work afterwards.
    sent.wait();
    m_connection = Connect();
    ASSERT_NE(nullptr, m_connection);
    EXPECT_EQ(0, Send());
}

TEST_F(CardAccess, TellsThatItIsThereDuringALongCommandOfAnotherProgram)
{
    const std::unique_ptr<CCardConnection> other = Connect();
    // Keeps the card busy with the command of the other connection until the lock is released.
    std::unique_lock<std::mutex> slowCard(m_plug.cardLock());
    auto sent = std::async(std::launch::async, [&] {
        CBuffer answer;
        return m_channel.Transmit(other.get(), CBuffer("00 EE 00 00"), answer);
    });
    EXPECT_EQ(std::future_status::timeout, sent.wait_for(milliseconds(200)));

    const auto start = Clock::now();
    EXPECT_EQ(CARD_STATUS_PRESENT, m_connection->GetCardStatus());
    {
        // Whether the transaction is obtained is not checked. What matters is that asking for it
        // takes limited time and does not turn the status into absent or unknown.
        const CChannelLocker transaction(&m_channel, m_connection.get());
        EXPECT_EQ(CARD_STATUS_PRESENT, m_connection->GetCardStatus());
    }
    EXPECT_LT(Clock::now() - start, milliseconds(3000));
    // Shows that the long command was still running during all the checks above, so they were
    // really made against a busy card.
    EXPECT_EQ(std::future_status::timeout, sent.wait_for(milliseconds(0)));
    slowCard.unlock();
    EXPECT_TRUE(sent.get());
}

TEST_F(CardAccess, IsReportedAsGoneOnceThoughItIsInUse)
{
    CConnectingHandler handler;
    CChannelPCSC channel;
    handler.RegisterChannel(&channel, false);
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    for (int i = 0; i < 5; ++i) {
        ASSERT_NE(nullptr, handler.connection);
        handler.Forget();
        // The connection moves into the thread, which leaves the handler with null. The check at
        // the top of the next round thus proves that the new insertion has brought a new
        // connection.
        const auto user = std::async(std::launch::async, [&, connection = std::move(handler.connection)] {
            // Begins and ends transactions without a pause until the reader is gone, so that the
            // loss is noticed by the user and the monitor at about the same time. Only one
            // "removed" may come of it.
            while (CChannelLocker(&channel, connection.get()).IsHeld()) {
            }
        });
        m_service.unplug();
        EXPECT_THAT(handler.Take(2), ElementsAre("removed " + m_reader, "disconnected " + m_reader));
        // The user has to be finished before the reader returns, so that its old connection cannot
        // get in the way of the new one.
        user.wait();
        m_service.plug();
        m_service.insert(m_plug);
        EXPECT_THAT(handler.Take(2), ElementsAre("connected " + m_reader, "inserted " + m_reader));
    }
}

TEST_F(CardAccess, FailsClearlyWhenTheServiceIsRestarted)
{
    m_service.stop();
    EXPECT_NE(0, Send());
    m_service.start();
    const auto start = Clock::now();
    // The connection dates from before the restart. Both calls have to fail, and quickly, although
    // a working service is there again.
    EXPECT_FALSE(m_channel.BeginExclusive(m_connection.get()));
    EXPECT_FALSE(m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_LEAVE));
    EXPECT_LT(Clock::now() - start, milliseconds(1500));

    m_service.insert(m_plug);
    m_connection = Connect();
    ASSERT_NE(nullptr, m_connection);
    EXPECT_EQ(0, Send());
}

TEST_F(CardAccess, FailsClearlyWhenTheServiceHangs)
{
    ExpectAClearFailureWhenTheServiceHangs([&] { return Send(); });
}

TEST_F(CardAccess, FailsClearlyWhenTheServiceHangsAfterALostAnswer)
{
    m_card.power(false);
    EXPECT_EQ(SCARD_E_NOT_TRANSACTED, Send()); // so that the next transaction looks for the card first
    m_card.power(true);
    ExpectAClearFailureWhenTheServiceHangs(
        [&]() -> unsigned long { return m_channel.BeginExclusive(m_connection.get()) ? 0 : m_channel.GetLastError(); });
}

TEST_F(CardAccess, IsClosedInAForkedChild)
{
    const pid_t child = fork();
    if (child == 0) {
        // Ends the child by a signal if a call blocks. The status is then not 0 and the test fails
        // instead of hanging.
        alarm(5);
        // Any success counts as touching the parent's card and makes the exit code 1. The fork has
        // copied the objects but only the calling thread, so the child must not go on with the
        // parent's connection.
        const bool touched = m_channel.IsOpen() || Send() == 0 || Connect() != nullptr ||
                             m_channel.Disconnect(m_connection.get(), CHANNEL_CARD_RESET);
        // Cleaning up in the child must leave the parent's connection alone, which the last two
        // checks confirm.
        m_connection.reset();
        m_channel.Close(CHANNEL_CLOSE_FORCE);
        // Leaves without running destructors or exit handlers, so the child neither takes down the
        // fixture nor reports results of its own.
        _exit(touched);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    EXPECT_EQ(0, m_card.resets());
    EXPECT_EQ(0, Send());
}
