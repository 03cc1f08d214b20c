/*
 * Checks c_tlv, which holds a run of tag-length-value elements as bytes, by comparing its content
 * as hex text. FromText and the constructors fill an object, the operation under test changes or
 * searches it, and Text turns the bytes back into a string. Most cases look at failures too: what
 * an object still holds after a refused call, and what happens to output lengths and output
 * objects when nothing is found.
 */
#include "common/bytes/hex_text.h"
#include "common/tlv/tlv.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

std::string Text(const c_tlv& tlv) { return ToHexText(tlv.get_data(), tlv.get_length()); }

c_tlv FromText(const char* text)
{
    const std::vector<uint8_t> octets = FromHexText(text);
    // The last argument 1 makes the object copy the octets, which it needs because the vector ends
    // with this function.
    return c_tlv(octets.data(), octets.size(), 1);
}

// Builds from the inside out: it starts with the element 0500 and wraps it in a 30 element levels
// - 1 times. Nest(1) gives 0500, Nest(3) gives 300430020500.
std::vector<uint8_t> Nest(int levels)
{
    std::vector<uint8_t> octets = {0x05, 0x00};
    while (--levels > 0) {
        // One octet for the tag and up to five for the length, which is what a 32-bit length takes
        // in its longest form.
        uint8_t header[6] = {0x30};
        const int size = 1 + c_tlv::encode_length(static_cast<uint32_t>(octets.size()), header + 1);
        octets.insert(octets.begin(), header, header + size);
    }
    return octets;
}

} // namespace

TEST(Tlv, TakesOnlyWholeElements)
{
    // The refused rows cover empty input, values cut short at the top and inside a 30, the
    // indefinite length 80, a stray octet behind an element, and a length far beyond the data.
    const struct
    {
        const char* octets;
        bool valid;
    } rows[] = {
        {"020105", true},    {"A000", true},          {"A0000500", true},  {"3003020105", true},
        {"", false},         {"020205", false},       {"0280", false},     {"30020201", false},
        {"02010500", false}, {"300402010500", false}, {"30800000", false}, {"0284FFFFFFFF", false},
    };
    for (const auto& row : rows) {
        const std::vector<uint8_t> octets = FromHexText(row.octets);
        // Gives the object known content, 840101, so that a refused set_data can be seen to leave
        // it alone.
        c_tlv tlv("84", uint8_t{1});
        EXPECT_EQ(row.valid, c_tlv::validate(octets.data(), octets.size())) << row.octets;
        EXPECT_EQ(row.valid, tlv.set_data(octets.data(), octets.size(), 1)) << row.octets;
        EXPECT_EQ(row.valid ? row.octets : "840101", Text(tlv));
    }
    // Depth is bounded as well as form: 60 levels pass and 100 do not, although both are well
    // formed.
    std::vector<uint8_t> nested = Nest(60);
    EXPECT_TRUE(c_tlv::validate(nested.data(), nested.size()));
    nested = Nest(100);
    EXPECT_FALSE(c_tlv::validate(nested.data(), nested.size()));
}

TEST(Tlv, BuildsElementsFromEveryKindOfValue)
{
    const uint8_t run[] = {0xAA, 0xBB};
    EXPECT_EQ("8402AABB", Text(c_tlv("84", sizeof run, run)));
    // The tag is put together from class, constructed bit and number: 0x80 and 4 give 84. Number
    // 31 no longer fits the low five bits, so the next line expects 9F 1F.
    EXPECT_EQ("8400", Text(c_tlv(0x80, 0, 4, 0, nullptr)));
    EXPECT_EQ("9F1F01FF", Text(c_tlv(0x80, 0, 31, uint8_t{255})));
    // An int is written as a signed number, so 255 needs a leading 00 to stay positive, while the
    // uint8_t above is stored as the single octet FF.
    EXPECT_EQ("020200FF", Text(c_tlv("02", 255)));
    EXPECT_EQ("0202FF7F", Text(c_tlv("02", -129)));
    // Leading zero octets of the tag text are dropped, and blanks between hex digits are skipped.
    EXPECT_EQ("5F2002AABB", Text(c_tlv("00005F20", "AA BB")));
    EXPECT_EQ("7F49038401AA", Text(c_tlv("7F49", c_tlv("84", "AA"))));
    EXPECT_EQ("6F00", Text(c_tlv("6F", c_tlv())));

    // 600 digits are 300 octets, 0x012C, so the length takes three octets (82 01 2C) and the whole
    // element 1 + 3 + 300 = 304.
    c_tlv large("04", std::string(600, 'A').c_str());
    EXPECT_EQ("0482012CAA", Text(large).substr(0, 10));
    EXPECT_EQ(304u, large.get_length());
}

