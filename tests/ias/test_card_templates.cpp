/// Templates and data objects as they travel.
#include "common/bytes/byte_buffer.h"
#include "common/bytes/hex_text.h"
#include "ias/records/card_data.h"
#include "ias/records/card_templates.h"

#include <gtest/gtest.h>

namespace {

// Compares the card's templates and data objects with their bytes, written as hex text. Encode
// goes from the fields of an object to text, Decode from text to the object, and GetItem reads one
// value out of a decoded data object. The tests set fields in one order and expect the order of
// the card, then decode elements that are complete, too long, cut short or of another tag. A
// refusal has to leave no value of an earlier decoding behind.
std::string ToHex(const CBuffer& bytes) { return ToHexText(bytes.GetData(), bytes.GetLength()); }

// The word "refused" keeps a failed encoding apart from any hex text.
template <typename Object>
std::string Encode(const Object& object)
{
    CBuffer out;
    return object.encode(out) ? ToHex(out) : "refused";
}

template <typename Object>
bool Decode(Object& object, const std::string& hexText)
{
    // These bytes are gone when the function returns, while the tests read values afterwards. An
    // object therefore has to keep its own copy of what it decodes.
    const std::vector<uint8_t> bytes = FromHexText(hexText.c_str());
    return object.decode(bytes.data(), bytes.size());
}

std::string GetItem(const c_ias_data& data, uint32_t item)
{
    const uint8_t* value = nullptr;
    uint64_t length = 0;
    return data.get_item(item, &value, &length) ? ToHexText(value, length) : "absent";
}

} // namespace

TEST(CardTemplates, NewFileWithItsRules)
{
    c_ias_amb_ef rules;
    EXPECT_TRUE(rules.set_rule(kRuleRead, c_ias_scb::encode_fixed(kScbAlways)));
    EXPECT_TRUE(rules.set_rule(kRuleDelete, c_ias_scb::encode(kScbUserAuthentication, 3)));
    EXPECT_TRUE(rules.set_rule(kRuleUpdate, c_ias_scb::encode(kScbUserAuthentication, 3)));
    // A file has no rule for creating files, so the template refuses it; the directory template
    // refuses kRuleRead in the same way.
    EXPECT_FALSE(rules.set_rule(kRuleCreateFile, 0));
    CBuffer encoded;
    ASSERT_TRUE(rules.encode(encoded));

    c_ias_fcp_ef file;
    EXPECT_TRUE(file.set_byte(kFcpLifeCycle, kLifeCycleActive));
    EXPECT_TRUE(file.set_u16(kFcpSize, 256));
    EXPECT_TRUE(file.set_bytes(kFcpAccessRules, encoded.GetData(), encoded.GetLength()));
    EXPECT_TRUE(file.set_u16(kFcpIdentifier, 0x000A));
    EXPECT_TRUE(file.set_byte(kFcpDescriptor, kDescriptorFile));
    // The rules are 43 13 13 00: 0x43 has a bit each for delete, update and read, and the
    // conditions follow from the highest bit down. The fields too come out in the template's
    // order, not in that of the calls. Their 3 + 4 + 6 + 4 + 3 bytes make the length 0x14.
    EXPECT_EQ("62148201018302000A8C0443131300810201008A0105", Encode(file));
}

TEST(CardTemplates, SelectedFileTellsWhatItIs)
{
    c_ias_fcp file;
    uint16_t size = 0;
    EXPECT_FALSE(file.get_u16(kFcpSize, &size));
    // Real cards tell more about a file than its maker has given.
    ASSERT_TRUE(Decode(file, "621A820241218302000A8C04431313008102012C8A0105A503C00101"));
    ASSERT_TRUE(file.get_u16(kFcpSize, &size));
    EXPECT_EQ(300, size);
    // Another outer tag is refused, and so is a byte behind the end of the template. Afterwards
    // the size of 300 is gone as well.
    EXPECT_FALSE(Decode(file, "6F048102012C"));
    EXPECT_FALSE(Decode(file, "62048102012C00"));
    EXPECT_FALSE(file.get_u16(kFcpSize, &size));
}

