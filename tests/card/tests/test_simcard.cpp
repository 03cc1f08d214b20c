/// The card program, with the test as its reader.
#include "tests/card/eid/eid_card.h"
#include "tests/card/ias_card.h"
#include "tests/card/simcard/orders.h"
#include "tests/common/temporary_folder.h"

#include <gtest/gtest.h>

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <stdexcept>

namespace {

class Reader
{
public:
    explicit Reader(const std::string& path) : m_listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_EQ(0, bind(m_listener, reinterpret_cast<sockaddr*>(&address), sizeof address));
        EXPECT_EQ(0, listen(m_listener, 1));
    }
    ~Reader()
    {
        close(m_card);
        close(m_listener);
    }

    void acceptCard()
    {
        close(m_card);
        m_card = accept(m_listener, nullptr, nullptr);
    }

    void send(const Bytes& frame) const
    {
        const Bytes sent = twoBytes(frame.size()) + frame;
        EXPECT_EQ(static_cast<ssize_t>(sent.size()), ::send(m_card, sent.data(), sent.size(), MSG_NOSIGNAL));
    }

    /// Empty when the card says nothing, or has gone.
    Bytes exchange(const Bytes& frame)
    {
        send(frame);
        Bytes length(2);
        if (recv(m_card, length.data(), 2, MSG_WAITALL) != 2 || length == Bytes(2))
            return {};
        Bytes answer(length[0] << 8 | length[1]);
        recv(m_card, answer.data(), answer.size(), MSG_WAITALL);
        return answer;
    }

private:
    int m_listener;
    int m_card = -1;
};

const Bytes kSelect{0x00, 0xA4, 0x04, 0x0C, 0x0A, 0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x42, 0x02, 0x00};
const Bytes kWrongPin = Bytes{0x00, 0x20, 0x00, 0x81, 0x10} + Bytes(16, 0x39);
constexpr uint8_t kPowerOff = 0;
constexpr uint8_t kPowerOn = 1;
constexpr uint8_t kAtrWanted = 4;

} // namespace

TEST(Simcard, KeepsTheCardInItsFile)
{
    const CTemporaryFolder folder;
    Reader reader(folder.GetPath("reader"));
    for (uint8_t triesLeft : {2, 1}) {
        StateFile state(folder.GetPath("card"));
        IasCard card({}, state.read());
        Orders orders(card, state, folder.GetPath("reader"));
        EXPECT_TRUE(orders.follow("insert"));
        reader.acceptCard();
        EXPECT_EQ(card.atr(), reader.exchange({kAtrWanted}));
        EXPECT_EQ(twoBytes(0x9000), reader.exchange(kSelect));
        EXPECT_EQ(twoBytes(0x63C0 + triesLeft), reader.exchange(kWrongPin));
        EXPECT_TRUE(orders.follow("remove"));
        EXPECT_FALSE(orders.follow("quit"));
    }
    struct stat status;
    ASSERT_EQ(0, stat(folder.GetPath("card").c_str(), &status));
    EXPECT_EQ(0600u, status.st_mode & 0777);
    EXPECT_EQ("", StateFile(folder.Write("empty", "")).read()); // as mktemp leaves it
}

TEST(Simcard, SaysNothingWithoutPower)
{
    const CTemporaryFolder folder;
    Reader reader(folder.GetPath("reader"));
    IasCard ias({});
    EidCard eid({});
    for (SimulatedCard* card : {static_cast<SimulatedCard*>(&ias), static_cast<SimulatedCard*>(&eid)}) {
        CardPlug plug(*card);
        ASSERT_TRUE(plug.insert(folder.GetPath("reader")));
        reader.acceptCard();
        reader.send({kPowerOff});
        EXPECT_EQ(Bytes{}, reader.exchange(kSelect));
        reader.send({kPowerOn});
        EXPECT_NE(Bytes{}, reader.exchange(kSelect));
    }
}

TEST(Simcard, FollowsOrdersForFaults)
{
    const CTemporaryFolder folder;
    Reader reader(folder.GetPath("reader"));
    StateFile state("");
    IasCard card({});
    Orders orders(card, state, folder.GetPath("reader"));
    orders.insert();
    reader.acceptCard();
    EXPECT_TRUE(orders.follow("fault status 1 A4 6F00"));
    EXPECT_EQ(twoBytes(0x6F00), reader.exchange(kSelect));
    EXPECT_EQ(twoBytes(0x9000), reader.exchange(kSelect));
    EXPECT_TRUE(orders.follow("fault status 1 6A84"));
    EXPECT_EQ(twoBytes(0x6A84), reader.exchange(kSelect));
    EXPECT_TRUE(orders.follow("fault lost 1"));
    EXPECT_EQ(Bytes{}, reader.exchange(kSelect));
    EXPECT_TRUE(orders.follow("fault remove 1"));
    EXPECT_EQ(Bytes{}, reader.exchange(kSelect));
    EXPECT_TRUE(orders.follow("remove")); // waits until it is out
    EXPECT_TRUE(orders.follow("insert"));
    reader.acceptCard();
    reader.send({kPowerOn});
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(twoBytes(0x9000), reader.exchange(kSelect)) << "it stays in the reader";

    for (const char* order : {"fault", "fault lost", "fault lost 0", "fault flood 1", "fault lost 1 XY",
                              "fault status 1 A4", "save", "fly"}) {
        SCOPED_TRACE(order);
        EXPECT_THROW(orders.follow(order), std::runtime_error);
    }
}
