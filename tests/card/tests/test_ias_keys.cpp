/// Keys of the simulated card, judged by other means than the card's own.
#include "crypto/mbedtls_rsa.h"
#include "tests/card/card_tlv.h"
#include "tests/card/ias_keys.h"

#include <gtest/gtest.h>

namespace {

/// The key slots with everything allowed.
struct OpenCard
{
    explicit OpenCard(const IasProfile& profile = {}) : access(profile.layout), keys(access, random, profile)
    {
        access.session = true;
        access.verifiedPins = {0x81, 0x83};
    }

    void generate(uint8_t reference, bool isRsa)
    {
        keys.generate(element(isRsa ? "FF25" : "FF26", element("83", {reference})));
    }

    Bytes sign(uint8_t reference, uint8_t algorithm, const Bytes& hash)
    {
        keys.manageEnvironment({0, 0x22, 0x41, 0xB6, element("80", {algorithm}) + element("83", {reference}), {}});
        keys.setHash({0, 0x2A, 0x90, 0xA0, Bytes{0x90, static_cast<uint8_t>(hash.size())} + hash, {}});
        return keys.sign({}).data;
    }

    IasAccess access;
    CardRandom random{bytesOf("keys")};
    IasKeys keys;
};

template <typename Work>
uint16_t refusalOf(const Work& work)
{
    try {
        work();
        return 0x9000;
    } catch (const CardRefusal& refusal) {
        return refusal.status;
    }
}

struct PublicRsaKey
{
    explicit PublicRsaKey(const Bytes& object)
    {
        mbedtls_rsa_init(&context);
        const Bytes n = valueAt(object, "FF25/C0");
        const Bytes e = valueAt(object, "FF25/C1");
        mbedtls_rsa_import_raw(&context, n.data(), n.size(), nullptr, 0, nullptr, 0, nullptr, 0, e.data(), e.size());
        mbedtls_rsa_complete(&context);
    }
    ~PublicRsaKey() { mbedtls_rsa_free(&context); }

    mbedtls_rsa_context context;
};

} // namespace

TEST(IasKeys, RsaSignaturesVerify)
{
    OpenCard card;
    card.generate(0x47, true);
    PublicRsaKey key(card.keys.read(element("FF25", element("83", {0x47}))));
    const struct
    {
        uint8_t algorithm;
        size_t size;
        mbedtls_md_type_t hash;
        int padding;
    } rows[] = {
        {0x02, 51, MBEDTLS_MD_NONE, MBEDTLS_RSA_PKCS_V15},   {0x12, 20, MBEDTLS_MD_SHA1, MBEDTLS_RSA_PKCS_V15},
        {0x32, 28, MBEDTLS_MD_SHA224, MBEDTLS_RSA_PKCS_V15}, {0x42, 32, MBEDTLS_MD_SHA256, MBEDTLS_RSA_PKCS_V15},
        {0x52, 48, MBEDTLS_MD_SHA384, MBEDTLS_RSA_PKCS_V15}, {0x62, 64, MBEDTLS_MD_SHA512, MBEDTLS_RSA_PKCS_V15},
        {0x15, 20, MBEDTLS_MD_SHA1, MBEDTLS_RSA_PKCS_V21},   {0x45, 32, MBEDTLS_MD_SHA256, MBEDTLS_RSA_PKCS_V21},
        {0x55, 48, MBEDTLS_MD_SHA384, MBEDTLS_RSA_PKCS_V21},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(static_cast<int>(row.algorithm));
        const Bytes hash(row.size, 0x5A);
        const Bytes signature = card.sign(0x47, row.algorithm, hash);
        ASSERT_EQ(128u, signature.size());
        mbedtls_rsa_set_padding(&key.context, row.padding, row.hash);
        EXPECT_EQ(0, mbedtls_rsa_pkcs1_verify(&key.context, row.hash, static_cast<unsigned>(hash.size()), hash.data(),
                                              signature.data()));
        const uint16_t refusal = refusalOf([&] { card.sign(0x47, row.algorithm, Bytes(row.size + 1)); });
        EXPECT_EQ(row.hash == MBEDTLS_MD_NONE ? 0x9000 : 0x6A80, refusal);
    }
}