TEST(Tlv, KeepsWhatItHeldAsTheOperationPromises)
{
    const uint8_t byte = 1;
    c_tlv tlv("84", "AA");
    // 5F announces a further tag octet that is not there. Like the other refusals down to set_oid,
    // this leaves the content as it was.
    EXPECT_FALSE(tlv.set_item("5F", 1));
    EXPECT_FALSE(tlv.append_item("84", "A"));
    EXPECT_FALSE(tlv.append_item("84", 0, &byte));
    EXPECT_FALSE(tlv.append(&byte, 1));
    EXPECT_TRUE(tlv.append(nullptr, 0));
    EXPECT_FALSE(tlv.assign(c_tlv()));
    EXPECT_FALSE(tlv.set_oid(""));
    EXPECT_EQ("8401AA", Text(tlv));
    // With a good tag but a bad value, set_item fails and the old content is gone, unlike the
    // refusal for a bad tag above.
    EXPECT_FALSE(tlv.set_item("84", "A"));
    EXPECT_EQ(nullptr, tlv.get_data());
}

TEST(Tlv, TakesItsOwnBytes)
{
    // The arguments here point into the object's own buffer, so each operation has to finish
    // reading them before it releases or overwrites that buffer.
    c_tlv tlv("84", "AA");
    tlv += tlv;
    EXPECT_TRUE(tlv.append_item("6F", tlv));
    EXPECT_EQ("8401AA8401AA6F068401AA8401AA", Text(tlv));
    uint64_t length = 0;
    const uint8_t* value = tlv.find_value("6F", &length);
    EXPECT_TRUE(tlv.append(value, length));
    // The value is looked up again because the append may have moved the buffer that the old
    // pointer led into.
    value = tlv.find_value("6F", &length);
    EXPECT_TRUE(tlv.set_data(value, length, 1));
    EXPECT_TRUE(tlv.set_item("30", tlv));
    EXPECT_EQ("30068401AA8401AA", Text(tlv));
    EXPECT_TRUE(tlv.get_value("30", tlv));
    EXPECT_TRUE(tlv.get_item("84", tlv, 1));
    EXPECT_TRUE(tlv.assign(tlv));
    EXPECT_EQ("8401AA", Text(tlv));
    EXPECT_EQ("8401AA", Text(c_tlv(c_tlv(), tlv)));
}

TEST(Tlv, CopiesBorrowedBytesBeforeItGrows)
{
    const uint8_t octets[] = {0x84, 0x01, 0xAA};
    // With 0 as last argument the object refers to the caller's array, as the equal pointers show.
    // Growing must therefore move the content to storage of its own first.
    c_tlv tlv(octets, sizeof octets, 0);
    EXPECT_EQ(octets, tlv.get_data());
    EXPECT_TRUE(tlv.append_item("85", 1));
    EXPECT_EQ("8401AA850101", Text(tlv));
}

TEST(Tlv, FindsByTagAndByPath)
{
    // A search goes through nested elements in the order of their octets, and the index counts the
    // matches of the last path part. That part is also tried on the element found before it, so
    // A5/A5 with index 0 is the outer A5 and index 1 the inner one. Case and outer slashes make no
    // difference.
    const struct
    {
        const char* path;
        int index;
        const char* item;
    } rows[] = {
        {"88", 0, "880101"},
        {"88", 1, "880102"},
        {"88", 2, "880103"},
        {"88", 3, ""},
        {"88", -1, ""},
        {"A5/88", 1, "880102"},
        {"A5/88", 2, ""}, // the last one stands outside the first A5
        {"A5/A5", 0, "A508880101A503880102"},
        {"/a5//A5/", 1, "A503880102"},
        {"A5/x", 0, ""},
        {"/", 0, ""},
    };
    const c_tlv tlv = FromText("A508880101A503880102 880103");
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.path) + " " + std::to_string(row.index));
        // Starts with content, because a failed get_item has to leave the object empty rather than
        // unchanged.
        c_tlv found("84", 1);
        EXPECT_EQ(*row.item != 0, tlv.get_item(row.path, found, row.index));
        EXPECT_EQ(row.item, Text(found));
        uint64_t length = 0;
        EXPECT_EQ(*row.item != 0, tlv.find_item(row.path, &length, row.index) != nullptr);
        EXPECT_EQ(strlen(row.item) / 2, length);
    }
    uint64_t length = 0;
    EXPECT_EQ(2, tlv.find_value(0x80, 0, 8, &length, 1)[0]);
    EXPECT_EQ(1u, length);
}

TEST(Tlv, TellsEmptyValuesApart)
{
    // The element is 5F2000. Searching by numbers returns the place behind its header even though
    // the value is empty, while searching by text returns null; both set the length to 0.
    const c_tlv tlv("5F20", nullptr);
    uint64_t length = 7;
    EXPECT_EQ(tlv.get_data() + 3, tlv.find_value(0x40, 0, 32, &length));
    EXPECT_EQ(0u, length);
    length = 7;
    EXPECT_EQ(nullptr, tlv.find_value("5F20", &length));
    EXPECT_EQ(0u, length);

    c_tlv out("84", 1);
    EXPECT_FALSE(c_tlv("84", "AA").get_value("84", out)); // no elements inside
    EXPECT_EQ(nullptr, out.get_data());
}

