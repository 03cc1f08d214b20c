#include "base/ground/trace_log.h"

#include "tests/common/temporary_folder.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <regex>
#include <sstream>
#include <thread>

using namespace linux_log;

namespace {

constexpr uint64_t kBareHeader = 0x80; // "[] "

class TraceLog : public testing::Test
{
protected:
    ~TraceLog() override
    {
        closelog();
        logSetLevels(0x3F, 0x1DF, UINT64_MAX);
    }

    /// "@" stands for the folder.
    void Open(const std::string& setting)
    {
        logInit(std::regex_replace(setting, std::regex("@"), m_folder.GetPath("")).c_str());
    }
    void OpenBare(const std::string& target = "file:@log")
    {
        Open("(0," + std::to_string(kBareHeader) + ",0)" + target);
    }

    std::string ReadMasked(const std::string& name) const
    {
        static const std::regex moment(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.[0-9A-F]{8,} PID=[0-9A-F]{8} TID=\d{8,})");
        return std::regex_replace(m_folder.Read(name), moment, "now");
    }

    const CTemporaryFolder m_folder;
};

/// How often this thread has given the processor away by itself.
long CountWaits()
{
    rusage usage{};
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_nvcsw;
}

} // namespace

TEST_F(TraceLog, FollowsItsSetting)
{
    const struct
    {
        const char* setting;
        const char* log;
    } rows[] = {
        {"file:@log",
         "[now] >>     A()\n[now] >>       B()\n[now] ER         bad\n[now] <<       B( )\n[now]        plain\n"},
        {"(0xFF,0,1)FILE:@log", "[now] >>     A()\n[now]        plain\n"},
        {"(0x08,0x100,0)file:@log", "[]ER \t  bad\n[]   \tplain\n"},
        {"(1,0x20,-1)file:@log", "[]L(01)\tA()\n[]L(02)\tB()\n[]L(01)\tplain\n"},
        {"(1,0x20,0file:@log", ""},
        {"term:", ""},
        {"udp:127.0.0.1:9999", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.setting);
        logSetLevels(0x3F, 0x1DF, UINT64_MAX);
        m_folder.Write("log", "");
        Open(row.setting);
        EXPECT_EQ(*row.log != 0, logIsOpen());
        logWrite(TRACE_ENTER, "A()\n");
        logWrite(TRACE_ENTER, "B()\n");
        logWrite(TRACE_ERROR, "bad\n");
        logWrite(TRACE_DEBUG | TRACE_DATA, "never\n");
        logDump(TRACE_DEBUG, "never", 5);
        logWrite(TRACE_LEAVE, "B( )\n");
        logPrint("plain\n");
        EXPECT_EQ(row.log, ReadMasked("log"));
    }
}

TEST_F(TraceLog, MakesLinesOfPieces)
{
    OpenBare();
    logPrint("first");
    logPrint("one ");
    logPrint("line\r\nand\n\n");
    logPrint("%s\n", std::string(1021, 'x').c_str());
    logPrint("%s\r%s", std::string(1019, 'y').c_str(), std::string(6, '\n').c_str());
    EXPECT_EQ("[] first[] one line\r\n[] and\n[] \n[] " + std::string(1020, 'x') + "\n[] x\n[] " +
                  std::string(1019, 'y') + "\r\n\n\n\n[] \n[] \n",
              m_folder.Read("log"));
}

TEST_F(TraceLog, EndsTheLineOfAMessageThatIsCut)
{
    OpenBare();
    for (const uint32_t level : {TRACE_ENTER, TRACE_INFO}) {
        logWrite(level, "%3000d\n", 1);
        logPrint("next\n");
        EXPECT_THAT(m_folder.Read("log"), testing::EndsWith(" \n[] next\n"));
    }
}

TEST_F(TraceLog, DumpsRowsOfSixteenBytes)
{
    OpenBare();
    logDumpHex("0123456789{} \x7F\x80~!", 17);
    logDumpHex(nullptr, 1);
    logDumpHex("", 0);
    EXPECT_EQ("[]   0000 30 31 32 33 34 35 36 37 38 39 7B 7D 20 7F 80 7E  0123456789.....~\n"
              "[]   0010 21" +
                  std::string(47, ' ') + "!\n[]   NULL pointer\n[]   Invalid length 0\n",
              m_folder.Read("log"));

    OpenBare("file:@long");
    logDumpHex(std::string(5000, 'a').data(), 5000);
    const std::string dump = m_folder.Read("long");
    EXPECT_THAT(dump, testing::StartsWith("[]   First 4K of 5000..\n"));
    EXPECT_EQ(257, std::count(dump.begin(), dump.end(), '\n'));
}

