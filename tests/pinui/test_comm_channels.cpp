#include "pinui/comm_client.h"
#include "pinui/comm_protocol.h"
#include "pinui/comm_server.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>
#include <sys/time.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using namespace std::chrono_literals;
using clock = std::chrono::steady_clock;

std::string GetName(const char* word) { return "test." + std::to_string(getpid()) + "." + word; }

/// Sends every frame back, unless a test says otherwise.
class CEcho : public CCommDataProcessor
{
public:
    std::function<bool()> onInit = [] { return true; };
    std::function<bool()> onExecute = [] { return true; };
    std::atomic<int> executed{0};

    bool DataReadInit(uint64_t* expected) override
    {
        *expected = 4;
        return onInit();
    }
    bool DataReadCheck(CCommDataBlob& in, uint64_t received) override
    {
        return CCommProtocol::CheckFrame(in, received);
    }
    bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) override
    {
        ++executed;
        uint64_t size;
        const uint8_t* data = in.GetData(&size);
        return out.Set(data, size) && onExecute();
    }
};

/// A server on its own thread.
class CServing
{
public:
    CServing(const char* word, CEcho& echo)
    {
        server.SetParamString(COMM_PARAM_SERVER_PATH, GetName(word).c_str());
        EXPECT_TRUE(server.Initialize());
        m_thread = std::thread([this, &echo] { m_result = server.Listen(&echo); });
    }
    ~CServing() { Stop(); }

    /// What Listen returned.
    bool Stop()
    {
        server.Finalize();
        return Join();
    }
    bool Join()
    {
        if (m_thread.joinable())
            m_thread.join();
        return m_result;
    }

    CCommServer server;

private:
    std::thread m_thread;
    bool m_result = false;
};

class CTestClient : public CCommClient
{
public:
    explicit CTestClient(const char* word, uint64_t budget = 2000)
    {
        SetParamString(COMM_PARAM_CLIENT_PATH, GetName(word).c_str());
        SetParamLong(COMM_PARAM_CLIENT_TIMEOUT, budget);
        SetReceiveLimit(5000);
    }

    /// Sends a frame byte by byte and compares what comes back.
    bool Ask(const std::string& text)
    {
        const std::string frame = std::string{0, 0, 0, static_cast<char>(text.size())} + text;
        for (const char& byte : frame)
            if (!Send(&byte, 1))
                return false;
        std::string answer(frame.size(), '?');
        return Receive(answer.data(), answer.size()) && answer == frame;
    }
};

} // namespace

TEST(CommChannels, NameTheReasonOfAFailure)
{
    CCommServer server;
    EXPECT_FALSE(server.Initialize());
    EXPECT_EQ(87u, server.GetLastError());
    EXPECT_FALSE(server.Finalize());
    EXPECT_EQ(109u, server.GetLastError());
    server.SetParamString(COMM_PARAM_SERVER_PATH, std::string(107, 'x').c_str());
    EXPECT_FALSE(server.Initialize());
    EXPECT_EQ(87u, server.GetLastError());
    server.SetParamString(COMM_PARAM_SERVER_PATH, GetName("reasons").c_str());
    EXPECT_TRUE(server.Initialize());
    EXPECT_FALSE(server.Initialize());
    EXPECT_EQ(535u, server.GetLastError());

    CCommServer second;
    second.SetParamString(COMM_PARAM_SERVER_PATH, GetName("reasons").c_str());
    EXPECT_FALSE(second.Initialize());
    EXPECT_EQ(233u, second.GetLastError());

    CCommClient client;
    EXPECT_FALSE(client.Connect());
    EXPECT_EQ(13u, client.GetLastError());
    EXPECT_FALSE(client.Send("x", 1));
    EXPECT_EQ(109u, client.GetLastError());
}

TEST(CommChannels, ServeOneClientAfterTheOther)
{
    CEcho echo;
    CServing serving("clients", echo);
    for (int i = 0; i < 2; ++i) {
        CTestClient client("clients");
        ASSERT_TRUE(client.Connect());
        EXPECT_TRUE(client.Ask("first"));
        EXPECT_TRUE(client.Ask("a second one on the same connection"));
    }
    EXPECT_EQ(4, echo.executed);
    EXPECT_TRUE(serving.Stop());
}

TEST(CommChannels, CloseTheConnectionOfARequestWithoutAnswer)
{
    CEcho echo;
    echo.onExecute = [&] { return echo.executed > 1; };
    CServing serving("refused", echo);
    CTestClient client("refused");
    ASSERT_TRUE(client.Connect());
    EXPECT_FALSE(client.Ask("nonsense"));
    EXPECT_EQ(109u, client.GetLastError());
    EXPECT_FALSE(client.Ask("into a closed connection")) << "and no signal";
    client.Disconnect();
    ASSERT_TRUE(client.Connect());
    EXPECT_TRUE(client.Ask("sense"));
}

