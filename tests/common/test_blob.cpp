#include "common/bytes/blob.h"
#include "common/bytes/blob_tokenizer.h"
#include "common/bytes/hex_text.h"

#include <gtest/gtest.h>

#include <cstring>
#include <malloc.h>
#include <unistd.h>

namespace {

std::string Text(const CBlob& blob)
{
    return std::string(reinterpret_cast<const char*>(blob.GetData()), blob.GetLength());
}

CBlob FromText(const char* hexText)
{
    const std::vector<uint8_t> bytes = FromHexText(hexText);
    return CBlob(bytes.empty() ? nullptr : bytes.data(), static_cast<uint32_t>(bytes.size()), true);
}

} // namespace

TEST(Blob, GivesTextATerminatorThatDoesNotCount)
{
    const char borrowed[] = {'a', 'b', 'c', 'd'};
    CBlob blob(borrowed, 3, false);
    EXPECT_STREQ("abc", blob.GetString());
    EXPECT_EQ(3u, blob.GetLength());
    EXPECT_TRUE(blob.InsertData("def", 3));
    const char* text = blob.GetText();
    EXPECT_STREQ("abcdef", text);
    EXPECT_EQ(text, blob.GetString());
    EXPECT_TRUE(blob.InsertByte(1));
    EXPECT_EQ(nullptr, blob.GetText());
    EXPECT_STREQ("abcdef\x01", blob.GetString());
    EXPECT_EQ(nullptr, CBlob("").GetString());

    const uint16_t wide[] = {'a', 'b', 0};
    CBlob wideBlob(wide);
    EXPECT_EQ(4u, wideBlob.GetLength());
    EXPECT_EQ(0, memcmp(wide, wideBlob.GetData(), sizeof wide));
}

TEST(Blob, TakesContentsOrRefusesThem)
{
    CBlob blob("x");
    EXPECT_FALSE(blob.SetData("y", 0, true));
    EXPECT_FALSE(blob.SetData(nullptr, 3, false));
    EXPECT_EQ("x", Text(blob));
    EXPECT_TRUE(blob.SetUInt32(0x01020304));
    EXPECT_EQ("\x04\x03\x02\x01", Text(blob));
    EXPECT_TRUE(blob.SetData(nullptr, 2, true));
    EXPECT_EQ(std::string(2, 0), Text(blob));
    blob = "x";
    blob = CBlob("");
    EXPECT_EQ(0u, blob.GetLength());
    EXPECT_TRUE(blob.SetString(nullptr));
    EXPECT_EQ(nullptr, blob.GetData());
}

TEST(Blob, InsertsAtAPosition)
{
    CBlob blob("ad");
    EXPECT_TRUE(blob.InsertString("bc", 1));
    EXPECT_TRUE(blob.InsertString("", 99));
    EXPECT_FALSE(blob.InsertString("x", 5));
    EXPECT_FALSE(blob.InsertString("x", -2));
    EXPECT_FALSE(blob.InsertString(nullptr));
    EXPECT_EQ(nullptr, blob.InsertSpace(0));
    EXPECT_EQ(nullptr, blob.InsertSpace(UINT32_MAX));
    memcpy(blob.InsertSpace(2), "ef", 2);
    EXPECT_TRUE(blob.InsertFormat(0, "%d%s", 1, ":"));
    EXPECT_EQ("1:abcdef", Text(blob));
    EXPECT_STREQ("1:abcdef", blob.GetString());
}

TEST(Blob, StaysSmallWhateverIsInsertedAtItsStart)
{
    CBlob blob;
    for (int i = 0; i < 20; ++i)
        blob.InsertByte('x', 0);
    EXPECT_LT(malloc_usable_size(blob.GetData()), 100u);
}

TEST(Blob, TakesItsOwnBytes)
{
    CBlob blob("abc");
    blob += blob;
    EXPECT_TRUE(blob.InsertString(blob.GetString(), 1));
    EXPECT_EQ("aabcabcbcabc", Text(blob));
    EXPECT_TRUE(blob.SetData(blob.GetData() + 1, 3, true));
    EXPECT_TRUE(blob.Format("<%s>", blob.GetString()));
    EXPECT_TRUE(blob.Replace(blob.GetString() + 4, blob.GetString()));
    EXPECT_EQ("<abc<abc>", Text(blob));
    blob = blob.GetString() + 7;
    EXPECT_EQ("c>", Text(blob));
}

TEST(Blob, FormatsUpToItsLimit)
{
    CBlob blob;
    EXPECT_TRUE(blob.Format("%300s", "x"));
    EXPECT_EQ(300u, blob.GetLength());
    EXPECT_TRUE(blob.Format("%8191s", "x"));
    EXPECT_FALSE(blob.Format("%9000s", "x"));
    EXPECT_EQ(8191u, blob.GetLength());
}

