/*
 * Checks the encoders and decoders that turn values into the content octets of ASN.1 elements and
 * back, then the nodes that use them. Encode and Decode call a codec first without output to learn
 * the size and then with a buffer, and give hex text or the word refused, so that tables can hold
 * good and bad cases alike. The later tests go through asn_node functions, where character sets
 * and text conversion come in.
 */
#include "tests/crypto/der_text.h"

#include <gtest/gtest.h>

namespace {

/// The content that an encoder makes, as hex text; "refused" when it does not.
std::string Encode(asn_encoder encoder, const void* input, uint64_t length)
{
    const int size = encoder(input, length, nullptr);
    if (size < 0)
        return "refused";
    std::vector<uint8_t> content(static_cast<size_t>(size));
    // The writing call has to report the same size as the measuring one.
    EXPECT_EQ(size, encoder(input, length, content.data()));
    return ToHexText(content.data(), content.size());
}

// Measures, tries a buffer that is one octet too small, and then decodes with enough room. The
// text is cut to the size that the last call reports.
std::string Decode(asn_decoder decoder, const char* hex)
{
    const std::vector<uint8_t> content = FromHexText(hex);
    uint64_t size = 0;
    if (decoder(content.data(), content.size(), nullptr, &size) < 0)
        return "refused";
    std::vector<uint8_t> value(size);
    // An empty value can't be one octet short: size - 1 would wrap around to a huge number.
    if (size > 0) {
        uint64_t short_size = size - 1;
        EXPECT_LT(decoder(content.data(), content.size(), value.data(), &short_size), 0) << "no room";
    }
    EXPECT_GE(decoder(content.data(), content.size(), value.data(), &size), 0);
    return ToHexText(value.data(), size);
}

std::string EncodeHex(asn_encoder encoder, const char* hex)
{
    const std::vector<uint8_t> input = FromHexText(hex);
    // An empty vector usually has a null data pointer, so empty rows reach the encoder as null
    // with length 0.
    return Encode(encoder, input.data(), input.size());
}

} // namespace

TEST(AsnCodecs, WritesMachineIntegersShortest)
{
    // The shortest form must keep the sign: 128 takes a leading 00 because 80 alone means -128,
    // and -129 needs FF7F.
    const struct
    {
        int64_t value;
        const char* content;
    } rows[] = {
        {0, "00"},    {127, "7F"},    {128, "0080"},          {255, "00FF"},         {256, "0100"},          {-1, "FF"},
        {-128, "80"}, {-129, "FF7F"}, {0x800000, "00800000"}, {-0x800000, "800000"}, {INT32_MIN, "80000000"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.value);
        const auto number = static_cast<int32_t>(row.value);
        // The same content is expected from a 4-byte and an 8-byte integer.
        EXPECT_EQ(row.content, Encode(asn_encode_int, &number, 4));
        EXPECT_EQ(row.content, Encode(asn_encode_int, &row.value, 8));

        const std::vector<uint8_t> content = FromHexText(row.content);
        int32_t back = 0;
        uint64_t size = sizeof back;
        EXPECT_EQ(4, asn_decode_int(content.data(), content.size(), &back, &size));
        EXPECT_EQ(number, back);
    }
    // Of an 8-byte integer the low 32 bits are encoded, so the 1 at the top disappears. A width of
    // 2 is refused, while null with length 0 gives empty content.
    const uint64_t only_low_half_counts = 0x180000006;
    EXPECT_EQ("80000006", Encode(asn_encode_int, &only_low_half_counts, 8));
    EXPECT_EQ("refused", Encode(asn_encode_int, &only_low_half_counts, 2));
    EXPECT_EQ("", Encode(asn_encode_int, nullptr, 0));
    // Five octets are accepted when the first is a zero sign octet and the rest fit 32 bits. The
    // result 06000080 is 0x80000006 in little-endian order.
    EXPECT_EQ("06000080", Decode(asn_decode_int, "0080000006"));
    EXPECT_EQ("refused", Decode(asn_decode_int, "FF00000000")) << "a negative number beyond 32 bits";
}