TEST(Tlv, LooksAtTheFirstElementForItsLength)
{
    const c_tlv tlv = FromText("8401AA8500");
    uint64_t length = 0;
    EXPECT_TRUE(tlv.get_item_length("84", &length));
    EXPECT_EQ(1u, length);
    // 85 is present, but as the second element, and get_item_length compares the first one alone.
    EXPECT_FALSE(tlv.get_item_length("85", &length));
    EXPECT_FALSE(c_tlv().get_item_length("84", &length));
    EXPECT_TRUE(c_tlv::tag_matches(0x80, 0, 4, "84"));
    // The constructed bit 0x20 counts in the comparison: A4 is 84 with that bit set.
    EXPECT_FALSE(c_tlv::tag_matches(0x80, 0, 4, "A4"));
}

TEST(Tlv, WalksOverTheTopLevel)
{
    c_tlv tlv = FromText("8401AA8500");
    uint64_t number = 0;
    uint64_t length = 0;
    const uint8_t* value = nullptr;
    // The results match the octets left behind the element: 2 for the 8500 that follows, then 0 at
    // the last one. Zero is thus still a success, and -1 means that there was no element.
    EXPECT_EQ(2, tlv.get_first_item(nullptr, nullptr, &number, &length, &value));
    EXPECT_EQ(4u, number);
    EXPECT_EQ(0xAA, value[0]);
    EXPECT_EQ(0, tlv.get_next_item(nullptr, nullptr, &number, &length, &value));
    EXPECT_EQ(5u, number);
    EXPECT_EQ(0u, length);
    EXPECT_EQ(-1, tlv.get_next_item(nullptr, nullptr, &number, &length, &value));
    EXPECT_EQ(-1, c_tlv().get_first_item(nullptr, nullptr, &number, &length, &value));
}

TEST(Tlv, WalksOverTheLeaves)
{
    // Elements that hold others are entered but not reported, and an empty one such as A000 yields
    // nothing. A primitive element with an empty value, such as 8800, is still a leaf and must not
    // end the walk.
    const struct
    {
        const char* octets;
        std::vector<uint64_t> numbers;
    } rows[] = {
        {"6F078401AAA5028800 9000", {4, 8, 16}},
        {"A000 800101 810102", {0, 1}},
        {"A005A003850101 A602A000 8700", {5, 7}},
    };
    for (const auto& row : rows) {
        const c_tlv tlv = FromText(row.octets);
        std::vector<uint64_t> numbers;
        uint32_t cls, constructed;
        uint64_t number, length;
        // A counter of -1 starts the walk; each call moves it on, so it has to be kept between
        // calls.
        for (int counter = -1; tlv.get_next_leaf(&cls, &constructed, &number, &length, &counter) != nullptr;)
            numbers.push_back(number);
        EXPECT_EQ(row.numbers, numbers) << row.octets;
    }
}

TEST(Tlv, GoesOnBehindAnElementWithOtherContents)
{
    c_tlv tlv("30", "840201"); // the 84 inside is longer than its holder
    // The content becomes 3003840201 840107. The search has to pass over the 30 with its broken
    // inside and find the 84 behind it.
    EXPECT_TRUE(tlv.append_item("84", 7));
    uint64_t length = 0;
    const uint8_t* value = tlv.find_value("84", &length);
    ASSERT_NE(nullptr, value);
    EXPECT_EQ(7, value[0]);
}

TEST(Tlv, ConvertsObjectIdentifiers)
{
    c_tlv tlv;
    EXPECT_TRUE(tlv.set_oid("1.2.840.10045.3.1.7"));
    EXPECT_TRUE(tlv.append_oid(nullptr));
    EXPECT_EQ("06082A8648CE3D0301070600", Text(tlv));

    // 88 37 is 8 * 128 + 55 = 1079, which is 2 * 40 + 999 and so starts the text with 2.999.
    const uint8_t octets[] = {0x88, 0x37, 0x03};
    char text[16] = "";
    uint64_t size = 7;
    // The text takes 8 characters with its zero, so 7 are too few: nothing is written and size
    // receives the need. The result is 3 either way, so a caller has to look at size to tell.
    EXPECT_EQ(3, c_tlv::oid_der_to_text(octets, sizeof octets, text, &size));
    EXPECT_STREQ("", text);
    EXPECT_EQ(8u, size);
    EXPECT_EQ(3, c_tlv::oid_der_to_text(octets, sizeof octets, text, &size));
    EXPECT_STREQ("2.999.3", text);
}

TEST(Tlv, ReadsTagsFromText)
{
    // BF0C comes out as AC because number 12 fits the low five bits: 0x80 + 0x20 + 0x0C. An
    // unfinished tag and plain blanks give size 0, but an empty text gives the tag 00.
    const struct
    {
        const char* text;
        const char* octets;
    } rows[] = {
        {"5F20", "5F20"}, {"00005F20", "5F20"}, {"00", "00"}, {"", "00"}, {"BF0C", "AC"}, {"5F", ""}, {"  ", ""},
    };
    for (const auto& row : rows) {
        uint8_t octets[16];
        const int size = c_tlv::encode_tag_text(row.text, octets);
        EXPECT_EQ(row.octets, ToHexText(octets, static_cast<size_t>(size))) << row.text;
    }
}