TEST(Blob, Edits)
{
    const struct
    {
        const char* what;
        const char* from;
        bool (*edit)(CBlob&);
        bool done;
        const char* to;
    } rows[] = {
        {"pad before", "12", [](CBlob& blob) { return blob.Pad(-1, '0', 4); }, true, "0012"},
        {"pad behind", "12", [](CBlob& blob) { return blob.Pad(1, '0', 4); }, true, "1200"},
        {"pad both", "ab", [](CBlob& blob) { return blob.Pad(0, ' ', 5); }, true, " ab  "},
        {"pad to less", "abc", [](CBlob& blob) { return blob.Pad(0, ' ', 2); }, false, "abc"},
        {"trim all", "   ", [](CBlob& blob) { return blob.Trim(' ', 1) && blob.GetData() == nullptr; }, true, ""},
        {"trim the end", "axx", [](CBlob& blob) { return blob.Trim('x', 0); }, true, "a"},
        {"trim nowhere", "xax", [](CBlob& blob) { return blob.Trim('x', 2); }, true, "xax"},
        {"trim signs", "--a-1 ", [](CBlob& blob) { return blob.TrimNonAlnum(0) && blob.TrimNonAlnum(1); }, true, "a-1"},
        {"replace", "a.b.c", [](CBlob& blob) { return blob.Replace(".", "--"); }, true, "a--b--c"},
        {"replace nothing", "abc", [](CBlob& blob) { return blob.Replace("x", "y"); }, false, "abc"},
        {"replace no text", "abc", [](CBlob& blob) { return blob.Replace("", "y"); }, false, "abc"},
        {"replace it all", "aa", [](CBlob& blob) { return blob.Replace("a", ""); }, true, ""},
        {"replace a byte", "a.b.", [](CBlob& blob) { return blob.ReplaceByte('.', ':'); }, true, "a:b:"},
        {"cut", "abc", [](CBlob& blob) { return blob.Resize(2) != nullptr; }, true, "ab"},
        {"upper case", "aZ[z", [](CBlob& blob) { return blob.MakeUpper(), true; }, true, "AZ[Z"},
        {"lower case", "aZ[z", [](CBlob& blob) { return blob.MakeLower(), true; }, true, "az[z"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CBlob blob(row.from);
        EXPECT_EQ(row.done, row.edit(blob));
        EXPECT_EQ(row.to, Text(blob));
    }

    CBlob counted("a.b", 4, true); // with its zero as contents
    EXPECT_TRUE(counted.Replace(".", "--"));
    EXPECT_EQ(std::string("a--b", 5), Text(counted));
}

TEST(Blob, ReversesBytesOrCharacters)
{
    const struct
    {
        const char* from;
        const char* to;
    } rows[] = {
        {"010203", "030201"},
        {"41004200", "42004100"},
        {"410000004200000043000000", "430000004200000041000000"},
    };
    for (const auto& row : rows) {
        CBlob blob = FromText(row.from);
        blob.Reverse();
        EXPECT_EQ(row.to, ToHexText(blob.GetData(), blob.GetLength()));
    }
}

TEST(Blob, ComparesLengthsFirst)
{
    EXPECT_EQ(-1, CBlob("ab").Compare("abc"));
    EXPECT_LT(0, CBlob("b").Compare("a"));
    EXPECT_EQ(0, CBlob("a").Compare(CBlob("a")));
    EXPECT_FALSE(CBlob() == CBlob(""));
    EXPECT_TRUE(CBlob("a\0b", 3, true) == "a"); // texts end at a zero
    EXPECT_FALSE(CBlob("ab") == "a");
}

TEST(Blob, ConvertsBetweenFormats)
{
    const struct
    {
        const char* what;
        const char* from; // all in hex
        bool (*convert)(CBlob&);
        const char* to; // null when it fails
    } rows[] = {
        {"hex", "3041 20", [](CBlob& blob) { return blob.Decode(BLOB_FORMAT_HEX); }, "0A"},
        {"odd hex", "414243", [](CBlob& blob) { return blob.Decode(BLOB_FORMAT_HEX); }, nullptr},
        {"0x", "30783041 2C 30583162", [](CBlob& blob) { return blob.Decode(BLOB_FORMAT_HEX0X); }, "0A1B"},
        {"zeros in UTF-16", "4100 0000", [](CBlob& blob) { return blob.Decode(BLOB_FORMAT_UTF16); }, "41C080"},
        {"UCS-4", "41000000 E9000000", [](CBlob& blob) { return blob.Decode(BLOB_FORMAT_UCS4); }, "41C3A9"},
        {"unknown", "41", [](CBlob& blob) { return blob.Decode(5); }, nullptr},
        {"to hex", "01AB", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_HEX); }, "30314142"},
        {"to 0x", "01AB", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_HEX0X, ","); }, "30783031 2C 30784142"},
        {"to UTF-16", "41C3A9", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_UTF16); }, "4100E900"},
        {"bad UTF-8", "4180", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_UTF16); }, nullptr},
        {"to UCS-4", "41C3A9", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_UCS4); }, "41000000 E9000000"},
        {"guessed UTF-16", "41004200", [](CBlob& blob) { return blob.Encode(BLOB_FORMAT_UTF8); }, "4142"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CBlob blob = FromText(row.from);
        EXPECT_EQ(row.to != nullptr, row.convert(blob));
        const CBlob expected = FromText(row.to ? row.to : row.from);
        EXPECT_TRUE(expected == blob) << ToHexText(blob.GetData(), blob.GetLength());
    }
    EXPECT_TRUE(CBlob("0A 1b").IsFormat(BLOB_FORMAT_HEX));
    EXPECT_FALSE(CBlob("0A ").IsFormat(BLOB_FORMAT_HEX));
    EXPECT_TRUE(CBlob("0x0A,0X1b").IsFormat(BLOB_FORMAT_HEX0X));
    EXPECT_FALSE(CBlob("0A").IsFormat(BLOB_FORMAT_HEX0X));
}

