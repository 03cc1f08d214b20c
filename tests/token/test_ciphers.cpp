// Encryption, decryption and digests, compared with openssl.

#include "tests/crypto/openssl.h"
#include "tests/token/cardless_token.h"

#include <numeric>

namespace {

Bytes Count(size_t size)
{
    Bytes bytes(size);
    std::iota(bytes.begin(), bytes.end(), 1);
    return bytes;
}

std::string Hex(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

Bytes RunOpenssl(const COpenssl& openssl, const std::string& arguments, const Bytes& input)
{
    openssl.WriteFile("input", input);
    const std::string output = openssl.Run(arguments + " <input");
    return {output.begin(), output.end()};
}

/// In pieces of seven bytes, with a query for the length before the end.
Bytes RunInParts(CCardlessToken& token, CCardlessToken::Convert update,
                 void (Token::*finish)(CK_SESSION_HANDLE, CK_BYTE_PTR, CK_ULONG_PTR), const Bytes& input)
{
    Bytes result;
    for (size_t at = 0; at < input.size(); at += 7) {
        EXPECT_EQ(CKR_OK, token.Feed(update, {input.begin() + at, input.begin() + std::min(at + 7, input.size())}));
        result.insert(result.end(), token.output.begin(), token.output.end());
    }
    CK_BYTE last[16];
    CK_ULONG length = 0;
    EXPECT_EQ(CKR_OK, token.Call(finish, nullptr, &length));
    EXPECT_EQ(CKR_OK, token.Call(finish, last, &length));
    result.insert(result.end(), last, last + length);
    return result;
}

} // namespace

TEST(TokenCiphers, SecretKeysAgreeWithOpensslInOnePartAndInMany)
{
    const struct
    {
        const char* cipher;
        CK_KEY_TYPE keyType;
        size_t keyLength;
        size_t blockSize;
        CK_MECHANISM_TYPE ecb, cbc, padded;
    } rows[] = {
        {"aes-256", CKK_AES, 32, 16, CKM_AES_ECB, CKM_AES_CBC, CKM_AES_CBC_PAD},
        {"camellia-128", CKK_CAMELLIA, 16, 16, CKM_CAMELLIA_ECB, CKM_CAMELLIA_CBC, CKM_CAMELLIA_CBC_PAD},
        {"des-ede3", CKK_DES3, 24, 8, CKM_DES3_ECB, CKM_DES3_CBC, CKM_DES3_CBC_PAD},
        {"des-ede", CKK_DES2, 16, 8, CKM_DES3_ECB, CKM_DES3_CBC, CKM_DES3_CBC_PAD},
        {"des-ede3", CKK_DES, 8, 8, CKM_DES_ECB, CKM_DES_CBC, CKM_DES_CBC_PAD}, // with three equal keys
    };
    const COpenssl openssl;
    const Bytes plain = Count(32);
    for (const auto& row : rows)
        for (CK_MECHANISM_TYPE type : {row.ecb, row.cbc, row.padded}) {
            SCOPED_TRACE(testing::Message() << row.cipher << ", " << GetCkmName(type));
            const std::string value = Hex(Count(row.keyLength));
            Bytes iv(row.blockSize, 0x11);
            const Bytes expected =
                RunOpenssl(openssl,
                           std::string("enc -") + row.cipher + (type == row.ecb ? "-ecb" : "-cbc -iv " + Hex(iv)) +
                               (type == row.padded ? "" : " -nopad") + " -K " +
                               (row.keyType == CKK_DES ? value + value + value : value),
                           plain);

            CCardlessToken token;
            const CK_OBJECT_HANDLE key = token.Add(Secret(row.keyType, Count(row.keyLength)));
            const CK_MECHANISM mechanism = type == row.ecb ? Mechanism(type) : CK_MECHANISM{type, iv.data(), iv.size()};
            EXPECT_EQ(expected, token.Run(&Token::EncryptInit, &Token::Encrypt, mechanism, key, plain));
            EXPECT_EQ(plain, token.Run(&Token::DecryptInit, &Token::Decrypt, mechanism, key, expected));
            ASSERT_EQ(CKR_OK, token.Start(&Token::EncryptInit, mechanism, key));
            ASSERT_EQ(CKR_OK, token.Start(&Token::DecryptInit, mechanism, key));
            EXPECT_EQ(expected, RunInParts(token, &Token::EncryptUpdate, &Token::EncryptFinal, plain));
            EXPECT_EQ(plain, RunInParts(token, &Token::DecryptUpdate, &Token::DecryptFinal, expected));
            EXPECT_EQ("", token.GetRunning());
        }
}

TEST(TokenCiphers, RsaAgreesWithOpensslInBothDirections)
{
    struct
    {
        const char* padding;
        CK_MECHANISM_TYPE type;
        CK_RSA_PKCS_OAEP_PARAMS oaep;
    } rows[] = {
        {"pkcs1", CKM_RSA_PKCS, {}},
        {"none", CKM_RSA_X_509, {}},
        {"oaep -pkeyopt rsa_oaep_md:sha1", CKM_RSA_PKCS_OAEP, {CKM_SHA_1, CKG_MGF1_SHA1, 1, nullptr, 0}},
        {"oaep -pkeyopt rsa_oaep_md:sha224", CKM_RSA_PKCS_OAEP, {CKM_SHA224, CKG_MGF1_SHA224, 1, nullptr, 0}},
        {"oaep -pkeyopt rsa_oaep_md:sha256", CKM_RSA_PKCS_OAEP, {CKM_SHA256, CKG_MGF1_SHA256, 1, nullptr, 0}},
        {"oaep -pkeyopt rsa_oaep_md:sha384", CKM_RSA_PKCS_OAEP, {CKM_SHA384, CKG_MGF1_SHA384, 1, nullptr, 0}},
        {"oaep -pkeyopt rsa_oaep_md:sha512", CKM_RSA_PKCS_OAEP, {CKM_SHA512, CKG_MGF1_SHA512, 1, nullptr, 0}},
    };
    const COpenssl openssl;
    CCardlessToken token(kOtherDialect);
    const CK_OBJECT_HANDLE publicKey = token.Add(RsaPublic() + kOnToken), privateKey = token.Add(RsaPrivate());
    for (auto& row : rows) {
        SCOPED_TRACE(row.padding);
        const CK_MECHANISM mechanism = row.oaep.mgf ? Mechanism(row.type, row.oaep) : Mechanism(row.type);
        const Bytes plain = Count(row.type == CKM_RSA_X_509 ? 256 : 32);
        const std::string options = " -inkey '" RSA_KEY_FILE "' -pkeyopt rsa_padding_mode:" + std::string(row.padding);
        EXPECT_EQ(plain, RunOpenssl(openssl, "pkeyutl -decrypt" + options,
                                    token.Run(&Token::EncryptInit, &Token::Encrypt, mechanism, publicKey, plain)));
        EXPECT_EQ(plain, token.Run(&Token::DecryptInit, &Token::Decrypt, mechanism, privateKey,
                                   RunOpenssl(openssl, "pkeyutl -encrypt" + options, plain)));
    }
    EXPECT_EQ("", token.cardCalls);
}

TEST(TokenCiphers, RsaDecryptsAgainAfterAShortBuffer)
{
    CCardlessToken token;
    const CK_MECHANISM pkcs = Mechanism(CKM_RSA_PKCS);
    const Bytes plain(kCardPlaintextLength, kCardByte);
    const Bytes cryptogram = token.Run(&Token::EncryptInit, &Token::Encrypt, pkcs, token.Add(RsaPublic()), plain);

    for (const Attrs& place : {Attrs{}, kOnToken}) {
        ASSERT_EQ(CKR_OK, token.Start(&Token::DecryptInit, pkcs, token.Add(RsaPrivate() + place)));
        EXPECT_EQ(CKR_OK, token.Feed(&Token::Decrypt, cryptogram, 0));
        EXPECT_EQ(256U, token.told);
        EXPECT_EQ("", token.cardCalls);
        EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Feed(&Token::Decrypt, cryptogram, plain.size() - 1));
        EXPECT_EQ(256U, token.told);
        EXPECT_EQ(CKR_OK, token.Feed(&Token::Decrypt, cryptogram, plain.size()));
        EXPECT_EQ(plain, token.output);
        EXPECT_EQ(place.empty() ? "" : "decrypt with 3;decrypt with 3;", token.cardCalls);
    }
    EXPECT_EQ(cryptogram, token.givenToCard);
}

