/// Every algorithm of the card's keys, against OpenSSL.
#include "tests/card/card_tlv.h"
#include "tests/crypto/openssl.h"
#include "tests/md/filled_card.h"

#include <gmock/gmock.h>

namespace {

constexpr struct
{
    const char* name;
    size_t length;
} kHashes[] = {{"SHA1", 20}, {"SHA224", 28}, {"SHA256", 32}, {"SHA384", 48}, {"SHA512", 64}};

Bytes integer(Bytes number)
{
    while (number.size() > 1 && number[0] == 0)
        number.erase(number.begin());
    return element("02", Bytes(number[0] >> 7) + number);
}

/// The parameter tells whether the protocol is T=0.
class CardAlgorithms : public testing::TestWithParam<bool>
{
protected:
    static IasProfile profile()
    {
        IasProfile profile;
        profile.t0 = GetParam();
        return profile;
    }

    /// Gives OpenSSL the public key that the card tells for the newest container.
    void exportKey()
    {
        Bytes algorithm;
        Bytes key;
        if (on.made.keyType == kKeyKindRsa) {
            const auto rsa = on.publicKey<MD_RSA_PUBLIC_KEY>(on.made.containerIndex);
            algorithm = FromHexText("06092A864886F70D010101 0500");
            key = element("30", integer(rsa.modulus.bytes) + integer(rsa.publicExponent.bytes));
        } else {
            const auto ec = on.publicKey<MD_ECC_PUBLIC_KEY>(on.made.containerIndex);
            CBuffer curve;
            ASSERT_TRUE(CMDWrapper::ConstructEccParam(ec.params.oid, &curve));
            algorithm = FromHexText("06072A8648CE3D0201") + bytesOf(curve);
            key = ec.point.bytes;
        }
        openssl.WriteFile("key", element("30", element("30", algorithm) + element("03", Bytes{0} + key)));
    }

    std::string runWithKey(const std::string& arguments)
    {
        return openssl.Run("pkeyutl -pubin -keyform DER -inkey key -in data " + arguments);
    }

    void expectGoodSignature(const std::string& algorithm, size_t dataLength, const std::string& options)
    {
        SCOPED_TRACE(algorithm + " of " + std::to_string(dataLength) + " bytes, key of " +
                     std::to_string(on.made.keyBits) + " bits");
        const Bytes data = noise(dataLength);
        const uint8_t index = on.made.containerIndex;
        uint64_t length = 0;
        ASSERT_TRUE(on.wrapper().SignData(index, algorithm.c_str(), data.data(), data.size(), nullptr, &length));
        Bytes signature(length); // exactly, for the address sanitizer
        ASSERT_TRUE(
            on.wrapper().SignData(index, algorithm.c_str(), data.data(), data.size(), signature.data(), &length));
        if (on.made.keyType == kKeyKindEcc)
            signature = element("30", integer(slice(signature, 0, length / 2)) + integer(tail(signature, length / 2)));
        openssl.WriteFile("data", data);
        openssl.WriteFile("signature", signature);
        EXPECT_THAT(runWithKey("-verify -sigfile signature " + options), testing::HasSubstr("Verified Successfully"));
    }

    void expectDeciphered(const std::string& mechanism, const std::string& options)
    {
        SCOPED_TRACE(mechanism);
        const Bytes secret = noise(48);
        openssl.WriteFile("data", secret);
        Bytes block = bytesOf(runWithKey("-encrypt " + options));
        uint64_t length = 0;
        ASSERT_TRUE(on.wrapper().DecryptData(on.made.containerIndex, mechanism.c_str(), block.data(), block.size(),
                                             block.data(), &length, block.size()));
        EXPECT_EQ(secret, slice(block, 0, length));
    }

    FilledCard on{profile()};
    COpenssl openssl;
};

} // namespace

TEST_P(CardAlgorithms, OfAnImportedRsaKey)
{
    ASSERT_EQ(0u, on.import(RsaTestKey(2048)));
    exportKey();
    expectGoodSignature("RSA_PKCS1", 36, "");
    expectDeciphered("RSA_PKCS1_15_PAD", "");
    for (const auto& hash : kHashes) {
        const std::string name = hash.name;
        const std::string pss = "-pkeyopt rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:digest -pkeyopt digest:" + name;
        expectGoodSignature("RSA_" + name + "_PKCS1", hash.length, "-pkeyopt digest:" + name);
        expectGoodSignature("RSA_" + name + "_PSS", hash.length, pss);
        expectGoodSignature("RSA_PSS", hash.length, pss);
        expectDeciphered("RSA_PKCS_OEAP_" + name, "-pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:" + name);
    }
}

TEST_P(CardAlgorithms, OfGeneratedRsaKeysAlsoInALargerSlot)
{
    for (const bool remapped : {false, true}) {
        ASSERT_EQ(0u, on.generateRsa(1024, kGeneratedExchangeKey));
        ASSERT_EQ(remapped, on.made.isRemapped);
        exportKey();
        expectGoodSignature("RSA_SHA256_PKCS1", 32, "-pkeyopt digest:SHA256");
        expectDeciphered("RSA_PKCS1_15_PAD", "");
    }
}

TEST_P(CardAlgorithms, OfEcKeysOnEveryCurve)
{
    ASSERT_EQ(0u, on.import(EcTestKey(224)));
    exportKey();
    for (const auto& hash : kHashes)
        expectGoodSignature(std::string("ECDSA_") + hash.name, hash.length, "");
    for (const unsigned bits : {256, 384, 512, 521}) {
        ASSERT_EQ(0u, on.generateEc(bits, kGeneratedExchangeKey));
        exportKey();
        expectGoodSignature("ECDSA_SHA256", 32, "");
    }
}

INSTANTIATE_TEST_SUITE_P(, CardAlgorithms, testing::Bool(), [](const auto& row) { return row.param ? "T0" : "T1"; });