TEST(IasKeys, DeciphersWhatWasEncipheredForTheKey)
{
    OpenCard card;
    card.generate(0x47, true);
    PublicRsaKey key(card.keys.read(element("FF25", element("83", {0x47}))));
    const Bytes secret = bytesOf("session key");
    const struct
    {
        uint8_t algorithm;
        mbedtls_md_type_t hash;
        int padding;
    } rows[] = {
        {0x1A, MBEDTLS_MD_NONE, MBEDTLS_RSA_PKCS_V15},
        {0x1D, MBEDTLS_MD_SHA1, MBEDTLS_RSA_PKCS_V21},
        {0x4D, MBEDTLS_MD_SHA256, MBEDTLS_RSA_PKCS_V21},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(static_cast<int>(row.algorithm));
        Bytes cryptogram(128);
        mbedtls_rsa_set_padding(&key.context, row.padding, row.hash);
        ASSERT_EQ(0, mbedtls_rsa_pkcs1_encrypt(&key.context, CardRandom::fill, &card.random, secret.size(),
                                               secret.data(), cryptogram.data()));
        card.keys.manageEnvironment({0, 0x22, 0x41, 0xB8, element("80", {row.algorithm}) + element("83", {0x47}), {}});
        EXPECT_EQ(secret, card.keys.decipher({0, 0x2A, 0x80, 0x86, Bytes{0x81} + cryptogram, {}}).data);
        cryptogram[5] ^= 1;
        EXPECT_EQ(0x6A80, refusalOf([&] { card.keys.decipher({0, 0x2A, 0x80, 0x86, Bytes{0x81} + cryptogram, {}}); }));
    }
}

TEST(IasKeys, EcSignaturesVerifyOnEveryCurve)
{
    OpenCard card;
    const struct
    {
        uint8_t reference;
        mbedtls_ecp_group_id curve;
        size_t size;
    } rows[] = {
        {0x4A, MBEDTLS_ECP_DP_SECP224R1, 56},  {0x4B, MBEDTLS_ECP_DP_SECP256R1, 64},
        {0x4D, MBEDTLS_ECP_DP_SECP384R1, 96},  {0x4E, MBEDTLS_ECP_DP_BP512R1, 128},
        {0x4F, MBEDTLS_ECP_DP_SECP521R1, 132}, {0x50, MBEDTLS_ECP_DP_SECP256R1, 64},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(static_cast<int>(row.reference));
        card.generate(row.reference, false);
        const Bytes object = card.keys.read(element("FF26", element("83", {row.reference})));
        const Bytes hash = sha256(bytesOf("message"));
        const Bytes signature = card.sign(row.reference, 0x44, hash);
        EXPECT_EQ(row.size, signature.size());
        EXPECT_TRUE(ecdsaVerify(row.curve, valueAt(object, "FF26/C8"), hash, signature));
    }
}

TEST(IasKeys, ImportedKeysComeBackFromASavedCard)
{
    OpenCard first;
    first.generate(0x47, true);
    first.generate(0x4B, false);
    const Bytes saved = first.keys.save().at(0x47);
    c_ias_applet_key_rsa object;
    ASSERT_TRUE(object.decode(saved.data(), saved.size()));
    object.set_byte(kObjectReference, 0x42); // a larger slot
    Bytes rsa = encodeObject(object);

    OpenCard second;
    second.keys.write(rsa);
    const Bytes hash(32, 0x11);
    EXPECT_EQ(first.sign(0x47, 0x42, hash), second.sign(0x42, 0x42, hash));
    EXPECT_TRUE(second.keys.load(0x4B, first.keys.save().at(0x4B)));
    EXPECT_EQ(first.keys.save().at(0x4B), second.keys.save().at(0x4B));

    rsa[300] ^= 1;
    EXPECT_EQ(0x6A80, refusalOf([&] { second.keys.write(rsa); }));
}

TEST(IasKeys, RefusesWhoeverLacksTheRight)
{
    const Bytes hash(32, 0x11);
    const struct
    {
        const char* what;
        uint8_t layout;
        bool session;
        std::set<uint8_t> pins;
        uint8_t key;
        uint16_t status;
    } rows[] = {
        {"without a session", 3, false, {0x81, 0x83}, 0x4B, 0x6982},
        {"without a PIN", 3, true, {}, 0x4B, 0x6982},
        {"signature key, user PIN", 3, true, {0x81}, 0x50, 0x6982},
        {"signature key, signature PIN", 3, true, {0x83}, 0x50, 0x9000},
        {"signature key on a card without such a PIN", 1, true, {0x81}, 0x50, 0x9000},
        {"an empty slot", 3, true, {0x81}, 0x4C, 0x6985},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        IasProfile profile;
        profile.layout = row.layout;
        OpenCard card(profile);
        card.generate(0x4B, false);
        card.generate(0x50, false);
        card.access.session = row.session;
        card.access.verifiedPins = row.pins;
        EXPECT_EQ(row.status, refusalOf([&] { card.sign(row.key, 0x44, hash); }));
    }
}
