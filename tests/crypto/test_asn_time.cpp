#include "crypto/asn/asn_time.h"

#include <gtest/gtest.h>

#include <ctime>

namespace {

/// The time as 14 digits in UTC; "refused" when the text is no time.
std::string Read(bool general, const char* text)
{
    struct tm time = {};
    uint64_t size = sizeof time;
    const int result = (general ? asn_decode_gentime_tm : asn_decode_utctime_tm)(reinterpret_cast<const uint8_t*>(text),
                                                                                 strlen(text), &time, &size);
    if (result < 0)
        return "refused";
    char digits[32];
    strftime(digits, sizeof digits, "%Y%m%d%H%M%S", &time);
    return digits;
}

} // namespace

TEST(AsnTime, ReadsWhatTheGrammarsAllow)
{
    const struct
    {
        bool general;
        const char* text;
        const char* expected;
    } rows[] = {
        {false, "991231235959Z", "19991231235959"},
        {false, "491231235959Z", "20491231235959"},
        {false, "9912312359Z", "19991231235900"},
        {false, "991231235959", "19991231235959"},
        {false, "9912312359", "refused"},
        {false, "991301000000Z", "refused"},
        {false, "991231235959Z ", "refused"},
        {false, "991231235959+0130", "19991231222959"},
        {false, "991231235959-0130", "20000101012959"},
        {false, "991231235959+01", "19991231225959"},
        {false, "991231235959+013", "refused"},
        {false, "991231235959+1300", "refused"},
        {false, "991231235959.5Z", "refused"},
        {false, "", "refused"},
        {true, "20240229120000.5Z", "20240229120000"},
        {true, "20240229120000.Z", "refused"},
        {true, "202402291200.5Z", "refused"},
        {true, "202402291200-01", "20240229130000"},
        {true, "202402291200", "refused"},
    };
    setenv("TZ", "America/New_York", 1);
    tzset();
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, Read(row.general, row.text)) << row.text;
}

TEST(AsnTime, WritesCalendarFields)
{
    struct tm time = {};
    time.tm_year = 99;
    time.tm_mon = 0;
    time.tm_mday = 2;
    char text[20] = {};
    auto* output = reinterpret_cast<uint8_t*>(text);
    EXPECT_EQ(13, asn_encode_utctime_tm(&time, sizeof time, output));
    EXPECT_STREQ("990102000000Z", text);
    EXPECT_EQ(15, asn_encode_gentime_tm(&time, sizeof time, output));
    EXPECT_STREQ("19990102000000Z", text);

    time.tm_year = 150;
    EXPECT_LT(asn_encode_utctime_tm(&time, sizeof time, nullptr), 0) << "2050 would read back as 1950";
    time.tm_mon = 12;
    EXPECT_LT(asn_encode_gentime_tm(&time, sizeof time, nullptr), 0);
}

TEST(AsnTime, WritesThePresentTime)
{
    char text[20] = {};
    ASSERT_EQ(15, asn_encode_gentime(nullptr, 0, reinterpret_cast<uint8_t*>(text)));
    struct tm fields = {};
    uint64_t size = sizeof fields;
    ASSERT_GT(asn_decode_gentime_tm(reinterpret_cast<uint8_t*>(text), 15, &fields, &size), 0);
    EXPECT_NEAR(static_cast<double>(time(nullptr)), static_cast<double>(timegm(&fields)), 2);
}
