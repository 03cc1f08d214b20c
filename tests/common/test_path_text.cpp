/*
 * Checks the helpers that convert, shorten, search and expand path texts, and those that look up a
 * file or the running program. Tables hold the edge cases of sizes and separators. One test runs
 * this test program again from a deleted copy, with a filter that selects the check of the
 * program's name.
 */
#include "common/bytes/path_text.h"
#include "common/linux/process_info.h"
#include "tests/common/temporary_folder.h"
#include "tests/support/child_process.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <string>

TEST(PathText, ConvertsWithTheSizesOfThePlatformCalls)
{
    const uint16_t wide[] = {0x41, 0xE9, 0x20AC, 0};
    char bytes[8];
    // The letters take 1, 2 and 3 bytes and the zero one more, which makes 7. Without a buffer
    // this size is returned; a buffer of 6 is too small and gives 0.
    EXPECT_EQ(7, WideToUtf8(0, 0, wide, -1, nullptr, 0));
    EXPECT_EQ(0, WideToUtf8(0, 0, wide, -1, bytes, 6));
    EXPECT_EQ(7, WideToUtf8(0, 0, wide, -1, bytes, 7));
    EXPECT_STREQ("A\xC3\xA9\xE2\x82\xAC", bytes);
    EXPECT_EQ(3, WideToUtf8(0, 0, wide + 3, 1, nullptr, 0)) << "a counted zero takes two bytes";

    // Sizes go in as 16-bit units, but results are bytes. The sign becomes a surrogate pair: asked
    // for the size, 6 bytes with the zero; converted, 4 without it. So 0 can mean a failure or an
    // empty text.
    const struct
    {
        const char* text;
        int size;
        int expected;
    } rows[] = {
        {"\xF0\x9F\x98\x80", 0, 6},
        {"\xF0\x9F\x98\x80", 3, 4},
        {"\xF0\x9F\x98\x80", 2, 0},
        {"\x80", 0, 0},
        {"\xE2\x82", 9, 0},
        {"", 0, 2},
        {"", 1, 0},
    };
    for (const auto& row : rows) {
        uint16_t units[9] = {1, 1, 1};
        EXPECT_EQ(row.expected, Utf8ToWide(0, 0, row.text, -1, units, row.size)) << &row - rows;
        if (row.expected == 4) {
            const uint16_t pair[] = {0xD83D, 0xDE00, 0};
            EXPECT_EQ(0, memcmp(pair, units, sizeof pair));
        }
    }
}

TEST(PathText, FindsTheFileName)
{
    // A slash, a backslash or a colon ends the folder part, but a slash at the very end stays with
    // the name.
    const struct
    {
        const char* path;
        const char* name;
    } rows[] = {
        {"/usr/lib/a.so", "a.so"}, {"C:a.txt", "a.txt"}, {"C:\\x\\b", "b"},
        {"/a/b/", "b/"},           {"plain", "plain"},   {"", ""},
    };
    for (const auto& row : rows)
        EXPECT_STREQ(row.name, GetFileName(row.path));
}

TEST(PathText, ShortensToTheSizeGiven)
{
    const char* path = "/home/user/documents/report.txt";
    // The size includes the terminating zero: the path has 31 characters and fits into 32. As room
    // shrinks the folders go first, then the end of the file name, then the dots themselves.
    const struct
    {
        const char* path;
        uint32_t size;
        const char* expected;
    } rows[] = {
        {path, 32, path},
        {path, 20, "/home.../report.txt"},
        {path, 16, "/.../report.txt"},
        {path, 15, ".../report.txt"},
        {path, 12, ".../repo..."},
        {path, 8, ".../..."},
        {path, 5, ".../"},
        {path, 4, "..."},
        {path, 2, "."},
        {path, 1, ""},
        {"averyveryverylongfilename.txt", 8, "aver..."},
    };
    for (const auto& row : rows) {
        std::string text(row.size, '?');
        EXPECT_TRUE(ShortenPath(text.data(), row.path, row.size));
        EXPECT_STREQ(row.expected, text.c_str());
    }
}

