/// Where blobs, random bytes and certificate stores differ in the older generation.
#include "common/bytes/blob.h"
#include "crypto/certificates/cert_store.h"
#include "crypto/random.h"
#include "tests/crypto/test_certificate.h"

#include <gtest/gtest.h>

#include <algorithm>

using Bytes = std::vector<uint8_t>;

TEST(OlderBlob, TakesControlCharactersForTextAndKnowsOnlyBytes)
{
    EXPECT_STREQ("\1\2\3", CBlob("\1\2\3").GetCString());
    EXPECT_EQ(nullptr, CBlob("\xC3").GetCString());

    CBlob wide(L"a text of some length");
    EXPECT_EQ(21u * 4, wide.GetLength());
    EXPECT_STREQ(L"a text of some length", reinterpret_cast<const wchar_t*>(wide.GetData()));
    EXPECT_FALSE(wide.IsFormat(BLOB_FORMAT_UCS4));

    CBlob utf16("a\0b\0", 4, false);
    utf16.Reverse();
    EXPECT_EQ(0, utf16.Compare("\0b\0a", 4));

    CBlob formatted;
    EXPECT_TRUE(formatted.Format("%10000d", 1));
    EXPECT_EQ(10000u, formatted.GetLength());
}

TEST(OlderRandom, DrawsNoBytesWithSuccess)
{
    uint8_t byte = 0;
    EXPECT_TRUE(CRandom::GenerateRandom(&byte, 0));
    EXPECT_FALSE(CRandom::GenerateRandom(nullptr, 0));
}

TEST(OlderCertificateStore, ShowsOnlyRootsAndRefusesBytesAfterItsEnd)
{
    const COpenssl openssl;
    const Bytes leaf = MakeCertificate(openssl, "basicConstraints=CA:FALSE");
    openssl.Run("x509 -inform DER -in cert.der -out leaf.pem");
    const Bytes root = MakeCertificate(openssl, "basicConstraints=CA:TRUE");
    openssl.Run("x509 -inform DER -in cert.der -out root.pem");
    openssl.Run("crl2pkcs7 -nocrl -certfile leaf.pem -certfile root.pem -outform DER -out store");
    Bytes file = openssl.ReadFile("store");

    asn_msroots_store* store = nullptr;
    ASSERT_EQ(0, asn_msroots_store_init(file.data(), file.size(), &store));
    EXPECT_EQ(0, asn_msroots_store_set(store, leaf.data(), leaf.size()));
    EXPECT_EQ(0, asn_msroots_store_remove(store, leaf.data(), leaf.size()));
    EXPECT_EQ(1, asn_msroots_store_remove(store, root.data(), root.size()));
    EXPECT_EQ(1, asn_msroots_store_set(store, root.data(), root.size()));

    // The leaf counts, although nobody can see it.
    uint64_t size = 0;
    for (size_t count = 2; count < kMaxStoreCertificates; ++count)
        asn_node_insert(store->certificates.get(), asn_node_new_hex("05"), false);
    EXPECT_EQ(0, asn_msroots_store_build(store, nullptr, &size));
    asn_node_insert(store->certificates.get(), asn_node_new_hex("05"), false);
    EXPECT_EQ(-1, asn_msroots_store_build(store, nullptr, &size));
    asn_msroots_store_free(store);

    file.push_back(0);
    EXPECT_EQ(-1, asn_msroots_store_init(file.data(), file.size(), &store));
    asn_msroots_store_free(store);
}
