#include "tests/card/ias_card.h"
#include "tests/card/simulated_channel.h"

#include <PCSC/reader.h>

#include <gmock/gmock.h>

#include <chrono>
#include <future>

using testing::ElementsAre;

namespace {

constexpr unsigned long kAnyProtocol = CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1;

class Listener : public CChannelManager
{
public:
    void OnChannelEvent(const CChannelEvent& event) override
    {
        events.emplace_back(event.GetReaderName(), event.GetEvent());
    }

    std::vector<std::pair<std::string, unsigned long>> events;
};

std::unique_ptr<CCardConnection> connect(CChannel& channel, const char* reader)
{
    return channel.Connect(reader, CHANNEL_SHARE_SHARED, kAnyProtocol);
}

std::string transmit(CChannel& channel, CCardConnection* connection, const char* command)
{
    CBuffer answer;
    (void)channel.Transmit(connection, CBuffer(command), answer); // a failure leaves no answer
    answer.ToHexText();
    return answer.GetLength() == 0 ? "" : reinterpret_cast<const char*>(answer.GetData());
}

constexpr char kSelect[] = "00A4040C0AA0000000288010420200";
constexpr char kPinState[] = "0020008100";

} // namespace

TEST(SimulatedChannel, TellsOfReadersAndCardsInOrder)
{
    SimulatedChannel channel;
    Listener listener;
    listener.RegisterChannel(&channel, false);
    channel.plug("Desk");
    channel.insert("Desk", std::make_shared<IasCard>(IasProfile{}));
    ASSERT_TRUE(channel.Open(CHANNEL_SCOPE_USER));
    EXPECT_THAT(listener.events, ElementsAre(std::pair("Desk", EVT_CHANNEL_READER_FOUND),
                                             std::pair("Desk", EVT_CHANNEL_READER_CONNECTED),
                                             std::pair("Desk", EVT_CHANNEL_CARD_INSERTED)));
    listener.events.clear();
    channel.plug("Door");
    channel.unplug("Desk");
    channel.waitForEvents();
    EXPECT_THAT(listener.events, ElementsAre(std::pair("Door", EVT_CHANNEL_READER_CONNECTED),
                                             std::pair("Desk", EVT_CHANNEL_CARD_REMOVED),
                                             std::pair("Desk", EVT_CHANNEL_READER_DISCONNECTED)));
    channel.Close(CHANNEL_CLOSE_DEFAULT);
}

TEST(SimulatedChannel, OneProgramWaitsForAnother)
{
    SimulatedChannel channel;
    channel.plug("Desk");
    channel.insert("Desk", std::make_shared<IasCard>(IasProfile{}));
    const auto first = connect(channel, "Desk");
    const auto second = connect(channel, "Desk");
    ASSERT_TRUE(channel.BeginExclusive(first.get()));
    ASSERT_TRUE(channel.BeginExclusive(first.get()));

    std::promise<void> started;
    auto waiting = std::async(std::launch::async, [&] {
        started.set_value();
        return transmit(channel, second.get(), kSelect);
    });
    started.get_future().wait();
    channel.EndExclusive(first.get());
    EXPECT_EQ(std::future_status::timeout, waiting.wait_for(std::chrono::milliseconds(20)));
    EXPECT_EQ("6D00", transmit(channel, first.get(), kPinState));
    channel.EndExclusive(first.get());
    EXPECT_EQ("9000", waiting.get());
}

TEST(SimulatedChannel, AnotherProgramActsBetweenTransactions)
{
    SimulatedChannel channel;
    channel.plug("Desk");
    channel.insert("Desk", std::make_shared<IasCard>(IasProfile{}));
    const auto connection = connect(channel, "Desk");
    EXPECT_EQ("9000", transmit(channel, connection.get(), kSelect));
    channel.between([](SimulatedCard& card) { card.reset(); });
    {
        CChannelLocker locker(&channel, connection.get());
        EXPECT_NE(0u, connection->GetEpoch());
        EXPECT_EQ("6D00", transmit(channel, connection.get(), kPinState));
        EXPECT_EQ("9000", transmit(channel, connection.get(), kSelect));
        CChannelLocker nested(&channel, connection.get());
        EXPECT_EQ("63C3", transmit(channel, connection.get(), kPinState));
    }

    channel.between([&](SimulatedCard&) { channel.remove("Desk"); });
    EXPECT_FALSE(channel.BeginExclusive(connection.get()));
    EXPECT_EQ(0x80100069, channel.GetLastError());
    EXPECT_EQ(CARD_STATUS_ABSENT, connection->GetCardStatus());
}