TEST(PathText, TellsWhatAFileAllows)
{
    EXPECT_TRUE(FileExists("/proc/self/exe"));
    EXPECT_TRUE(FileExists("/proc/version"));
    EXPECT_FALSE(FileExists("/no/such/file"));
    EXPECT_FALSE(FileExists(""));
    bool granted = true;
    // The result says whether the file could be checked, granted whether the rights asked for are
    // there; a refused right is therefore no failure.
    EXPECT_TRUE(CheckFileAccess("/proc/version", true, false, true, &granted));
    EXPECT_FALSE(granted);
    EXPECT_TRUE(CheckFileAccess("/proc/version", true, false, false, &granted));
    EXPECT_TRUE(granted);
    EXPECT_FALSE(CheckFileAccess("/no/such/file", true, false, false, &granted));
}

TEST(PathText, FindsFragmentsInAnyCase)
{
    // The empty pattern must not count, although every text contains it; otherwise the search
    // among the first two would succeed.
    const char* patterns[] = {"", "SPR532", "CardMan 3821"};
    EXPECT_TRUE(ContainsAnyNoCase("OMNIKEY CARDMAN 3821 00 00", patterns, 3));
    EXPECT_FALSE(ContainsAnyNoCase("OMNIKEY CARDMAN 3821 00 00", patterns, 2));
}

TEST(ProcessInfo, NamesTheProgram)
{
    char path[200], name[200];
    ASSERT_TRUE(GetExecutablePath(true, path, sizeof path));
    ASSERT_TRUE(GetExecutablePath(false, name, sizeof name));
    EXPECT_STREQ(GetFileName(path), name);
    EXPECT_STREQ(program_invocation_short_name, name);
    // The size must leave room for the terminating zero; one byte less is refused.
    EXPECT_TRUE(GetExecutablePath(false, path, strlen(name) + 1));
    EXPECT_FALSE(GetExecutablePath(false, path, strlen(name)));
}

TEST(ProcessInfo, NamesAProgramThatWasUpgradedWhileItRuns)
{
    const CTemporaryFolder folder;
    const std::string copy = folder.GetPath("program");
    std::filesystem::copy_file("/proc/self/exe", copy);
    const int program = open(copy.c_str(), O_RDONLY | O_CLOEXEC);
    // The open descriptor keeps the program runnable. Linux then adds " (deleted)" to the link of
    // the running program, which must not show up in its name.
    std::filesystem::remove(copy);
    EXPECT_EQ(0, RunInChild([&] {
                  // The first argument equals the name of the copy, because the selected test
                  // compares the name found with program_invocation_short_name.
                  const char* arguments[] = {"program", "--gtest_filter=ProcessInfo.NamesTheProgram", nullptr};
                  return fexecve(program, const_cast<char**>(arguments), environ);
              }));
    close(program);
}

TEST(PathText, ExpandsNeitherArithmeticNorAssignments)
{
    setenv("CARDS", "/cards", 1);
    // Texts that would calculate, assign a variable or stop with an error come back unchanged,
    // also when the assignment is nested in a default or in quotes.
    for (const char* path :
         {"%$[]", "x%$(()).log", "$((1/0))", "$[1+1]", "%${UNSET_ONE=1}", "${UNSET_ONE:=1}", "${UNSET_ONE?}",
          "${#UNSET_ONE-}", "${UNSET_TWO:-${UNSET_ONE=1}}", "\"${CARDS}${UNSET_ONE=1}\""})
        EXPECT_EQ(path, ExpandPath(path, 100));
    // Shows that none of the texts above has set the variable.
    EXPECT_EQ(nullptr, getenv("UNSET_ONE"));
    EXPECT_EQ("/cards/a=b", ExpandPath("${CARDS}/a=b", 100));
    EXPECT_EQ("/a=b", ExpandPath("${UNSET_ONE:-/a=b}", 100));
}
