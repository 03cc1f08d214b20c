/*
 * Checks how a text such as "file:/tmp/a.log:1M(0x7f;;;3)" becomes a CLogTarget, and how a home
 * folder or a variable in it is expanded. Parsing is compared field by field, and a refused text
 * must leave the target as it was constructed. The expansion tests change the effective user or
 * the environment of the whole process.
 */
#include "common/log/log_from_config.h"

#include <gtest/gtest.h>

#include <pwd.h>
#include <unistd.h>

namespace {

// What a number, flag, mask or indent field holds when a file target's text leaves it out.
constexpr uint64_t kAll = ~uint64_t{0};

} // namespace

TEST(LogTarget, ReadsItsText)
{
    // Options are told apart by position, and an empty one keeps its default. The suffixes are
    // decimal even after hex digits: 0x10k is 16 times 1000. The colon after a drive letter does
    // not start a number.
    const struct
    {
        const char* text;
        uint32_t kind;
        const char* path;
        uint64_t number, flags, mask, indent, files;
    } rows[] = {
        {"file:/tmp/a.log", CLogTarget::File, "/tmp/a.log", kAll, kAll, kAll, kAll, 0},
        {"file:/tmp/p11.log:1M(0x7f;;;3)", CLogTarget::File, "/tmp/p11.log", 1000000, 0x7F, kAll, kAll, 3},
        {"file:/tmp/a.log:0x10k(4294967295;-1;5;;)", CLogTarget::File, "/tmp/a.log", 16000, 0xFFFFFFFF, kAll, 5, 0},
        {"file:/tmp/a(b).log()", CLogTarget::File, "/tmp/a(b).log()", kAll, kAll, kAll, kAll, 0},
        {"file:C:\\logs\\a.log", CLogTarget::File, "C:\\logs\\a.log", kAll, kAll, kAll, kAll, 0},
        {"udp:10.0.0.1", CLogTarget::Udp, "10.0.0.1", 9999, kAll, kAll, kAll, 0},
        {"udp:10.0.0.1:", CLogTarget::Udp, "10.0.0.1", 9999, kAll, kAll, kAll, 0},
        {"udp:10.0.0.2:514(;0xffff)", CLogTarget::Udp, "10.0.0.2", 514, kAll, 0xFFFF, kAll, 0},
        {"term:", CLogTarget::Terminal, "", 0, kAll, kAll, kAll, 0},
        {"term::1", CLogTarget::Terminal, "", 1, kAll, kAll, kAll, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        CLogTarget target;
        ASSERT_TRUE(ParseLogTarget(row.text, &target));
        EXPECT_EQ(row.kind, target.kind);
        EXPECT_EQ(row.path, target.path);
        EXPECT_EQ(row.number, target.number);
        EXPECT_EQ(row.flags, target.formatFlags);
        EXPECT_EQ(row.mask, target.levelMask);
        EXPECT_EQ(row.indent, target.maxIndent);
        EXPECT_EQ(row.files, target.rotationCount);
    }
}

TEST(LogTarget, RefusesOtherTexts)
{
    for (const char* text : {"", "syslog:x", "File:/tmp/a.log", "file:/tmp/a.log:12q", "file:/tmp/a:b.log",
                             "file:/tmp/a.log(1;2;3;4;5;6;7)", "file:/tmp/a.log)", "file:/tmp/a.log(0x)"}) {
        CLogTarget target;
        EXPECT_FALSE(ParseLogTarget(text, &target)) << text;
        EXPECT_TRUE(target == CLogTarget()) << text;
    }
}

TEST(LogTarget, MayEndBeforeTheDumpLimit)
{
    CLogTarget target;
    ASSERT_TRUE(ParseLogTarget("file:/tmp/a.log(0x7f;0xffff;24;0;x;4096)", &target));
    EXPECT_EQ(4096u, target.dumpLimit);
    EXPECT_EQ("x", target.extraText);
    // The last argument limits how many options may be given. One fewer than kLogOptions shuts out
    // the dump limit, though its empty place may still be there.
    EXPECT_FALSE(ParseLogTarget("file:/tmp/a.log(0x7f;0xffff;24;0;x;4096)", &target, kLogOptions - 1));
    EXPECT_TRUE(ParseLogTarget("file:/tmp/a.log(0x7f;0xffff;24;0;x;)", &target, kLogOptions - 1));
}

TEST(LogTarget, LiesInTheHomeOfTheUserWhoseRightsTheProgramHas)
{
    constexpr uid_t kOther = 1;
    // Changes the effective user alone, so the real one remains root. The flag then chooses
    // between them: false takes the home of the real user, true that of the effective one.
    if (seteuid(kOther) != 0)
        GTEST_SKIP() << "only root can play both users";
    const std::string caller = ExpandLogHome("file:~/a~.log", false);
    const std::string owner = ExpandLogHome("file:~/a~.log", true);
    // Comes before the comparisons so that the tests that follow run as root again.
    EXPECT_EQ(0, seteuid(getuid()));
    EXPECT_EQ("file:" + std::string(getpwuid(getuid())->pw_dir) + "/a~.log", caller);
    EXPECT_EQ("file:" + std::string(getpwuid(kOther)->pw_dir) + "/a~.log", owner);
}

TEST(LogTarget, ExpandsAPathUnlessTheCallerMayNotChooseIt)
{
    setenv("LOG_FOLDER", "/tmp/here", 1);
    EXPECT_EQ("/tmp/here/a%.log", ExpandLogPath("$LOG_FOLDER/a%.log", false));
    EXPECT_EQ("$LOG_FOLDER/a%.log", ExpandLogPath("$LOG_FOLDER/a%.log", true));
    EXPECT_EQ("$LOG_FOLDER/a.log", ExpandLogPath("$LOG_FOLDER/a.log", false)) << "only with a percent sign";
    // Command substitution, several words and a semicolon are not expanded even with a percent
    // sign; the text comes back as it is.
    for (const char* path : {"$(id)%", "two words%", "%;"})
        EXPECT_EQ(path, ExpandLogPath(path, false));
}
