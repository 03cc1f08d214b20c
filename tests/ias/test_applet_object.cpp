#include "ias/records/applet_object.h"

#include "common/bytes/byte_buffer.h"
#include "common/bytes/hex_text.h"

#include <gtest/gtest.h>

namespace {

std::string Encode(const c_ias_applet_object& object, std::initializer_list<uint32_t> ids = {})
{
    CBuffer out;
    return object.encode(out, ids) ? ToHexText(out.GetData(), out.GetLength()) : "refused";
}

bool Decode(c_ias_applet_object& object, const char* hexText)
{
    const std::vector<uint8_t> bytes = FromHexText(hexText);
    return object.decode(bytes.data(), bytes.size());
}

} // namespace

TEST(AppletObject, PinTravelsInTheOrderOfItsValues)
{
    c_ias_applet_pin pin;
    const std::pair<uint32_t, uint8_t> values[] = {
        {kPolicyMaxLength, 16}, {kPolicyMinLength, 4},        {kPolicyMaxTries, 3},        {kPinChangedFlag, 1},
        {kPinLength, 16},       {kPinUnblockingMethod, 0x42}, {kPinUnblockingCounter, 10}, {kPinUsageCounter, 0xFF},
        {kPinTriesLeft, 3},     {kObjectReference, 0x81},
    };
    for (const auto& [id, value] : values)
        EXPECT_TRUE(pin.set_byte(id, value));
    const char* expected = "FF211E8301819001039101FF92010A930142950110960101C00103C10104C20110";
    EXPECT_EQ(expected, Encode(pin));
    EXPECT_EQ("FF2103830181", Encode(pin, {kObjectReference}));

    c_ias_applet_pin copy;
    ASSERT_TRUE(Decode(copy, expected));
    EXPECT_EQ(expected, Encode(copy));
}

TEST(AppletObject, EnvironmentKeepsItsTemplatesAsTheyAre)
{
    const char* text = "FF2213830103A406830181950108A406830182950108";
    c_ias_applet_env env;
    ASSERT_TRUE(Decode(env, text));
    EXPECT_EQ(text, Encode(env));

    const uint8_t* templates = nullptr;
    uint64_t length = 0;
    ASSERT_TRUE(env.get_bytes(kEnvTemplates, &templates, &length));
    EXPECT_EQ("A406830181950108A406830182950108", ToHexText(templates, length));
}

TEST(AppletObject, LongKeyValuesComeBackWhole)
{
    const std::vector<uint8_t> modulus(512, 0xAB);
    c_ias_applet_key_rsa key;
    ASSERT_TRUE(key.set_int(kKeyPurpose, kPurposeSignatureKey));
    ASSERT_TRUE(key.set_bytes(kRsaModulus, modulus.data(), modulus.size()));
    CBuffer encoded;
    ASSERT_TRUE(key.encode(encoded));

    c_ias_applet_key_rsa read;
    ASSERT_TRUE(read.decode(encoded.GetData(), encoded.GetLength()));
    uint32_t purpose = 0;
    EXPECT_TRUE(read.get_int(kKeyPurpose, &purpose));
    EXPECT_EQ(kPurposeSignatureKey, purpose);
    const uint8_t* data = nullptr;
    uint64_t length = 0;
    ASSERT_TRUE(read.get_bytes(kRsaModulus, &data, &length));
    EXPECT_EQ(modulus, std::vector<uint8_t>(data, data + length));
}

TEST(AppletObject, TakesOnlyWhatItsSchemaHolds)
{
    const uint8_t bytes[24] = {};
    c_ias_applet_pin pin;
    EXPECT_FALSE(pin.set_byte(kRsaModulus, 1));
    EXPECT_FALSE(pin.set_bytes(kPinLength, bytes, 2));
    uint8_t value = 0;
    EXPECT_FALSE(pin.get_byte(kPinLength, &value));

    c_ias_applet_key_aes aes;
    EXPECT_TRUE(aes.set_bytes(kAesMacKey, bytes, 16));
    EXPECT_FALSE(aes.set_bytes(kAesMacKey, bytes, 24));
    EXPECT_FALSE(pin.copy_from(aes));
}

TEST(AppletObject, RefusesMalformedObjectsAndIsThenEmpty)
{
    const struct
    {
        const char* what;
        const char* bytes;
        bool accepted;
    } rows[] = {
        {"reference alone", "FF2103830181", true},
        {"no values", "FF2100", true},
        {"a value that nobody knows", "FF2107830181DE020102", true},
        {"another class", "FF2203830181", false},
        {"cut short", "FF21038301", false},
        {"something behind it", "FF210383018100", false},
        {"a byte of two bytes", "FF210483020181", false},
        {"a value twice", "FF2106830181830182", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        c_ias_applet_pin pin;
        pin.set_byte(kPinLength, 16);
        EXPECT_EQ(row.accepted, Decode(pin, row.bytes));
        EXPECT_FALSE(pin.has(kPinLength));
        EXPECT_EQ(row.accepted && std::string(row.bytes) != "FF2100", pin.has(kObjectReference));
    }
}
