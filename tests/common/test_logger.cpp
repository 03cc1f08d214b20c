/*
 * Drives a CLogger mostly through real files: a test configures a target text, prints some lines
 * and compares what the file then holds. The fixture owns the folder and the log, and its Open
 * builds the target from an option string, so that most tests differ in just these options. The
 * line prefix is checked apart from this, with a fixed time. The last tests turn to the terminal,
 * a socket, forked children and several threads, where the logger must neither block nor disturb
 * its caller.
 */
#include "common/log/log_line.h"
#include "common/log/logger.h"
#include "temporary_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

// Stands for 2024-05-06 10:11:12.045, since tm_year counts from 1900 and tm_mon from 0. The width
// of 9 pads INFO with five blanks before the colon.
CLogLine MakeLine(bool firstOfDay = false, int depth = 0)
{
    CLogLine line{};
    line.time.tm_year = 124;
    line.time.tm_mon = 4;
    line.time.tm_mday = 6;
    line.time.tm_hour = 10;
    line.time.tm_min = 11;
    line.time.tm_sec = 12;
    line.milliseconds = 45;
    line.firstOfDay = firstOfDay;
    line.depth = depth;
    line.levelName = "INFO";
    line.nameWidth = 9;
    return line;
}

/// A log of plain lines in a file of its own.
class Logger : public testing::Test
{
protected:
    /// Opens a log with nothing but text, and what the further options say.
    void Open(const std::string& options = "0")
    {
        ASSERT_TRUE(m_log.Configure(("file:" + m_folder.GetPath("log") + "(" + options + ")").c_str(), true));
    }
    std::string Read() const { return m_folder.Read("log"); }

    // Declared before the log and so destroyed after it: the folder is still there when the log
    // goes.
    CTemporaryFolder m_folder;
    CLogger m_log;
};

} // namespace

TEST(LogLine, ShowsWhatTheFlagsSay)
{
    // MatchesRegex compares the whole prefix. Milliseconds alone show nothing, because they only
    // extend a time; the first line of a day shows its date even without flags; the depth adds one
    // blank per step.
    const struct
    {
        uint64_t flags;
        CLogLine line;
        const char* expected;
    } rows[] = {
        {0, MakeLine(), ""},
        {0, MakeLine(true), "\\[2024-05-06\\]"},
        {CLogTarget::kMilliseconds, MakeLine(), ""},
        {CLogTarget::kLevelName, MakeLine(), " INFO     : "},
        {CLogTarget::kTime, MakeLine(false, 2), "\\[10:11:12\\]  "},
        {~uint64_t{0}, MakeLine(false, 2),
         "\\[2024-05-06 10:11:12\\.045 PID=[0-9a-f]{8} TID=[0-9a-f]{8} L\\(002\\)\\] INFO     :   "},
    };
    for (const auto& row : rows)
        EXPECT_THAT(FormatLogPrefix(row.flags, row.line), MatchesRegex(row.expected));

    // A continuation gets blanks as wide as the full prefix, so its text stands under that of the
    // line before.
    CLogLine continuation = MakeLine();
    continuation.continuation = true;
    EXPECT_EQ(std::string(FormatLogPrefix(~uint64_t{0}, MakeLine()).size(), ' '),
              FormatLogPrefix(~uint64_t{0}, continuation));
}

TEST_F(Logger, IndentsAndFiltersLines)
{
    // The flags show the level name, the mask lacks the bit of LOG_DEBUG, and lines deeper than 2
    // are left out.
    Open("0x40;0xfffffeff;2");
    m_log.Print(LOG_ENTER, "Class::Method(%d)\n", 5);
    m_log.IncreaseIndent();
    m_log.Print(LOG_INFO, "inside\n");
    m_log.Print(LOG_DEBUG, "level not in the mask\n");
    // Two levels together have no name, so nothing but the one blank of indent precedes the text.
    m_log.Print(LOG_INFO | LOG_ERROR, "no name\n");
    m_log.SetIndent(3);
    m_log.Print(LOG_INFO, "too deep\n");
    // Far more steps back than the 3 there are: the indent must stop at zero, as the LOG_LEAVE
    // line shows.
    for (int i = 0; i < 30; ++i)
        m_log.DecreaseIndent();
    m_log.Print(LOG_LEAVE, "%s\n", std::string(500, 'x').c_str());
    EXPECT_EQ(" >>       : Class::Method(5)\n"
              " INFO     :  inside\n"
              " no name\n"
              " <<       : " +
                  std::string(500, 'x') + "\n",
              Read());
}

