/*
 * Compares AES-CMAC values with known ones, feeding the message in pieces of several sizes. GetMac
 * goes through the whole sequence of init, updates and final; the last test checks that the
 * sequence yields no MAC after a failed init.
 */
#include "crypto/aes_cmac.h"

#include "common/bytes/hex_text.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

std::string GetMac(const char* key, const char* message, int32_t piece)
{
    const auto keyBytes = FromHexText(key);
    const auto bytes = FromHexText(message);
    const auto length = static_cast<int32_t>(bytes.size());
    aes_cmac_context context;
    EXPECT_TRUE(aes_cmac_init(&context, keyBytes.data(), static_cast<uint32_t>(keyBytes.size() * 8)));
    for (int32_t at = 0; at < length; at += piece)
        aes_cmac_update(&context, bytes.data() + at, std::min(piece, length - at));
    // An empty update must be accepted and change nothing. For an empty message it is the only
    // update, as the loop does not run.
    aes_cmac_update(&context, nullptr, 0);
    uint8_t mac[kCmacLength];
    EXPECT_TRUE(aes_cmac_final(&context, mac));
    return ToHexText(mac, sizeof mac);
}

} // namespace

TEST(AesCmac, GivesThePublishedValuesForEveryPiecing)
{
    const std::string message = "6BC1BEE22E409F96E93D7E117393172AAE2D8A571E03AC9C9EB76FAC45AF8E51"
                                "30C81C46A35CE411E5FBC1191A0A52EFF69F2445DF4F9B17AD2B417BE66C3710";
    const char* const key128 = "2B7E151628AED2A6ABF7158809CF4F3C";
    const char* const key256 = "603DEB1015CA71BE2B73AEF0857D77811F352C073B6108D72D9810A30914DFF4";
    const struct
    {
        const char* key;
        size_t length;
        const char* mac;
    } rows[] = {
        {key128, 0, "BB1D6929E95937287FA37D129B756746"},  {key128, 16, "070A16B46B4D4144F79BDD9DD04A287C"},
        {key128, 40, "DFA66747DE9AE63030CA32611497C827"}, {key128, 64, "51F0BEBF7E3B9D92FC49741779363CFE"},
        {key256, 40, "AAF3D8F1DE5640C232F5B169B9C911E6"},
    };
    for (const auto& row : rows)
        for (int32_t piece : {1, 10, 16, 17, 64})
            EXPECT_EQ(row.mac, GetMac(row.key, message.substr(0, 2 * row.length).c_str(), piece))
                << row.length << " bytes in pieces of " << piece;
}

TEST(AesCmac, MakesNoMacWithoutAKey)
{
    // 20 bytes are 160 bits, which is no AES key length. The update afterwards must cope with the
    // context that init refused.
    const uint8_t key[20] = {};
    uint8_t mac[kCmacLength];
    aes_cmac_context context;
    EXPECT_FALSE(aes_cmac_init(&context, key, sizeof key * 8));
    aes_cmac_update(&context, key, sizeof key);
    EXPECT_FALSE(aes_cmac_final(&context, mac));
}
