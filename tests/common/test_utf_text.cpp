/*
 * Checks the converters between UTF-8, UTF-16 and UCS-4, the decoder for a single UTF-8 character,
 * and the tests that tell text from other bytes. The inputs are hex strings that FromHexText turns
 * into bytes, so that broken and cut sequences can be written down as easily as good ones. Each
 * converter runs twice, first without output to learn the size and then into a buffer of that
 * size.
 */
#include "common/bytes/hex_text.h"
#include "common/bytes/text_test.h"
#include "common/bytes/utf_text.h"

#include <gtest/gtest.h>

namespace {

using Converter = size_t (*)(const void*, size_t, void*);

// Gives a converter with a char output the signature of Converter, so that it can stand in the
// same table as those that take a void pointer.
template <auto Function>
size_t ToText(const void* text, size_t size, void* output)
{
    return Function(text, size, static_cast<char*>(output));
}

} // namespace

// Texts stand as bytes in the machine's order; the result includes the terminating zero.
TEST(UtfText, Converts)
{
    // A refused text yields size 0, without even a terminating zero. D83D DE00 is the pair for
    // U+1F600: Utf16ToUtf8 writes each half as three bytes of its own, whereas Utf16ToUcs4 joins
    // them. A zero unit inside UTF-16 becomes C080 and conversion goes on, while UCS-4 input ends
    // at its zero.
    const struct
    {
        const char* what;
        Converter convert;
        const char* from;
        const char* to;
    } rows[] = {
        {"all lengths", ToText<Utf16ToUtf8>, "4100 E900 AC20", "41 C3A9 E282AC 00"},
        {"a zero unit goes on", ToText<Utf16ToUtf8>, "4100 0000 4200", "41 C080 42 00"},
        {"surrogates stay apart", ToText<Utf16ToUtf8>, "3DD8 00DE", "EDA0BD EDB880 00"},
        {"UCS-4 up to the zero", ToText<Ucs4ToUtf8>, "41000000 00F60100 00000000 42000000", "41 F09F9880 00"},
        {"beyond the first plane", Utf8ToUtf16, "41 F09F9880", "4100 3DD8 00DE 0000"},
        {"overlong zero", Utf8ToUtf16, "C080", "0000 0000"},
        {"lone continuation", Utf8ToUtf16, "80", ""},
        {"cut character", Utf8ToUtf16, "41 E282", ""},
        {"beyond 10FFFF", Utf8ToUtf16, "F4908080", ""},
        {"five bytes for an A", Utf8ToUtf16, "F880808181", ""},
        {"UTF-8 to UCS-4", Utf8ToUcs4, "41 C3A9 F09F9880 00 42", "41000000 E9000000 00F60100 00000000"},
        {"UCS-4 to UTF-16", Ucs4ToUtf16, "41000000 00F60100", "4100 3DD8 00DE 0000"},
        {"UTF-16 to UCS-4", Utf16ToUcs4, "4100 3DD8 00DE", "41000000 00F60100 00000000"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const std::vector<uint8_t> from = FromHexText(row.from);
        const std::vector<uint8_t> expected = FromHexText(row.to);
        std::vector<uint8_t> result(row.convert(from.data(), from.size(), nullptr));
        // Stops the row on a wrong size, since the second call writes into this buffer without
        // being told its length.
        ASSERT_EQ(expected.size(), result.size());
        const size_t size = row.convert(from.data(), from.size(), result.data());
        EXPECT_EQ(expected, result);
        // The second call may report less than the first, which promises just enough room.
        EXPECT_LE(size, result.size());
    }
}

TEST(UtfText, TellsWhyACharacterDoesNotDecode)
{
    // A positive result is the number of bytes in the character. Surrogates and six-byte forms
    // decode here; overlong forms do not: F08F8080 stands for F000, which fits three bytes. C3
    // alone is cut short, while C341 has a wrong second byte.
    const struct
    {
        const char* bytes;
        int result;
    } rows[] = {
        {"", 0},
        {"00", 1},
        {"EDA080", 3},
        {"FC8480808080", 6},
        {"C3", UTF8_TRUNCATED},
        {"80", UTF8_BAD_LEAD},
        {"FE", UTF8_BAD_LEAD},
        {"C341", UTF8_BAD_CONTINUATION},
        {"C080", UTF8_OVERLONG},
        {"F08F8080", UTF8_OVERLONG},
    };
    for (const auto& row : rows) {
        const std::vector<uint8_t> bytes = FromHexText(row.bytes);
        EXPECT_EQ(row.result, DecodeUtf8Char(bytes.data(), bytes.size())) << row.bytes;
    }
}

TEST(TextTest, TellsTextFromBytes)
{
    // The answers overlap, so one input may pass several tests. 0102 is valid UTF-8 but, being
    // control characters, not UTF-8 text. UCS-4 passes as UTF-16 once zero units count as
    // ordinary, because the upper halves of its characters are zero units.
    const struct
    {
        const char* bytes;
        bool valid, utf8, utf16, utf16WithZeros, ucs4;
    } rows[] = {
        {"", false, false, false, false, false},
        {"7F", true, true, false, false, false},
        {"C080", false, false, false, false, false},
        {"EDA080", true, true, false, false, false},
        {"0102", true, false, false, false, false},
        {"4100", true, false, false, false, false},
        {"4100 4200", true, false, true, true, false},
        {"414243", true, true, false, false, false},
        {"4100 0000 4200", true, false, false, true, true},
        {"0041 0020 0042", true, false, false, false, true},            // big-endian, with a blank
        {"FEFF 0041 0020 0042", false, false, true, true, true},        // the same behind its byte-order mark
        {"41000000 42000000 43000000", true, false, false, true, true}, // UCS-4
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.bytes);
        const std::vector<uint8_t> bytes = FromHexText(row.bytes);
        EXPECT_EQ(row.valid, IsValidUtf8(bytes.data(), bytes.size()));
        EXPECT_EQ(row.utf8, IsUtf8Text(bytes.data(), bytes.size()));
        EXPECT_EQ(row.utf16, IsUtf16Text(bytes.data(), bytes.size(), EZeroUnit::Control));
        EXPECT_EQ(row.utf16WithZeros, IsUtf16Text(bytes.data(), bytes.size(), EZeroUnit::Ordinary));
        EXPECT_EQ(row.ucs4, IsUcs4Text(bytes.data(), bytes.size()));
    }
}