TEST(SimulatedChannel, CardThatComesBackHasForgottenEverything)
{
    SimulatedChannel channel;
    channel.plug("Desk");
    const auto card = std::make_shared<IasCard>(IasProfile{});
    channel.insert("Desk", card);
    auto before = connect(channel, "Desk");
    EXPECT_EQ("9000", transmit(channel, before.get(), kSelect));
    channel.remove("Desk");
    channel.insert("Desk", card);
    EXPECT_EQ(CARD_STATUS_ABSENT, before->GetCardStatus());
    EXPECT_EQ("", transmit(channel, before.get(), kPinState));
    EXPECT_EQ(0x80100069, channel.GetLastError());

    const auto now = connect(channel, "Desk");
    EXPECT_EQ("6D00", transmit(channel, now.get(), kPinState));
    EXPECT_EQ("9000", transmit(channel, now.get(), kSelect));
    before.reset();
    EXPECT_EQ("63C3", transmit(channel, now.get(), kPinState));
}

TEST(SimulatedChannel, CardThatLeavesByItselfIsReported)
{
    SimulatedChannel channel;
    Listener listener;
    listener.RegisterChannel(&channel, false);
    channel.plug("Desk");
    const auto card = std::make_shared<IasCard>(IasProfile{});
    channel.insert("Desk", card);
    channel.Open(CHANNEL_SCOPE_USER);
    const auto connection = connect(channel, "Desk");
    card->fault(CardFault::Remove, 1);
    EXPECT_EQ("", transmit(channel, connection.get(), kSelect));
    EXPECT_EQ(0x80100069, channel.GetLastError());
    channel.waitForEvents();
    EXPECT_EQ(EVT_CHANNEL_CARD_REMOVED, listener.events.back().second);
    EXPECT_EQ(nullptr, connect(channel, "Desk"));
    channel.Close(CHANNEL_CLOSE_DEFAULT);
}

TEST(SimulatedChannel, KeypadPutsThePinIntoTheCommand)
{
    // Times, format and block, 4 to 16 digits, validation, messages; then the card's command.
    const std::string request = "2828 820000 1004 02 01 0904 00 000000 15000000"
                                "0020008110 FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF";
    SimulatedChannel channel;
    channel.plug("Pad", PinPadMode::Direct);
    channel.plug("Commands", PinPadMode::Escape);
    for (const char* reader : {"Pad", "Commands"}) {
        SCOPED_TRACE(reader);
        channel.insert(reader, std::make_shared<IasCard>(IasProfile{}));
        const auto connection = connect(channel, reader);
        transmit(channel, connection.get(), kSelect);
        channel.pinPad(reader).press("1234E");

        CBuffer answer;
        answer.Alloc(16);
        if (reader == std::string("Pad")) {
            const unsigned long code = SCARD_CTL_CODE(3500 + FEATURE_VERIFY_PIN_DIRECT);
            EXPECT_TRUE(channel.Control(connection.get(), code, CBuffer(request.c_str()), answer));
        } else {
            EXPECT_TRUE(channel.Transmit(connection.get(), CBuffer(("FFC2010128" + request).c_str()), answer));
            for (int key = 0; key < 5; ++key)
                EXPECT_EQ(key < 4 ? "2B" : "0D", transmit(channel, connection.get(), "FFC2010500"));
            EXPECT_TRUE(channel.Transmit(connection.get(), CBuffer("FFC2010200"), answer));
        }
        EXPECT_EQ(2u, answer.GetLength());
        EXPECT_EQ("9000", transmit(channel, connection.get(), kPinState));
    }
}