TEST(AsnCodecs, ConvertsBytes)
{
    // A bit array has one octet per bit, each 0 or 1. The nine bits 100100001 become 90 80 with 7
    // unused bits, and that count goes in front. An unsigned number gets a 00 in front when its
    // top bit is set, so that it does not read as negative.
    const struct
    {
        const char* what;
        asn_encoder encoder;
        const char* input;
        const char* expected;
    } encoders[] = {
        {"unsigned, top bit set", asn_encode_uint, "8001", "008001"},
        {"unsigned, leading zero stays", asn_encode_uint, "0001", "0001"},
        {"bytes as a BIT STRING", asn_encode_bits, "AB", "00AB"},
        {"no bits", asn_encode_bits, "", "00"},
        {"an array of bits", asn_encode_bit_array, "01000001 00000000 01", "079080"},
        {"eight bits", asn_encode_bit_array, "0000000000000001", "0001"},
        {"no bits in an array", asn_encode_bit_array, "", "00"},
        {"no bit", asn_encode_bit_array, "02", "refused"},
        {"true", asn_encode_bool, "05", "FF"},
        {"false", asn_encode_bool, "00", "00"},
        {"null", asn_encode_null, "", ""},
    };
    for (const auto& row : encoders)
        EXPECT_EQ(row.expected, EncodeHex(row.encoder, row.input)) << row.what;

    // Decoding drops a leading 00 if the next octet has its top bit set; in 007F it is kept. In
    // 0681C0 two octets less 6 unused bits leave ten bits. The unused count may be 7 at most, and
    // must be 0 when no octets follow.
    const struct
    {
        const char* what;
        asn_decoder decoder;
        const char* content;
        const char* expected;
    } decoders[] = {
        {"a sign octet", asn_decode_uint, "008001", "8001"},
        {"a zero that is no sign octet", asn_decode_uint, "007F", "007F"},
        {"zero", asn_decode_uint, "00", "00"},
        {"a BIT STRING as bytes", asn_decode_bits, "03A8", "A8"},
        {"bits", asn_decode_bit_array, "0780", "01"},
        {"more bits", asn_decode_bit_array, "0681C0", "01000000000000010101"},
        {"no bits", asn_decode_bit_array, "00", ""},
        {"filling without octets", asn_decode_bit_array, "01", "refused"},
        {"more filling than an octet has", asn_decode_bit_array, "FF", "refused"},
        {"the same as bytes", asn_decode_bits, "0880", "refused"},
        {"true", asn_decode_bool, "01", "01"},
    };
    for (const auto& row : decoders)
        EXPECT_EQ(row.expected, Decode(row.decoder, row.content)) << row.what;

    // Pointer and length have to agree: either both are given or neither is.
    EXPECT_EQ("refused", Encode(asn_encode_octets, "", 0)) << "a pointer without length";
    EXPECT_EQ("refused", Encode(asn_encode_octets, nullptr, 3)) << "a length without pointer";
}

TEST(AsnCodecs, ConvertsObjectIdentifiers)
{
    // The first two numbers share one value, 40 * first + second: 2.5 is 85, or 55 in hex. For
    // 2.999 it is 1079, which takes the two octets 88 37.
    const struct
    {
        const char* text;
        const char* content;
    } rows[] = {
        {"1.2.840.113549.1.7.2", "2A864886F70D010702"}, {"2.5.4.3", "550403"}, {"2.999.3", "883703"}, {"0.9", "09"}};
    for (const auto& row : rows) {
        EXPECT_EQ(row.content, Encode(asn_encode_oid, row.text, strlen(row.text)));
        // The decoded text includes its terminating zero, hence the extra character; the encoder
        // takes the text without it.
        EXPECT_EQ(ToHexText(row.text, strlen(row.text) + 1), Decode(asn_decode_oid, row.content)) << row.text;
    }
    EXPECT_EQ("refused", Encode(asn_encode_oid, "name", 4));
}

