/// Everything between a program and its card: in this process, and with the real PC/SC service in between.
#include "reader/channel_pcsc.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/card/simulated_channel.h"
#include "tests/end_to_end/signing_program.h"

#include <chrono>
#include <gtest/gtest.h>

namespace {

// The connection is shared, so several programs can hold one to the same card. Without a card the
// result is null.
std::unique_ptr<CCardConnection> connect(CChannel& channel, const std::string& reader)
{
    return channel.Connect(reader.c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
}

void signWithNewKey(SigningProgram& program)
{
    // An exception becomes its error code, and 0 means that none was thrown, so a failure is
    // reported with its number.
    const unsigned long error = get_error_of([&] {
        EXPECT_EQ("6031000000010001", program.readSerialNumber());
        program.makeKey();
        program.sign("message");
    });
    EXPECT_EQ(0u, error) << std::hex << error;
}

/// The card that people play with, in a process of its own.
class CardProgram
{
public:
    // The program reads its orders from the pipe, and its output is dropped. The quotes keep paths
    // with spaces whole in the shell.
    explicit CardProgram(const std::string& socket)
        : m_orders(popen(("'" SIMCARD "' ias --socket '" + socket + "' >/dev/null").c_str(), "w"))
    {}
    // Closes the pipe and waits until the program has ended.
    ~CardProgram() { pclose(m_orders); }

    // A copy would close the same pipe a second time.
    CardProgram(const CardProgram&) = delete;
    CardProgram& operator=(const CardProgram&) = delete;

    void order(const char* line)
    {
        fputs(line, m_orders);
        // Output to a pipe is buffered, so without this the order would not leave the process yet.
        fflush(m_orders);
    }

private:
    FILE* m_orders;
};

class BehindService : public testing::Test
{
protected:
    void SetUp() override
    {
        m_manager.RegisterChannel(&m_channel, false);
        ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
    }

    std::unique_ptr<CCardConnection> connectWhenThere()
    {
        // Each failed try orders the card to be inserted again, for at most ten seconds. The
        // result may still be null, so the tests check it before use.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        std::unique_ptr<CCardConnection> connection;
        while (!(connection = connect(m_channel, m_reader)) && std::chrono::steady_clock::now() < end)
            m_card.order("insert\n"); // the reader may have come later than the program
        return connection;
    }

    // The order counts: the reader is plugged in when m_reader is initialised, and the card
    // program then needs the service's socket.
    PcscService m_service;
    const std::string m_reader = m_service.plug();
    CardProgram m_card{m_service.socketOf()};
    CChannelManager m_manager;
    CChannelPCSC m_channel;
};

} // namespace

TEST(InProcess, SignsWithANewKey)
{
    SimulatedChannel channel;
    channel.plug("reader");
    channel.insert("reader", std::make_shared<IasCard>(IasProfile()));
    SigningProgram program(channel, connect(channel, "reader"));
    signWithNewKey(program);
}

TEST_F(BehindService, SignsWithANewKey)
{
    std::unique_ptr<CCardConnection> connection = connectWhenThere();
    ASSERT_NE(nullptr, connection);
    SigningProgram program(m_channel, std::move(connection));
    signWithNewKey(program);
}

TEST_F(BehindService, ProgramsTakeTurns)
{
    std::unique_ptr<CCardConnection> connection = connectWhenThere();
    ASSERT_NE(nullptr, connection);
    SigningProgram program(m_channel, std::move(connection));
    SigningProgram other(m_channel, connect(m_channel, m_reader));
    // This also makes the key on the card with which both programs sign below.
    signWithNewKey(program);
    for (int turn = 0; turn < 3; ++turn) {
        SCOPED_TRACE(turn);
        EXPECT_EQ(0u, get_error_of([&] { other.sign("their message"); }));
        // A third connection resets the card, which loses its login and its protected session. The
        // next signature has to build up both again. The temporary connection lives until the call
        // has returned.
        EXPECT_TRUE(m_channel.Disconnect(connect(m_channel, m_reader).get(), CHANNEL_CARD_RESET));
        EXPECT_EQ(0u, get_error_of([&] { program.sign("our message"); }));
    }
}