TEST(TokenDigests, AgreeWithOpensslOverDataAndKeys)
{
    const struct
    {
        const char* name;
        CK_MECHANISM_TYPE type;
    } rows[] = {{"md5", CKM_MD5},       {"sha1", CKM_SHA_1},    {"sha224", CKM_SHA224},
                {"sha256", CKM_SHA256}, {"sha384", CKM_SHA384}, {"sha512", CKM_SHA512}};
    const COpenssl openssl;
    CCardlessToken token;
    Bytes whole = Count(20);
    const CK_OBJECT_HANDLE key = token.Add(Secret(CKK_AES, {whole.begin() + 4, whole.end()}));
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const Bytes expected = RunOpenssl(openssl, std::string("dgst -binary -") + row.name, whole);
        CK_MECHANISM mechanism = Mechanism(row.type);

        // Neither the query nor the short buffer takes the data.
        ASSERT_EQ(CKR_OK, token.Call(&Token::DigestInit, &mechanism));
        EXPECT_EQ(CKR_OK, token.Feed(&Token::Digest, whole, 0));
        EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Feed(&Token::Digest, whole, token.told - 1));
        EXPECT_EQ(CKR_OK, token.Feed(&Token::Digest, whole, token.told));
        EXPECT_EQ(expected, token.output);

        ASSERT_EQ(CKR_OK, token.Call(&Token::DigestInit, &mechanism));
        EXPECT_EQ(CKR_OK, token.Call(&Token::DigestUpdate, whole.data(), 4));
        EXPECT_EQ(CKR_OK, token.Call(&Token::DigestKey, key));
        Bytes digest(expected.size());
        CK_ULONG length = 1;
        EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Call(&Token::DigestFinal, digest.data(), &length));
        EXPECT_EQ(CKR_OK, token.Call(&Token::DigestFinal, digest.data(), &length));
        EXPECT_EQ(expected, digest);
    }
}