TEST_F(TraceLog, RotatesThroughNumberedFiles)
{
    m_folder.Write("%s%n.1.log", "a file that is full");
    OpenBare("file:(3,10)@%s%n.log"); // never a format
    for (int line = 1; line <= 5; ++line)
        logPrint("%d\n", line);
    EXPECT_EQ("[] 1\n[] 2\n", m_folder.Read("%s%n.2.log"));
    EXPECT_EQ("[] 3\n[] 4\n", m_folder.Read("%s%n.3.log"));
    EXPECT_EQ("[] 5\n", m_folder.Read("%s%n.1.log"));

    OpenBare("file:(1,0)@x"); // two files, each always full; the dot in the folder's name begins no extension
    for (int line = 1; line <= 3; ++line)
        logPrint("%d\n", line);
    EXPECT_EQ("[] 2\n", m_folder.Read("x.1"));
    EXPECT_EQ("[] 3\n", m_folder.Read("x.2"));
}

TEST_F(TraceLog, WritesOnlyToARegularFileThatOthersCannotRead)
{
    std::filesystem::create_symlink(m_folder.Write("other", "of value"), m_folder.GetPath("log.1"));
    ASSERT_EQ(0, mkfifo(m_folder.GetPath("log.2").c_str(), 0600));
    const int reader = open(m_folder.GetPath("log.2").c_str(), O_RDONLY | O_NONBLOCK);
    OpenBare("file:(3,1000)@log");
    logPrint("text\n");
    close(reader);
    EXPECT_EQ("of value", m_folder.Read("other"));
    EXPECT_EQ("[] text\n", m_folder.Read("log.3"));
    EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(m_folder.GetPath("log.3")).permissions());

    OpenBare("file:@log.2"); // where nobody reads any more
}

TEST_F(TraceLog, KeepsTheLinesOfThreadsWhole)
{
    Open("(0,0x120,0)file:(3,100000)@log");
    std::vector<std::thread> threads;
    for (char name = 'a'; name < 'i'; ++name)
        threads.emplace_back([name] {
            logWrite(TRACE_ENTER, "in\n");
            for (int line = 0; line < 10000; ++line) {
                logWrite(TRACE_INFO, "%c", name);
                logWrite(TRACE_INFO, "%c\n", name);
            }
        });
    for (std::thread& thread : threads)
        thread.join();

    for (const char* name : {"log.1", "log.2", "log.3"}) {
        std::istringstream lines(m_folder.Read(name));
        EXPECT_FALSE(lines.str().empty());
        for (std::string line; std::getline(lines, line);)
            ASSERT_TRUE(line == "[]>>  L(01)\tin" ||
                        line == std::string("[]IN  L(01)\t  ") + line.back() + "  " + line.back())
                << line;
    }
}

TEST_F(TraceLog, SendsHeaderAndTextAsTwoDatagrams)
{
    // The port is fixed, so each process takes a loopback address of its own.
    const uint32_t host = 127 << 24 | (getpid() & 0x3FFFFF) << 2 | 2;
    const sockaddr_in address{AF_INET, htons(9999), {htonl(host)}, {}};
    const int receiver = socket(AF_INET, SOCK_DGRAM, 0);
    ASSERT_EQ(0, bind(receiver, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    OpenBare("udp:127." + std::to_string(host >> 16 & 0xFF) + "." + std::to_string(host >> 8 & 0xFF) + "." +
             std::to_string(host & 0xFF));
    ASSERT_TRUE(logIsOpen());
    logPrint("text\n");
    for (const char* expected : {"[] ", "text\n"}) {
        char datagram[64] = "";
        EXPECT_LT(0, recv(receiver, datagram, sizeof datagram - 1, 0));
        EXPECT_STREQ(expected, datagram);
    }

    constexpr int kLines = 100;
    const long waits = CountWaits();
    for (int i = 0; i < kLines; ++i)
        logPrint("text\n");
    EXPECT_LT(CountWaits() - waits, kLines) << "the logger holds the program up";
    close(receiver);
}

TEST_F(TraceLog, IsSilentInAForkedChild)
{
    OpenBare();
    if (fork() == 0) {
        logWrite(TRACE_ERROR, "child\n");
        _exit(0);
    }
    wait(nullptr);
    logPrint("parent\n");
    EXPECT_EQ("[] parent\n", m_folder.Read("log"));
}

TEST_F(TraceLog, NamesValuesAndFlags)
{
    const TRNAMES names[] = {{1, "ONE"}, {6, "TWO_BITS"}};
    const char* unknown = translateParam(names, sizeof names, 0xAB);
    EXPECT_STREQ("TWO_BITS", translateParam(names, sizeof names, 6));
    EXPECT_STREQ("ONE|TWO_BITS|0x00000300", translateFlags(names, sizeof names, 0x303));
    EXPECT_STREQ("0x00000300", translateFlags(names, sizeof names, 0x300));
    EXPECT_STREQ("0", translateFlags(names, sizeof names, 0));
    EXPECT_THAT(logCTimeText(), testing::MatchesRegex("[A-Z].* [0-9]{4}"));
    EXPECT_STREQ("0xAB", unknown); // three more texts have been made since

    char text[kTimeTextSize];
    logClockText(text);
    EXPECT_THAT(text, testing::MatchesRegex("..:..:.."));
    logDateText(text);
    EXPECT_THAT(text, testing::MatchesRegex("../../.."));
}