TEST(CommChannels, ConnectWithinTheirTime)
{
    CEcho echo;
    CTestClient client("late", 300);
    const clock::time_point start = clock::now();
    EXPECT_FALSE(client.Connect());
    EXPECT_EQ(233u, client.GetLastError());
    EXPECT_FALSE(client.IsConnected());
    EXPECT_GE(clock::now() - start, 300ms);

    std::unique_ptr<CServing> serving;
    std::thread later([&] {
        std::this_thread::sleep_for(250ms);
        serving = std::make_unique<CServing>("late", echo);
    });
    CTestClient patient("late");
    EXPECT_TRUE(patient.Connect());
    later.join();

    // One is served, two more wait in the queue: the next one must not wait there for ever.
    CTestClient queued[] = {CTestClient("late", 0), CTestClient("late", 0)};
    EXPECT_TRUE(patient.Ask("served"));
    EXPECT_TRUE(queued[0].Connect() && queued[1].Connect());
    EXPECT_FALSE(client.Connect());
    EXPECT_EQ(233u, client.GetLastError());
}

TEST(CommChannels, TurnStrangersAway)
{
    CEcho echo;
    echo.onInit = [] { return ADD_FAILURE() << "served", true; };
    CServing serving("strangers", echo);
    serving.server.SetPeerProcess(getppid());
    CTestClient client("strangers");
    ASSERT_TRUE(client.Connect());
    EXPECT_FALSE(client.Ask("let me in"));

    CTestClient careful("strangers", 0);
    careful.SetPeerProcess(getppid());
    EXPECT_FALSE(careful.Connect()) << "the server is the wrong one";
    EXPECT_EQ(233u, careful.GetLastError());
}

TEST(CommChannels, GiveUpWaitingForAnAnswer)
{
    CEcho echo;
    CServing serving("silence", echo);
    CTestClient client("silence");
    ASSERT_TRUE(client.Connect());
    client.SetReceiveLimit(100);
    const clock::time_point start = clock::now();
    char byte;
    EXPECT_FALSE(client.Receive(&byte, 1));
    EXPECT_EQ(30u, client.GetLastError());
    EXPECT_TRUE(client.IsExpired());
    EXPECT_GE(clock::now() - start, 100ms);
}

TEST(CommChannels, KeepTheirTimesInAnApplicationWithSignals)
{
    CEcho echo;
    CServing serving("signals", echo);
    CTestClient client("signals");
    ASSERT_TRUE(client.Connect());
    client.SetReceiveLimit(100);
    CTestClient lonely("nobody", 300);

    const auto before = signal(SIGALRM, [](int) {});
    const itimerval often = {{0, 5000}, {0, 5000}};
    setitimer(ITIMER_REAL, &often, nullptr);
    char byte;
    EXPECT_FALSE(client.Receive(&byte, 1));
    EXPECT_TRUE(client.IsExpired());
    const clock::time_point start = clock::now();
    EXPECT_FALSE(lonely.Connect());
    EXPECT_GE(clock::now() - start, 300ms);
    const itimerval never = {};
    setitimer(ITIMER_REAL, &never, nullptr);
    signal(SIGALRM, before);
}

TEST(CommChannels, StopAtOnceWhateverTheyWaitFor)
{
    // Applications have many files open: numbers above 1023 must do no harm.
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 2048);
    ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &limit));
    std::vector<int> files;
    while (files.size() < 1100)
        files.push_back(open("/dev/null", O_RDONLY));
    ASSERT_GT(files.back(), 1023);

    for (bool isConnected : {false, true}) {
        SCOPED_TRACE(isConnected ? "for a request" : "for a connection");
        CEcho echo;
        CServing serving("stop", echo);
        CTestClient client("stop");
        if (isConnected) {
            ASSERT_TRUE(client.Connect());
            ASSERT_TRUE(client.Ask("something"));
        }
        std::this_thread::sleep_for(20ms);
        const clock::time_point start = clock::now();
        EXPECT_TRUE(serving.Stop());
        EXPECT_LT(clock::now() - start, 100ms);
    }
    for (int file : files)
        close(file);
}

TEST(CommChannels, NeverForgetAStop)
{
    CEcho echo;
    std::atomic<bool> isAsked{false};
    std::atomic<bool> isStopped{false};
    int asked = 0;
    echo.onInit = [&] {
        if (++asked == 2) {
            isAsked = true;
            while (!isStopped)
                std::this_thread::yield();
        }
        return true; // too late: the server has been stopped
    };
    CServing serving("forget", echo);
    CTestClient client("forget");
    ASSERT_TRUE(client.Connect());
    ASSERT_TRUE(client.Ask("something"));
    while (!isAsked)
        std::this_thread::yield();
    serving.server.Finalize();
    isStopped = true;
    EXPECT_TRUE(serving.Join());
}
