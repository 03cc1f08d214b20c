#include "crypto/keys/buffer_encryptor.h"

#include "crypto/keys/symmetric_ciphers.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

const uint8_t kKey[32] = {1, 2, 3};

std::string GetResult(CBaseEncryptor& encryptor)
{
    uint64_t length = 99;
    const auto* result = reinterpret_cast<const char*>(encryptor.GetResult(&length));
    return length == 0 ? "" : std::string(result, length);
}

} // namespace

TEST(BufferEncryptor, GivesBackWhatItWasGiven)
{
    CAesEncryptor aes(kKey, 16);
    CDesEncryptor des(kKey, 8);
    CDesEncryptor des3(kKey, 24);
    const struct
    {
        CBaseEncryptor& encryptor;
        size_t block;
    } rows[] = {{aes, 16}, {des, 8}, {des3, 8}};
    for (const auto& row : rows) {
        for (size_t length = 1; length <= 48; ++length) {
            const std::string plain(length, 'p');
            ASSERT_TRUE(row.encryptor.Encrypt(plain.data(), length));
            const std::string cipher = GetResult(row.encryptor);
            EXPECT_EQ((length / row.block + 1) * row.block, cipher.size());
            // The result itself may be the next input.
            EXPECT_TRUE(row.encryptor.Decrypt(row.encryptor.GetResult(nullptr), cipher.size()));
            EXPECT_EQ(plain, GetResult(row.encryptor));
        }
    }
}

TEST(BufferEncryptor, LeavesNothingAfterAFailure)
{
    CAesEncryptor encryptor(kKey, 32);
    const auto leavesNothing = [&](bool result) { return !result && encryptor.GetResult(nullptr) == nullptr; };
    ASSERT_TRUE(encryptor.Encrypt("1234", 4));
    const std::string cipher = GetResult(encryptor);
    EXPECT_TRUE(leavesNothing(encryptor.Decrypt(cipher.data(), 15)));
    ASSERT_TRUE(encryptor.Encrypt("1234", 4));
    EXPECT_TRUE(leavesNothing(encryptor.Encrypt(nullptr, 4)));
    EXPECT_TRUE(leavesNothing(encryptor.Encrypt("1234", 0)));
    EXPECT_FALSE(CAesEncryptor(kKey, 20).Encrypt("1234", 4));

    int refused = 0;
    for (size_t i = 0; i < cipher.size(); ++i) {
        std::string changed = cipher;
        changed[i] ^= 1;
        refused += !encryptor.Decrypt(changed.data(), changed.size());
    }
    EXPECT_GT(refused, 0);
}

TEST(BufferEncryptor, JudgesThePaddingByItsLastByteAndItsZeros)
{
    CDesEncryptor encryptor(kKey, 24);
    const std::string plain = "twelve bytes";
    ASSERT_TRUE(encryptor.Encrypt(plain.data(), plain.size()));
    const std::string cipher = GetResult(encryptor);
    const std::string padded = plain + std::string(3, '\0');
    for (size_t count = 1; count <= UINT8_MAX; ++count) {
        // With CBC, what changes in the first block changes in the plain text of the second, which ends with 4.
        std::string changed = cipher;
        changed[7] = static_cast<char>(changed[7] ^ 4 ^ count);
        ASSERT_EQ(count <= 4, encryptor.Decrypt(changed.data(), changed.size())) << count;
        const std::string result = GetResult(encryptor);
        if (count <= 4)
            EXPECT_EQ(padded.substr(8, 8 - count), result.substr(8));
        else
            EXPECT_EQ("", result);
    }
}

TEST(BufferEncryptor, UsesAllThreeKeysOfTripleDes)
{
    CDesEncryptor encryptor(kKey, 24);
    ASSERT_TRUE(encryptor.Encrypt("1234", 4));
    for (size_t place : {0, 8, 16}) {
        std::vector<uint8_t> key(kKey, kKey + 24);
        key[place] ^= 0x80;
        CDesEncryptor other(key.data(), key.size());
        ASSERT_TRUE(other.Encrypt("1234", 4));
        EXPECT_NE(GetResult(encryptor), GetResult(other)) << place;
    }
}
