#include "crypto/digest_info.h"
#include "crypto/keys/rsa_key_der.h"
#include "tests/crypto/der_text.h"
#include "tests/crypto/openssl.h"

#include <gtest/gtest.h>

namespace {

template <typename Record>
std::vector<uint8_t> Build(int (*build)(const Record*, uint8_t*), const Record* record)
{
    std::vector<uint8_t> der(static_cast<size_t>(build(record, nullptr)));
    EXPECT_EQ(static_cast<int>(der.size()), build(record, der.data()));
    return der;
}

asn_rsa_private_key_ptr ReadPrivateKey(const std::vector<uint8_t>& der)
{
    return asn_rsa_private_key_ptr(asn_rsa_private_key_init(der.data(), der.size()));
}

} // namespace

TEST(RsaKeyDer, ReadsAndWritesWhatOpensslWrites)
{
    const COpenssl openssl;
    openssl.Run("genrsa -traditional -out key.pem 1024");
    openssl.Run("rsa -in key.pem -traditional -outform DER -out private.der");
    openssl.Run("rsa -in key.pem -RSAPublicKey_out -outform DER -out public.der");

    const std::vector<uint8_t> private_der = openssl.ReadFile("private.der");
    const asn_rsa_private_key_ptr private_key = ReadPrivateKey(private_der);
    ASSERT_TRUE(private_key);
    EXPECT_EQ(private_der, Build(asn_rsa_private_key_build, private_key.get()));

    const std::vector<uint8_t> public_der = openssl.ReadFile("public.der");
    const asn_rsa_public_key_ptr public_key(asn_rsa_public_key_init(public_der.data(), public_der.size()));
    ASSERT_TRUE(public_key);
    EXPECT_EQ(128u, public_key->modulus.size()) << "without the sign octet";
    EXPECT_EQ(public_der, Build(asn_rsa_public_key_build, public_key.get()));

    public_key->exponent.clear();
    EXPECT_EQ(0, asn_rsa_public_key_build(public_key.get()));
}

TEST(RsaKeyDer, RefusesOtherLayouts)
{
    const std::string numbers = "020103020105020107020109 02010B 02010D 02010F 020111";
    EXPECT_TRUE(ReadPrivateKey(FromHexText(("301B 020100" + numbers).c_str())));
    EXPECT_FALSE(ReadPrivateKey(FromHexText(("301B 020101" + numbers).c_str()))) << "more than two primes";
    EXPECT_FALSE(ReadPrivateKey(FromHexText(("301E 020100" + numbers + "020113").c_str())));
    EXPECT_FALSE(ReadPrivateKey(FromHexText(("301A 020100" + numbers.substr(0, 53) + "0200").c_str())));

    for (const char* hex : {"3006020103040105", "3003020103", "3009020103020105020107", "30050200020105",
                            "30060201030201050500", "0500", ""}) {
        const std::vector<uint8_t> der = FromHexText(hex);
        EXPECT_EQ(nullptr, asn_rsa_public_key_ptr(asn_rsa_public_key_init(der.data(), der.size()))) << hex;
    }
}

TEST(DigestInfo, NamesTheHash)
{
    const struct
    {
        const char* what;
        const char* der;
        asn_digest_id hash;
        const char* oid; // null: refused
    } rows[] = {
        {"SHA-1", "300D 3009 0605 2B0E03021A 0500 0400", asn_digest_id::Other, nullptr},
        {"SHA-1", "300E 3009 0605 2B0E03021A 0500 0401AA", asn_digest_id::Sha1, "1.3.14.3.2.26"},
        {"SHA-224", "3012 300D 0609 608648016503040204 0500 0401AA", asn_digest_id::Sha224, "2.16.840.1.101.3.4.2.4"},
        {"SHA-256", "3012 300D 0609 608648016503040201 0500 0401AA", asn_digest_id::Sha256, "2.16.840.1.101.3.4.2.1"},
        {"no NULL", "3010 300B 0609 608648016503040201 0401AA", asn_digest_id::Sha256, "2.16.840.1.101.3.4.2.1"},
        {"SHA-384", "3010 300B 0609 608648016503040202 0401AA", asn_digest_id::Sha384, "2.16.840.1.101.3.4.2.2"},
        {"SHA-512", "3010 300B 0609 608648016503040203 0401AA", asn_digest_id::Sha512, "2.16.840.1.101.3.4.2.3"},
        {"MD5", "3011 300C 0608 2A864886F70D0205 0500 0401AA", asn_digest_id::Other, "1.2.840.113549.2.5"},
        {"other parameters", "3013 300E 0609 608648016503040201 020105 0401AA", asn_digest_id::Other, nullptr},
        {"more behind", "3010 3009 0605 2B0E03021A 0500 0401AA 0500", asn_digest_id::Other, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const std::vector<uint8_t> der = FromHexText(row.der);
        const asn_digest_info_ptr info(asn_digest_info_init(der.data(), der.size()));
        ASSERT_EQ(row.oid != nullptr, info != nullptr);
        if (!info)
            continue;
        EXPECT_EQ(row.hash, info->hash);
        EXPECT_EQ(row.oid, info->oid);
        EXPECT_EQ(std::vector<uint8_t>{0xAA}, info->digest);
    }
}
