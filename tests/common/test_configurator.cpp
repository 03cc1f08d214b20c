/*
 * Writes small settings files into a temporary folder, opens them with CConfigurator and compares
 * the strings, numbers and sizes it answers. The tables read through a helper that asks for the
 * size first and for the value afterwards. The later tests make such calls themselves, because the
 * size going in and out, or the order of several files, is what they check.
 */
#include "common/configurator.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

/// A settings file that lives as long as its test.
class CSettings
{
public:
    explicit CSettings(const std::string& text) : m_path(m_folder.Write("settings", text)) {}
    const char* GetPath() const { return m_path.c_str(); }

private:
    // Must stay before m_path: members are initialised in the order of declaration, and the
    // constructor calls Write on this folder to get the path.
    CTemporaryFolder m_folder;
    std::string m_path;
};

std::string GetString(CConfigurator& file, const char* key)
{
    uint64_t size = 0;
    if (!file.GetString(key, nullptr, &size))
        return "(none)";
    // The size counts the terminating zero, so the value is returned through c_str() to lose it.
    std::string value(size, '?');
    return file.GetString(key, value.data(), &size) ? value.c_str() : "(failed)";
}

} // namespace

TEST(Configurator, FindsTheFirstValueOfAKey)
{
    const std::string longValue(1000, 'x');
    // Name, Name= and Name= with a blank count as no value, so the search goes on to Name=5. The
    // first equals sign divides the line; later ones, and a # inside the value, belong to the
    // value.
    const struct
    {
        const char* who;
        std::string text;
        std::string expected;
    } rows[] = {
        {"blanks and CR LF", "\t Name = a b \t\r\n", "a b"},
        {"further equals signs", "Name=a=b#c", "a=b#c"},
        {"first of two", "Name=1\nName=2\n", "1"},
        {"after an empty one", "\n=\nName\nName=\nName= \nName=5\n", "5"},
        {"comment", "#Name=1\n", "(none)"},
        {"other case, other ends", "name=1\nName2=2\n #Name=3", "(none)"},
        {"long", "Name=" + longValue + "\n", longValue},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.who);
        CSettings text(row.text);
        CConfigurator file(text.GetPath());
        EXPECT_EQ(row.expected, GetString(file, "Name"));
    }
}

TEST(Configurator, ReadsNumbers)
{
    // Hex takes digits of either case but neither a capital X nor a sign. Decimal must fit a
    // signed 32-bit number, so 2147483648 is refused, while hex too long for 64 bits keeps its low
    // bits and gives 255.
    const struct
    {
        const char* text;
        bool valid;
        int64_t expected;
    } rows[] = {
        {"0x1F", true, 31},
        {"0x1f", true, 31},
        {"-12", true, -12},
        {"-", true, 0},
        {"0X1F", false, 0},
        {"0x", false, 0},
        {"12a", false, 0},
        {"+5", false, 0},
        {"-0x10", false, 0},
        {"1 2", false, 0},
        {"0x1g", false, 0},
        {"2147483647", true, 2147483647},
        {"2147483648", false, 0},
        {"-2147483648", true, -2147483648},
        {"99999999999999999999", false, 0},
        {"0x100000000000000ff", true, 255},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        CSettings text(std::string("Name=") + row.text);
        CConfigurator file(text.GetPath());
        uint64_t number = 0;
        EXPECT_EQ(row.valid, file.GetNumber("Name", &number));
        EXPECT_EQ(row.expected, static_cast<int64_t>(number));
    }
}

TEST(Configurator, TellsTheSizeOfAString)
{
    CSettings text("Name=abc\n");
    const std::string folder(text.GetPath(), strrchr(text.GetPath(), '/'));
    const char* parts[] = {folder.c_str(), nullptr, "settings"};
    CConfigurator file(3, parts, "/");
    // One too small for abc and its zero: the call fails, leaves the buffer alone and puts the 4
    // it needs into size, with which the next call succeeds.
    uint64_t size = 3;
    char buffer[5] = "????";
    EXPECT_FALSE(file.GetString("Name", buffer, &size));
    EXPECT_STREQ("????", buffer);
    EXPECT_EQ(4u, size);
    EXPECT_TRUE(file.GetString("Name", buffer, &size));
    EXPECT_STREQ("abc", buffer);
    EXPECT_FALSE(file.GetString("Other", buffer, &size));
    EXPECT_EQ(0u, size);
    file.Close();
    EXPECT_FALSE(file.GetString("Name", nullptr, &size));
}

TEST(Configurator, AsksSeveralFilesInOrder)
{
    CSettings first("Other=1\n"), second("Name=22\n"), third("Name=3\n");
    const char* paths[] = {nullptr, "/no/such/file", first.GetPath(), second.GetPath(), third.GetPath()};
    // Each path ends with a zero, and the one that c_str() adds after the last ends the list.
    std::string list;
    for (const char* path : paths)
        if (path != nullptr)
            list.append(path).push_back(0);

    uint64_t number = 0;
    EXPECT_TRUE(CConfigurator::GetNumberFromFiles(5, paths, "Name", &number));
    EXPECT_EQ(22u, number);
    // Three paths reach no further than first, which has no Name.
    EXPECT_FALSE(CConfigurator::GetNumberFromFiles(3, paths, "Name", &number));
    EXPECT_FALSE(CConfigurator::GetNumberFromList(nullptr, "Name", &number));

    uint64_t size = 0;
    EXPECT_TRUE(CConfigurator::GetStringFromList(list.c_str(), "Name", nullptr, &size));
    EXPECT_EQ(3u, size);
    char buffer[10];
    size = sizeof buffer;
    EXPECT_TRUE(CConfigurator::GetStringFromFiles(5, paths, "Name", buffer, &size)) << "the first file answers size 0";
    EXPECT_STREQ("22", buffer);
}