TEST(CardTemplates, ConditionsNameAnEnvironment)
{
    // The kind is in the high half and the environment in the low one: 0x40 with 5 gives 0x45,
    // 0x10 with 14 gives 0x1E. Environments run from 1 to 14.
    const struct
    {
        int kind;
        uint8_t environment;
        uint8_t expected;
    } rows[] = {
        {kScbSecureMessaging, 5, 0x45},
        {kScbExternalAuthentication, 6, 0x26},
        {kScbUserAuthentication, 14, 0x1E},
        {kScbUserAuthentication, 0, 0},
        {kScbUserAuthentication, 15, 0},
        {kScbAlways, 3, 0},
        {kScbNever, 3, 0},
        {9, 3, 3},
    };
    // The plus sign makes the environment print as a number; a uint8_t would print as a character.
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, c_ias_scb::encode(row.kind, row.environment)) << row.kind << " " << +row.environment;
    EXPECT_EQ(0x00, c_ias_scb::encode_fixed(kScbAlways));
    EXPECT_EQ(0xFF, c_ias_scb::encode_fixed(kScbNever));
    // A pair joins the bits of both kinds: 0x20, 0x10 and 13 make 0x3D. The last argument adds
    // 0x80: with 0x40, 0x10 and 6 that is 0xD6.
    EXPECT_EQ(0x3D, c_ias_scb::encode_pair(kScbExternalAuthentication, kScbUserAuthentication, 13, false));
    EXPECT_EQ(0xD6, c_ias_scb::encode_pair(kScbSecureMessaging, kScbUserAuthentication, 6, true));
    EXPECT_EQ(0x00, c_ias_scb::encode_pair(kScbAlways, kScbUserAuthentication, 6, true));
}

TEST(CardTemplates, DirectoryRulesComeInTheOrderOfTheirBits)
{
    c_ias_amb_df rules;
    EXPECT_EQ("00", Encode(rules));
    EXPECT_TRUE(rules.set_rule(kRuleCreateFile, 0x12));
    EXPECT_TRUE(rules.set_rule(kRuleCreateDirectory, 0x14));
    EXPECT_TRUE(rules.set_rule(kRuleDeleteDirectory, 0x11));
    // 0x46 is 0x40 for deleting the directory, 0x04 for creating a directory and 0x02 for creating
    // a file, so 11, 14 and 12 follow in that order.
    EXPECT_EQ("46111412", Encode(rules));
    EXPECT_FALSE(rules.set_rule(kRuleRead, 0));
    rules.clear();
    EXPECT_EQ("00", Encode(rules));
}

TEST(CardTemplates, AuthenticationTemplatesNameAKeyAndItsUse)
{
    c_ias_crt_at pin;
    EXPECT_TRUE(pin.set_byte(kCrtUsage, kUsageUserAuthentication));
    EXPECT_TRUE(pin.set_byte(kCrtKeyReference, 0x81));
    EXPECT_EQ("A406830181950108", Encode(pin));

    c_ias_crt_at administrator;
    ASSERT_TRUE(Decode(administrator, "A40980019C830131950108"));
    uint8_t algorithm = 0;
    EXPECT_TRUE(administrator.get_byte(kCrtAlgorithm, &algorithm));
    EXPECT_EQ(0x9C, algorithm);
    EXPECT_FALSE(Decode(administrator, "B60980019C830131950108"));
    EXPECT_FALSE(administrator.get_byte(kCrtAlgorithm, &algorithm));
}

TEST(CardData, ItemsOfTheDataObjects)
{
    // The length 2A covers 42 bytes in 18 fields, counted from 1. The serial joins fields 6 to 8:
    // 6031, 00000001 and 0001.
    const std::string cplc = "9F7F2A" // then the fields in order
                             "0001000200037090040060310000000100010202030304040505"
                             "06060707080808080909101011111111";
    c_ias_data_cplc chip;
    c_ias_data_sw_version version;
    c_ias_data_eeprom_info memory;
    const struct
    {
        // The rows share three objects, so a row that expects "absent" after a good one also shows
        // that the old values were dropped.
        c_ias_data& data;
        const std::string element;
        uint32_t item;
        const char* expected;
    } rows[] = {
        {chip, cplc, kCplcAll, cplc.c_str()},
        {chip, cplc, 4, "7090"},
        {chip, cplc, 7, "00000001"},
        {chip, cplc, 18, "11111111"},
        {chip, cplc, kCplcSerial, "6031000000010001"},
        {chip, cplc, 20, "absent"},
        {chip, cplc + "00", kCplcAll, "absent"},
        {version, "7F300BC00353696DC104342E342E", kAppletVersion, "342E342E"},
        {version, "7F3005C00353696D", kAppletLabel, "53696D"},
        {version, "7F3005C00353696D", kAppletVersion, "absent"},
        {version, "DF3502BB80", kAppletLabel, "absent"},
        {memory, "DF3502BB80", kEepromFree, "BB80"},
        {memory, "DF3502BB", kEepromFree, "absent"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.element + " " + std::to_string(row.item));
        Decode(row.data, row.element);
        EXPECT_EQ(row.expected, GetItem(row.data, row.item));
    }
}
