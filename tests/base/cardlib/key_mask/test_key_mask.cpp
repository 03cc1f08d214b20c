/*
 * Stores one key twice, derived from key material and given plainly, and checks that both read
 * back and encipher alike, so the mask must change the first and not the second.
 */
#include "base/cardlib/secure/des_key_store.h"

#include <gtest/gtest.h>
#include <numeric>

TEST(KeyMask, ChangesTheKeyOfKeyMaterialAndNoOther)
{
    BKMD_DESSWPROV provider;
    BKMD_DESKEY entries[2] = {};
    BKMD_DESKEYSTORAGE storage{std::size(entries), entries};
    ASSERT_EQ(0u, BKMD_DESSWProv_InitCryptoProvider(&provider, 0, 0, 0));

    uint8_t material[kKeyMaterialLength];
    std::iota(std::begin(material), std::end(material), 0);
    // Material bytes 0 to 3, 8 to 11, 16 to 19 and 24 to 27, each XORed with the mask of this
    // deployment: the fifth is 0x08 ^ 0x50 = 0x58, the last 0x1B ^ 0xFF = 0xE4.
    const BKMD_DESKEY_VALUE expected = {0x10, 0x21, 0x32, 0x43, 0x58, 0x69, 0x7A, 0x8B,
                                        0x80, 0xB1, 0xA2, 0xD3, 0xC8, 0xF9, 0xEA, 0xE4};
    const BKMD_DESKEY* keys[] = {
        provider.set_key(&storage, "derived", BK_MD_KEY_KIND_DES, material, sizeof material),
        provider.set_key(&storage, "plain", BK_MD_KEY_KIND_DES, expected.data(), kTwoKeyDesLength),
    };
    for (const BKMD_DESKEY* key : keys) {
        ASSERT_NE(nullptr, key);
        SCOPED_TRACE(key->label);
        BKMD_DESKEY_VALUE value{};
        EXPECT_EQ(0u, provider.get_key(key, &value, kTwoKeyDesLength));
        EXPECT_EQ(expected, value);

        // A block of zeros under that key, by `openssl enc -des-ede`.
        using block = std::array<uint8_t, kDesBlockLength>;
        const block enciphered = {0x84, 0x6A, 0x9C, 0x28, 0xA5, 0xC2, 0x92, 0xCC};
        block ecb{}, cbc{};
        size_t length = kDesBlockLength;
        EXPECT_EQ(0u, provider.des3_ecb(key, ecb.data(), &length, true));
        // With no start value, a single block comes out of CBC as it does out of ECB.
        EXPECT_EQ(0u, provider.des3_cbc(key, cbc.data(), &length, nullptr, 0, true));
        EXPECT_EQ(enciphered, ecb);
        EXPECT_EQ(enciphered, cbc);
    }
}