TEST(Blob, SavesAndLoadsFiles)
{
    FILE* file = tmpfile();
    ASSERT_NE(nullptr, file);
    CBlob blob = FromText("00010203");
    EXPECT_TRUE(blob.WriteToFile(file));
    rewind(file);
    EXPECT_TRUE(blob.ReadFromFile(file, 1));
    EXPECT_EQ(std::string(1, 0), Text(blob));
    EXPECT_TRUE(blob.ReadFromFile(file));
    EXPECT_EQ("\x01\x02\x03", Text(blob));
    EXPECT_FALSE(blob.ReadFromFile(file, 1));
    EXPECT_FALSE(blob.ReadFromFile(file, -2));
    EXPECT_EQ(3u, blob.GetLength());
    EXPECT_TRUE(blob.ReadFromFile(file));
    EXPECT_EQ(nullptr, blob.GetData());
    fclose(file);

    EXPECT_FALSE(CBlob("0123456789").SaveToFile("/dev/full"));
    EXPECT_FALSE(blob.LoadFromFile("/no/such/file"));
    EXPECT_FALSE(blob.LoadFromFile("/"));
}

TEST(Blob, RefusesAFileThatPassesItsLength)
{
    FILE* file = tmpfile();
    ASSERT_NE(nullptr, file);
    ASSERT_EQ(0, ftruncate(fileno(file), 0x100000002)); // takes no space
    CBlob blob("x");
    EXPECT_FALSE(blob.ReadFromFile(file));
    EXPECT_EQ("x", Text(blob));
    fclose(file);
}

TEST(Blob, WalksThroughItsStrings)
{
    const struct
    {
        const char* bytes;
        std::vector<std::string> strings;
    } rows[] = {
        {"6162 00 6364 00 00", {"ab", "cd"}}, {"6162 00 6364", {"ab", "cd"}}, {"6162", {"ab"}}, {"00 61", {}}, {"", {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.bytes);
        const std::vector<uint8_t> bytes = FromHexText(row.bytes);
        CBlob blob(bytes.data(), static_cast<uint32_t>(bytes.size()), false);
        std::vector<std::string> strings;
        for (const char* text = blob.GetFirstString(); text != nullptr; text = blob.GetNextString())
            strings.push_back(text);
        EXPECT_EQ(row.strings, strings);
    }
    CBlob changed("a\0b\0", 5, true);
    EXPECT_STREQ("a", changed.GetFirstString());
    changed += "c";
    EXPECT_EQ(nullptr, changed.GetNextString());
}

TEST(Blob, DumpsNothingWhenEmptyAndLinesOfSixteenBytes)
{
    testing::internal::CaptureStdout();
    CBlob().HexDump();
    CBlob("0123456789abcdef{").HexDump();
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_EQ("00000000:  30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66  0123456789abcdef\n"
              "00000010:  7B                                               .\n",
              output);
}

TEST(BlobTokenizer, SkipsEmptyTokensAndTellsTheRest)
{
    CBlobTokenizer tokens(",a,,b,");
    EXPECT_STREQ("a", tokens.NextToken(","));
    EXPECT_STREQ(",b,", tokens.GetRemainder());
    EXPECT_STREQ("b", tokens.NextToken(","));
    EXPECT_EQ(nullptr, tokens.NextToken(","));
    EXPECT_EQ(nullptr, tokens.GetRemainder());

    CBlobTokenizer mixed(CBlob("key=a b"));
    EXPECT_STREQ("key", mixed.NextToken("="));
    EXPECT_STREQ("=a", mixed.NextToken(" ")); // the delimiter is back
    EXPECT_EQ(nullptr, CBlobTokenizer(CBlob("\x01,a")).NextToken(","));
    EXPECT_EQ(nullptr, CBlobTokenizer(static_cast<const char*>(nullptr)).NextToken(","));
}
