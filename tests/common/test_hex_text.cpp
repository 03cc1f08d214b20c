/*
 * Checks the conversion of hex text to bytes and back, and the layout of hex dump lines. Bytes
 * that were read are turned into text again, so that the tables can state them as strings. The
 * writing test asks for the size before it passes a buffer, as callers must who allocate one.
 */
#include "common/bytes/hex_dump.h"
#include "common/bytes/hex_text.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(HexText, ReadsPairsBetweenTheSeparatorsAllowed)
{
    // A size of -1 means refused. Separators may stand between pairs but not inside one, so "A B"
    // fails, and with prefixed set each pair needs its own 0x, so "0x0A 1B" fails.
    const struct
    {
        const char* text;
        const char* separators;
        bool prefixed;
        int64_t size;
        const char* bytes;
    } rows[] = {
        {"00 A4\r\n04 0c", kHexSeparators, false, 4, "00A4040C"},
        {" 0A ", kHexSeparators, false, 1, "0A"},
        {" \r\n", kHexSeparators, false, 0, ""},
        {"0A\t0B", kHexSeparators, false, -1, ""},
        {"0A0", kHexSeparators, false, -1, ""},
        {"A B", kHexSeparators, false, -1, ""},
        {"0A 0B", "", false, -1, ""},
        {"0x0A,0X1b", " ,\r\n", true, 2, "0A1B"},
        {"0x0A 1B", " ,\r\n", true, -1, ""},
        {"0x1", " ,\r\n", true, -1, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        uint8_t bytes[8] = {};
        ASSERT_EQ(row.size, HexToBytes(row.text, strlen(row.text), bytes, sizeof bytes, row.separators, row.prefixed));
        EXPECT_EQ(row.bytes, ToHexText(bytes, row.size > 0 ? static_cast<size_t>(row.size) : 0));
    }
}

TEST(HexText, WritesNoMoreThanFits)
{
    // The third byte is a guard: the result counts all 4 bytes of the text, but with room for 2
    // the 0x55 must survive.
    uint8_t bytes[3] = {0, 0, 0x55};
    EXPECT_EQ(4, HexToBytes("01020304", 8, bytes, 2));
    EXPECT_EQ("010255", ToHexText(bytes, 3));
}

TEST(HexText, WritesSeparatorsAndLines)
{
    const uint8_t bytes[] = {0x01, 0xAB, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    const struct
    {
        size_t size;
        const char* separator;
        const char* prefix;
        int width;
        const char* text;
    } rows[] = {
        {0, ":", "", 0, ""},
        {2, nullptr, "", 0, "01AB"},
        {2, ", ", "0x", 0, "0x01, 0xAB"},
        {4, nullptr, "", 4, "01AB\n0203\n"},
        {11, " ", "", 32, "01 AB 02 03 04 05 06 07 08 09 0A\n"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        char text[64];
        memset(text, '#', sizeof text);
        // Without a buffer the result includes the terminating zero, with one it does not: "01AB"
        // gives 5, then 4.
        EXPECT_EQ(strlen(row.text) + 1, BytesToHex(bytes, row.size, nullptr, row.separator, row.prefix, row.width));
        EXPECT_EQ(strlen(row.text), BytesToHex(bytes, row.size, text, row.separator, row.prefix, row.width));
        EXPECT_STREQ(row.text, text);
    }
}

TEST(HexDump, PadsTheLastLineAndHidesWhatDoesNotPrint)
{
    const char data[] = "0123456789abcde\x7F{";
    char line[kHexDumpLineSize];
    FormatHexDumpLine(line, data, 17, 0);
    EXPECT_STREQ("00000000:  30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 7F  0123456789abcde\x7F\n", line);
    FormatHexDumpLine(line, data, 17, 16);
    // The line holds one byte of 16; the 15 missing ones take three columns each, hence 45 blanks.
    EXPECT_EQ("00000010:  7B " + std::string(45, ' ') + " .\n", line);
}