TEST_F(Logger, TellsWhichLevelsItTakes)
{
    EXPECT_FALSE(m_log.Accepts(LOG_INFO)) << "not open";
    Open("0;0x6");
    EXPECT_TRUE(m_log.Accepts(LOG_WARNING | LOG_ERROR) && m_log.Accepts(0));
    // Every level bit asked for must be in the mask: 0x6 covers warning and error, but info with
    // error fails on the info bit. A level of 0 has no bit that could be missing.
    EXPECT_FALSE(m_log.Accepts(LOG_INFO) || m_log.Accepts(LOG_INFO | LOG_ERROR));
    m_log.SetLevelMask(LOG_INFO);
    EXPECT_TRUE(m_log.Accepts(LOG_INFO));
}

TEST_F(Logger, DumpsBytesUpToTheLimit)
{
    // The sixth option limits a dump to 20 bytes. Exactly 20 are shown without a notice; of 21 the
    // last is cut and the notice follows.
    Open("0;;;;;20");
    m_log.Dump(LOG_DATA, "0123456789abcdef\x01{}z", 20);
    EXPECT_EQ("00000000:  30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66  0123456789abcdef\n"
              "00000010:  01 7B 7D 7A                                      ...z\n",
              Read());
    m_log.Dump(LOG_DATA, std::string(21, 'x').data(), 21);
    EXPECT_THAT(Read(), HasSubstr("00000010:  78 78 78 78                                      xxxx\n"
                                  "..... data incomplete .....\n"));
}

TEST_F(Logger, RotatesThroughOlderFiles)
{
    const std::string text = "file:" + m_folder.GetPath("log") + ":100(0;;;3)"; // the limit is 4096 at least
    ASSERT_TRUE(m_log.Configure(text.c_str(), true));
    // A line takes 1001 bytes, so four make 4004 and a fifth would pass 4096. Each digit therefore
    // fills one file, and with three files in all the one with 1 is dropped.
    for (char name : {'1', '2', '3', '4'})
        for (int i = 0; i < 4; ++i)
            m_log.Print(LOG_INFO, "%s\n", std::string(1000, name).c_str());
    // Must be dropped without a rotation; otherwise log would no longer start with 4 or hold 4004
    // bytes.
    m_log.Print(LOG_INFO, "%s\n", std::string(5000, 'x').c_str()); // greater than any file
    EXPECT_EQ('4', m_folder.Read("log")[0]);
    EXPECT_EQ('3', m_folder.Read("log.1")[0]);
    EXPECT_EQ('2', m_folder.Read("log.2")[0]);
    EXPECT_EQ("", m_folder.Read("log.3"));
    EXPECT_EQ(4004u, Read().size());
}

TEST_F(Logger, TakesOddRotationCounts)
{
    for (const char* count : {"-1", "2147483647"}) {
        const std::string text = "file:" + m_folder.GetPath("log") + ":4096(0;;;" + count + ")";
        ASSERT_TRUE(m_log.Configure(text.c_str(), true));
        // Writes 10000 bytes, so the limit of 4096 is reached more than once with either count.
        for (int i = 0; i < 100; ++i)
            m_log.Print(LOG_INFO, "%s\n", std::string(99, 'x').c_str());
        EXPECT_LE(Read().size(), 4096u);
    }
}

TEST_F(Logger, KeepsLinesWholeInACircularFile)
{
    // With a limit but no rotation count, writing starts over inside the same file.
    ASSERT_TRUE(m_log.Configure(("file:" + m_folder.GetPath("log") + ":4096(0)").c_str(), true));
    for (int i = 0; i < 1000; ++i) {
        // The number of dots runs through 0 to 39 in changing order, so new lines meet the old
        // ones at ever different places.
        m_log.Print(LOG_INFO, "<%d%s>\n", i, std::string(static_cast<size_t>(i * 7 % 40), '.').c_str());
        const std::string text = Read();
        ASSERT_LE(text.size(), 4096u);
        ASSERT_THAT(text, HasSubstr("<" + std::to_string(i)));
        // Allows whole lines, blanks and empty lines, but no torn rest of an older line that was
        // partly overwritten.
        ASSERT_THAT(text, MatchesRegex("(( *<[0-9]+\\.*>)?\n| )*"));
    }
}

TEST_F(Logger, KeepsItsLinesWhenItGetsALimit)
{
    Open();
    m_log.Print(LOG_INFO, "before\n");
    // The log is already open without a limit; setting one must not discard what it has written.
    m_log.SetTargetNumber(4096);
    m_log.Print(LOG_INFO, "after\n");
    EXPECT_EQ("before\nafter\n", Read());
}

