#include "common/bytes/hex_text.h"
#include "common/tlv/ber_codec.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(BerCodec, WritesAndReadsTags)
{
    const struct
    {
        CBerTag tag;
        const char* octets;
    } rows[] = {
        {{0x80, 0, 30}, "9E"},
        {{0x80, 0, 31}, "9F1F"},
        {{0x40, 0x20, 73}, "7F49"},
        {{0xC0, 0x20, 32}, "FF20"},
        {{0x00, 0, 128}, "1F8100"},
        {{0x80, 0x20, 129}, "BF8101"},
        {{0, 0, UINT64_MAX}, "1F81FFFFFFFFFFFFFFFF7F"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.octets);
        uint8_t octets[16];
        const size_t size = EncodeBerTag(row.tag, octets);
        EXPECT_EQ(row.octets, ToHexText(octets, size));
        EXPECT_EQ(size, EncodeBerTag(row.tag, nullptr));
        CBerTag tag;
        EXPECT_EQ(size, DecodeBerTag(octets, size, &tag));
        EXPECT_TRUE(row.tag == tag);
        EXPECT_EQ(size == 1 ? 1u : 0u, DecodeBerTag(octets, size == 1 ? 1 : size - 1, &tag));
    }
}

TEST(BerCodec, TakesTagsFromText)
{
    const struct
    {
        const char* text;
        bool valid;
        CBerTag tag;
    } rows[] = {
        {" 30", true, {0, 0x20, 16}},
        {"A0 05", true, {0x80, 0x20, 0}},
        {"BF0C", true, {0x80, 0x20, 12}},
        {"3", false, {}},
        {"3G", false, {}},
        {"5F", false, {}},
        {"", false, {}},
        {nullptr, false, {}},
        {"\t30", false, {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text ? row.text : "null");
        CBerTag tag;
        ASSERT_EQ(row.valid, ParseBerTag(row.text, &tag));
        EXPECT_TRUE(!row.valid || row.tag == tag);
    }
}

TEST(BerCodec, WritesSmallestLengths)
{
    const struct
    {
        uint32_t length;
        const char* octets;
    } rows[] = {
        {0, "00"},
        {127, "7F"},
        {128, "8180"},
        {255, "81FF"},
        {256, "820100"},
        {0x10000, "83010000"},
        {0x7FFFFFFF, "847FFFFFFF"},
    };
    for (const auto& row : rows) {
        uint8_t octets[5];
        const size_t size = EncodeBerLength(row.length, octets);
        EXPECT_EQ(row.octets, ToHexText(octets, size));
        int32_t length = 0;
        EXPECT_EQ(size, DecodeBerLength(octets, size, &length));
        EXPECT_EQ(static_cast<int32_t>(row.length), length);
    }
}

TEST(BerCodec, ReadsOddLengths)
{
    const struct
    {
        const char* octets;
        size_t used;
        int32_t length;
    } rows[] = {
        {"8105", 2, 5}, {"80", 1, -1}, {"8201", 0, 0}, {"84FFFFFFFE", 5, -2}, {"85AA00000102", 6, 0x102}, {"", 0, 0},
    };
    for (const auto& row : rows) {
        const std::vector<uint8_t> octets = FromHexText(row.octets);
        int32_t length = 0;
        EXPECT_EQ(row.used, DecodeBerLength(octets.data(), octets.size(), &length)) << row.octets;
        EXPECT_EQ(row.length, length) << row.octets;
    }
}

TEST(BerCodec, ReadsOnlyWholeElements)
{
    const struct
    {
        const char* octets;
        bool whole;
    } rows[] = {
        {"020105", true}, {"0500", true},          {"02010500", true},  {"020205", false}, {"02", false},
        {"0280", false},  {"0284FFFFFFFF", false}, {"02820001", false}, {"5F", false},     {"", false},
    };
    for (const auto& row : rows) {
        const std::vector<uint8_t> octets = FromHexText(row.octets);
        CBerElement element;
        EXPECT_EQ(row.whole, ReadBerElement(octets.data(), octets.size(), &element)) << row.octets;
    }
}

TEST(BerCodec, WritesSmallestIntegers)
{
    const struct
    {
        int32_t value;
        const char* octets;
    } rows[] = {
        {0, "00"},
        {127, "7F"},
        {128, "0080"},
        {256, "0100"},
        {-1, "FF"},
        {-128, "80"},
        {-129, "FF7F"},
        {-32769, "FF7FFF"},
        {0x12345678, "12345678"},
        {INT32_MIN, "80000000"},
    };
    for (const auto& row : rows) {
        uint8_t octets[4];
        EXPECT_EQ(row.octets, ToHexText(octets, EncodeBerInt(row.value, octets)));
    }
}

TEST(BerCodec, ConvertsObjectIdentifiers)
{
    const struct
    {
        const char* text;
        const char* octets;
    } rows[] = {
        {"1.2.840.10045.3.1.7", "2A8648CE3D030107"},
        {"1.2.840.113549.1.7.2", "2A864886F70D010702"},
        {"2.999.3", "883703"},
        {"0.39", "27"},
        {"2.5.4.3", "550403"},
        {"1.3.4294967295", "2B8FFFFFFF7F"},
    };
    for (const auto& row : rows) {
        uint8_t octets[16];
        const size_t size = EncodeBerOid(row.text, strlen(row.text), octets);
        EXPECT_EQ(row.octets, ToHexText(octets, size));
        char text[kBerOidTextSize];
        EXPECT_EQ(strlen(row.text), DecodeBerOid(octets, size, text));
        EXPECT_STREQ(row.text, text);
    }
    for (const char* text : {"", "1", "1.", "1.2.", "1..2", "x.1", "1.2.x", "1.2.4294967296"})
        EXPECT_EQ(0u, EncodeBerOid(text, strlen(text), nullptr)) << text;
}

TEST(BerCodec, CutsLongObjectIdentifiers)
{
    char text[kBerOidTextSize];
    std::vector<uint8_t> arcs;
    for (int i = 0; i < 200; ++i)
        arcs.insert(arcs.end(), {0x8F, 0xFF, 0xFF, 0xFF, 0x7F});
    const size_t length = DecodeBerOid(arcs.data(), arcs.size(), text);
    EXPECT_EQ(strlen(text), length);
    EXPECT_GE(length, 255u);
}