TEST(AsnCodecs, KeepsToTheCharacterSets)
{
    // 12 takes digits and blanks, 13 lacks * and @, 1A takes them but no line break, and 16 takes
    // 7-bit characters including the line break. 0C has to be valid UTF-8, so the overlong C080
    // fails, while 14 lets a lone C3 pass.
    const struct
    {
        const char* identifier;
        const char* text;
        bool valid;
    } rows[] = {
        {"12", "12 3", true},      {"12", "1a", false},      {"13", "Az 9'()+,-./:=?", true}, {"13", "a*b", false},
        {"13", "a@b", false},      {"1A", "a*b@c", true},    {"1A", "a\nb", false},           {"16", "a\nb", true},
        {"16", "\xC3\xA9", false}, {"0C", "\xC3\xA9", true}, {"0C", "\xC3", false},           {"0C", "\xC0\x80", false},
        {"14", "\xC3", true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.identifier) + " " + row.text);
        // Creating a node from a value refuses bad text with null. For a node made from the same
        // octets as content, the fault shows when the value is read, as -1.
        const asn_node_ptr made(asn_node_new_value_hex(row.identifier, row.text, strlen(row.text)));
        EXPECT_EQ(row.valid, made != nullptr);
        const asn_node_ptr read(asn_node_new_hex(row.identifier, row.text, strlen(row.text)));
        EXPECT_EQ(row.valid ? static_cast<int>(strlen(row.text)) : -1, asn_node_get_value(read.get()));
    }
}

TEST(AsnCodecs, ReadsTextOfAnyStringType)
{
    // Two-byte text is big-endian, and a leading FEFF is dropped. 41E942 fails both ways: E9
    // starts a longer UTF-8 character that 42 can't continue, and three octets are no whole number
    // of UTF-16 units.
    const struct
    {
        const char* what;
        const char* element;
        const char* text; // null: no text
    } rows[] = {
        {"BMPString with a blank", "1E 06 0041 0020 0042", "A B"},
        {"BMPString with a mark", "1E 04 FEFF 0041", "A"},
        {"BMPString beyond ASCII", "1E 04 00C9 0159", "\xC3\x89\xC5\x99"},
        {"UTF8String", "0C 03 41 C3A9", "A\xC3\xA9"},
        {"PrintableString", "13 02 4142", "AB"},
        {"no content", "0C 00", ""},
        {"neither UTF-8 nor UTF-16", "14 03 41E942", nullptr},
        {"constructed", "30 02 0500", nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const asn_node_ptr node = ParseHex(row.element);
        const int size = asn_node_get_text(node.get());
        ASSERT_EQ(row.text == nullptr, size < 0);
        // Covers both the refused rows and the empty text, for which there is nothing to fetch.
        if (size <= 0)
            continue;
        // Filled with x so that a missing terminating zero would show in the comparison below.
        std::vector<char> text(static_cast<size_t>(size), 'x');
        EXPECT_EQ(static_cast<int>(strlen(row.text)), asn_node_get_text(node.get(), text.data()));
        EXPECT_STREQ(row.text, text.data());
    }
}

TEST(AsnCodecs, ConvertsWideText)
{
    // The length counts bytes, not characters: three UTF-16 units are 6, and the same three
    // characters in UCS-4 are 12. Both have to end up as the same UTF-8 node.
    const asn_node_ptr node(asn_node_new_value_hex("0C", u"A\u00E9\u20AC", 6, asn_utf16_to_utf8));
    EXPECT_EQ("0C0641C3A9E282AC", ToHex(node.get()));
    const asn_node_ptr same(asn_node_new_value_hex("0C", U"A\u00E9\u20AC", 12, asn_ucs4_to_utf8));
    EXPECT_EQ(0, asn_node_compare(node.get(), same.get()));
    EXPECT_EQ(nullptr, asn_node_new_value_hex("0C", u"", 0, asn_utf16_to_utf8));

    char16_t units[4] = {};
    // Measuring counts three units and a zero unit, 4 * 2 = 8 bytes; the writing call reports the
    // 6 bytes of text alone.
    EXPECT_EQ(8, asn_node_get_value(node.get(), nullptr, asn_utf8_to_utf16)) << "with room for a zero";
    EXPECT_EQ(6, asn_node_get_value(node.get(), units, asn_utf8_to_utf16));
    EXPECT_EQ(std::u16string(u"A\u00E9\u20AC"), units);
}