TEST_F(Logger, OpensOnceAndClosesWithTheLastReference)
{
    Open("0x20000000");
    // False, as Configure has already opened the log, yet it counts as a second reference. The
    // first Close therefore leaves the log open, and "closed" comes after the second and is not
    // written.
    EXPECT_FALSE(m_log.Open());
    m_log.Close();
    m_log.Print(LOG_INFO, "still open\n");
    m_log.Close();
    m_log.Print(LOG_INFO, "closed\n");
    const char* stamp = " LOG \\[....-..-.. ..:..:.. PID=[0-9a-f]{8} TID=[0-9a-f]{8}\\] \\*\\*\\*\\*\n";
    const std::string open = std::string("\\*\\*\\*\\* OPEN") + stamp,
                      close = std::string("\\*\\*\\*\\* CLOSE") + stamp;
    // Each Close leaves its stamp, even the one that closes nothing, while the second Open leaves
    // none.
    EXPECT_THAT(Read(), MatchesRegex(open + close + "still open\n" + close));
}

TEST_F(Logger, TruncatesOnlyWhenItOpensAnotherTarget)
{
    m_folder.Write("log", "old\n");
    Open("0");
    m_log.Print(LOG_INFO, "1\n");
    // The same target again: the file goes on, and its older lines stay.
    Open("0");
    m_log.Print(LOG_INFO, "2\n");
    EXPECT_EQ("old\n1\n2\n", Read());
    // Other options make another target. These start the file anew, so just the framed heading is
    // left.
    Open("0xc0000000");
    const std::string line(67, '-');
    EXPECT_THAT(Read(), MatchesRegex(line + "\n>> OPEN LOG \\[.*\\]\n" + line + "\n"));
}

TEST_F(Logger, RecoversFromAFailedOpen)
{
    EXPECT_FALSE(m_log.Configure("file:/no/such/folder/log", true));
    // The failed target is tried again and fails again, without blocking the valid one configured
    // below.
    EXPECT_FALSE(m_log.Open());
    EXPECT_FALSE(m_log.Configure("file:", true));
    Open();
    m_log.Print(LOG_INFO, "works\n");
    EXPECT_EQ("works\n", Read());
}

TEST_F(Logger, WritesFilesThatOnlyTheirOwnerCanRead)
{
    const std::string text = "file:" + m_folder.GetPath("log") + ":4096(0;;;2)";
    ASSERT_TRUE(m_log.Configure(text.c_str(), true));
    // Two lines of 4001 bytes exceed 4096, which forces a rotation and so creates log.1 as well.
    for (int i = 0; i < 2; ++i)
        m_log.Print(LOG_INFO, "%s\n", std::string(4000, 'x').c_str());
    for (const char* name : {"log", "log.1"})
        EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(m_folder.GetPath(name)).permissions()) << name;

    // Whoever has made the log beforehand decides for whom.
    std::filesystem::permissions(m_folder.Write("shared", ""), std::filesystem::perms(0666));
    ASSERT_TRUE(m_log.Configure(("file:" + m_folder.GetPath("shared")).c_str(), true));
    EXPECT_EQ(std::filesystem::perms(0666), std::filesystem::status(m_folder.GetPath("shared")).permissions());
}

TEST_F(Logger, WritesOnlyToARegularFile)
{
    std::filesystem::create_symlink(m_folder.Write("other", "of value"), m_folder.GetPath("link"));
    EXPECT_FALSE(m_log.Configure(("file:" + m_folder.GetPath("link")).c_str(), true));
    EXPECT_EQ("of value", m_folder.Read("other"));

    const std::string fifo = m_folder.GetPath("fifo");
    ASSERT_EQ(0, mkfifo(fifo.c_str(), 0600));
    // Nobody reads this FIFO, and a plain open for writing would wait for a reader; Configure must
    // refuse instead of hanging.
    EXPECT_FALSE(m_log.Configure(("file:" + fifo).c_str(), true));
}

TEST_F(Logger, ReadsItsTargetFromAFile)
{
    const std::string target = "file:" + m_folder.GetPath("log") + "(0)";
    // The first line that is no comment decides. Here it is empty, so the target below it is not
    // reached.
    EXPECT_FALSE(m_log.Configure(m_folder.Write("empty", "# comment\n\n" + target).c_str(), true));
    EXPECT_TRUE(m_log.Configure(m_folder.Write("spec", "# comment\n" + target + "\r\n").c_str(), true));
    EXPECT_EQ(m_folder.GetPath("log"), m_log.GetTargetPath());

    // A file that happens to be called like a target is not read.
    m_folder.Write("term:", target);
    const std::string old = std::filesystem::current_path();
    // From this folder "term:" is also the name of an existing file. If it were read, the target
    // would be of kind File.
    std::filesystem::current_path(m_folder.GetPath(""));
    EXPECT_TRUE(m_log.Configure("term:", false));
    // The working folder belongs to the whole process, so it is restored for the tests that
    // follow.
    std::filesystem::current_path(old);
    EXPECT_EQ(CLogTarget::Terminal, m_log.GetTargetKind());
}

