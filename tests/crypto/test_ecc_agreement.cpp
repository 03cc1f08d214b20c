/// Two EC keys and what they have in common.
#include "common/bytes/hex_text.h"
#include "crypto/keys/ecc_key.h"

#include <gtest/gtest.h>

namespace {

// The object identifier of P-256.
constexpr const char* kCurve = "1.2.840.10045.3.1.7";
constexpr const char* kPrivate = "4740AE6347B0172C01254FF55BAE5AFF5199F4446E7F6D643D40185B3F475145";
// The other side's public point, uncompressed: the octet 04, then 32 bytes of x and 32 of y.
const std::string kPoint = "046B629DB600C80FC9C3C35E45AF897E4E73B99BFB1562EFCD47DF0D0965A8AFBD"
                           "9D7DAF808CCD2980F7FF125C9BE1968C08CF470E6767F84F3F6AB4D3520FCEC4";

} // namespace

TEST(EccAgreement, TakesOnlyPointsOfItsCurve)
{
    const struct
    {
        const char* what;
        // For one x only two values of y lie on the curve, so changing the last digit from 4 to 5
        // leaves it. The first 66 digits are the octet 04 and x without y.
        std::string point;
        const char* expected; // null: refused
    } rows[] = {
        {"computed by openssl", kPoint, "BD958657EA470EF887448B470E4C8854BCB3553C5478AF39E4AD53CDD05059F3"},
        {"beside the curve", kPoint.substr(0, kPoint.size() - 1) + "5", nullptr},
        {"infinity", "00", nullptr},
        {"half a point", kPoint.substr(0, 66), nullptr},
        {"nothing", "", nullptr},
    };
    CECC key;
    // Curve and private value are enough for Agree; the key's own public point isn't needed.
    ASSERT_TRUE(key.SetParamString(ECC_P_CURVE_OID, kCurve) && key.SetAttributeHex(ECC_A_PRIVATE_VALUE, kPrivate));
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const std::vector<uint8_t> point = FromHexText(row.point.c_str());
        CSecureBytes secret;
        EXPECT_EQ(row.expected != nullptr, key.Agree(point.data(), point.size(), secret));
        if (row.expected != nullptr) {
            EXPECT_EQ(row.expected, ToHexText(secret.data(), secret.size()));
        }
    }
}

TEST(EccAgreement, GivesTheFullLengthOfTheField)
{
    CECC keys[2];
    std::vector<uint8_t> points[2];
    for (int i = 0; i < 2; ++i) {
        uint64_t length = 0;
        ASSERT_TRUE(keys[i].SetParamString(ECC_P_CURVE_OID, "1.3.132.0.35") && keys[i].GenerateKey());
        // The first call only tells the length, for which the second needs room.
        ASSERT_TRUE(keys[i].GetAttribute(ECC_A_PUBLIC_POINT, nullptr, &length));
        points[i].resize(length);
        ASSERT_TRUE(keys[i].GetAttribute(ECC_A_PUBLIC_POINT, points[i].data(), &length));
    }
    CSecureBytes secrets[2];
    EXPECT_TRUE(keys[0].Agree(points[1].data(), points[1].size(), secrets[0]));
    EXPECT_TRUE(keys[1].Agree(points[0].data(), points[0].size(), secrets[1]));
    EXPECT_EQ(secrets[0], secrets[1]);
    // 521 bits take 66 bytes. The first holds a single bit and is often zero, but it must not be
    // dropped, or the two sides could differ in length.
    EXPECT_EQ(66u, secrets[0].size());
}