TEST_F(Logger, ColoursTheTerminalThatCan)
{
    // Colour needs both the number 1 in the target and a TERM that supports it. The reset comes
    // after the line end, so the plain line is free of red.
    const struct
    {
        const char* terminal;
        const char* target;
        const char* expected;
    } rows[] = {
        {"xterm", "term::1(0)", "\033[31mbad\n\033[0mplain\n"},
        {"xterm", "term:(0)", "bad\nplain\n"},
        {"vt100", "term::1(0)", "bad\nplain\n"},
    };
    for (const auto& row : rows) {
        setenv("TERM", row.terminal, 1);
        CLogger log;
        ASSERT_TRUE(log.Configure(row.target, false));
        testing::internal::CaptureStdout();
        // Configured with false, the log is not open yet, and this line must not appear in the
        // output.
        log.Print(LOG_ERROR, "not open yet\n");
        EXPECT_TRUE(log.Configure(row.target, true));
        log.Print(LOG_ERROR, "bad\n");
        log.Print(LOG_INFO, "plain\n");
        EXPECT_EQ(row.expected, testing::internal::GetCapturedStdout());
    }
}

TEST_F(Logger, SendsDatagrams)
{
    const int receiver = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // Port 0 lets the system choose a free one, which getsockname then reads back for the target
    // text.
    ASSERT_EQ(0, bind(receiver, reinterpret_cast<sockaddr*>(&address), size));
    getsockname(receiver, reinterpret_cast<sockaddr*>(&address), &size);

    const std::string target = "udp:127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "(0)";
    ASSERT_TRUE(m_log.Configure(target.c_str(), true));
    m_log.Print(LOG_INFO, "hello\n");
    char text[100] = "";
    // Six bytes are the text with its line end; the terminating zero is not sent.
    EXPECT_EQ(6, recv(receiver, text, sizeof text, 0));
    EXPECT_STREQ("hello\n", text);
    close(receiver);
    EXPECT_FALSE(m_log.Configure("udp:255.255.255.255", true));
}

TEST_F(Logger, IsSilentInAForkedChild)
{
    Open("0x20000000");
    const std::string before = Read();
    // The child inherits a lock that another thread may hold at any moment.
    std::atomic<bool> end{false};
    std::thread busy([&] {
        while (!end)
            m_log.GetLevelMask();
    });
    // Whether the busy thread holds the lock at a fork is chance, hence the many tries.
    for (int i = 0; i < 50; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            // Ends a child that hangs on the inherited lock, which makes its status differ from 0.
            alarm(3);
            m_log.IncreaseIndent();
            m_log.Print(LOG_INFO, "child\n");
            m_log.Dump(LOG_INFO, "child", 5);
            // With these flags a Close in the parent would write a stamp; in the child it must
            // write nothing.
            m_log.Close();
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        ASSERT_EQ(0, status);
    }
    end = true;
    busy.join();
    EXPECT_EQ(before, Read());
}

TEST_F(Logger, LeavesItsCallersThreadAlone)
{
    Open();
    errno = EAGAIN;
    m_log.Print(LOG_INFO, "%s", "a");
    EXPECT_EQ(EAGAIN, errno);

    // A destructor that logs would end the process if a line were a point of cancellation.
    bool cancelled = true;
    std::thread([&] {
        // The request stays pending until the thread reaches a cancellation point. If Print let it
        // act there, the flag below would never be cleared.
        pthread_cancel(pthread_self());
        m_log.Print(LOG_INFO, "b\n");
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
        cancelled = false;
    }).join();
    EXPECT_FALSE(cancelled);
    EXPECT_EQ("ab\n", Read());
}

TEST_F(Logger, TakesLinesOfManyThreads)
{
    Open();
    // The indent belongs to each thread: four of them go one step deeper, yet each of the 800
    // lines has just one blank. Changing the mask meanwhile must not lose or mix lines.
    std::thread writers[4];
    for (std::thread& writer : writers)
        writer = std::thread([&] {
            m_log.IncreaseIndent();
            for (int i = 0; i < 200; ++i) {
                m_log.Print(LOG_INFO, "one line\n");
                m_log.SetLevelMask(~uint64_t{0});
            }
            m_log.UnregisterThread();
        });
    for (std::thread& writer : writers)
        writer.join();
    EXPECT_THAT(Read(), MatchesRegex("( one line\n){800}"));
}
