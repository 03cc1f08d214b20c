// The attributes that follow from an object's value, compared with what openssl reads there.

#include "tests/crypto/test_certificate.h"
#include "tests/token/cardless_token.h"

namespace {

// Hashes through a file, which every call overwrites. The raw digest may hold zero bytes, so its
// size is passed along; its 20 bytes come back as 40 hex digits.
std::string Sha1(const COpenssl& openssl, const Bytes& data)
{
    openssl.WriteFile("hashed", data);
    const std::string digest = openssl.Run("dgst -sha1 -binary hashed");
    return ToHexText(digest.data(), digest.size());
}

Attrs Certificate(const Bytes& der)
{
    return {{CKA_CLASS, CKO_CERTIFICATE}, {CKA_CERTIFICATE_TYPE, CKC_X_509}, {CKA_VALUE, der}};
}

std::string Hex(const std::string& text) { return ToHexText(text.data(), text.size()); }

/// "YYYYMMDD" of "notBefore=YYYY-MM-DD hh:mm:ssZ".
std::string ReadDate(const COpenssl& openssl, const char* option)
{
    const std::string line =
        openssl.Run("x509 -inform DER -in cert.der -noout -dateopt iso_8601 " + std::string(option));
    // From "notBefore=2031-04-05 06:07:08Z" the text after '=' is kept, and positions 0, 5 and 8
    // step over the dashes, which gives "20310405".
    const std::string date = line.substr(line.find('=') + 1);
    return date.substr(0, 4) + date.substr(5, 2) + date.substr(8, 2);
}

} // namespace

TEST(ObjectFiller, ACertificateGetsItsFieldsAndTheIdentifierOfItsKeys)
{
    const COpenssl openssl;
    const Bytes issuer = MakeCertificate(openssl, "", kTestKey, "/CN=I");
    openssl.WriteFile("issuer.der", issuer);
    // The second extension is the authority key identifier as raw DER: 3004 and 8002 are tags with
    // their lengths, which leaves AABB as the identifier expected below.
    openssl.WriteFile("extensions", "subjectKeyIdentifier=0102\n2.5.29.35=DER:30048002AABB\n");
    openssl.Run("req -new -key '" RSA_KEY_FILE "' -subj /CN=S -out request");
    openssl.Run("x509 -req -in request -CA issuer.der -CAform DER -CAkey key -set_serial 200 -extfile extensions "
                "-outform DER -out cert.der");
    const Bytes der = openssl.ReadFile("cert.der");

    CCardlessToken token;
    const CP11Object& certificate =
        *token.GetObject(token.Add(Certificate(der) + Attrs{{CKA_CERTIFICATE_CATEGORY, CK_ULONG{1}}}));
    // The template said 1 and the object reports 0, so the category is not among the attributes
    // that keep the application's value.
    EXPECT_EQ(0U, certificate.GetULong(CKA_CERTIFICATE_CATEGORY));
    EXPECT_EQ(Sha1(openssl, der).substr(0, 6), Read(certificate, CKA_CHECK_VALUE));
    EXPECT_EQ(Plain("300C 310A 3008 0603550403 0C01 49"), Read(certificate, CKA_ISSUER));
    EXPECT_EQ(Plain("300C 310A 3008 0603550403 0C01 53"), Read(certificate, CKA_SUBJECT));
    // The whole DER integer is stored, tag and length included. 200 is C8, whose top bit is set,
    // so a zero byte goes before it to keep the number positive.
    EXPECT_EQ("020200C8", Read(certificate, CKA_SERIAL_NUMBER));
    EXPECT_EQ(Hex(ReadDate(openssl, "-startdate")), Read(certificate, CKA_START_DATE));
    EXPECT_EQ(Hex(ReadDate(openssl, "-enddate")), Read(certificate, CKA_END_DATE));
    EXPECT_EQ("0102", Read(certificate, CKA_HASH_OF_SUBJECT_PUBLIC_KEY));
    EXPECT_EQ("AABB", Read(certificate, CKA_HASH_OF_ISSUER_PUBLIC_KEY));

    // Takes the third entry of RsaPublic() by position, so the order of that template matters. The
    // same hash must come out for the certificate, the private key and the public key, which lets
    // an application match them by CKA_ID.
    const std::string id = Sha1(openssl, RsaPublic()[2].value);
    EXPECT_EQ(id, Read(certificate, CKA_ID));
    EXPECT_EQ(id, Read(*token.GetObject(token.Add(RsaPrivate())), CKA_ID));
    const CP11Object& publicKey = *token.GetObject(token.Add(RsaPublic()));
    EXPECT_EQ(id, Read(publicKey, CKA_ID));
    EXPECT_EQ(2048U, publicKey.GetULong(CKA_MODULUS_BITS));
}

TEST(ObjectFiller, TheIdentifierOfACertificateFollowsItsAlgorithm)
{
    const COpenssl openssl;
    CCardlessToken token;
    const CP11Object& first = *token.GetObject(token.Add(Certificate(MakeVersion1Certificate(openssl))));
    const std::string keyInfo = openssl.Run("pkey -in key -pubout -outform DER");
    // The last 65 bytes of the encoded key are an uncompressed curve point, 1 + 32 + 32 bytes; the
    // identifier is the hash of the point alone, not of the structure around it.
    EXPECT_EQ(Sha1(openssl, Bytes(keyInfo.end() - 65, keyInfo.end())), Read(first, CKA_ID));
    // A version 1 certificate has no extensions, so there is no subject key identifier to take
    // over.
    EXPECT_EQ("", Read(first, CKA_HASH_OF_SUBJECT_PUBLIC_KEY));

    const CP11Object& unknown = *token.GetObject(token.Add(Certificate(MakeCertificate(openssl, "", "ed25519"))));
    // An algorithm without a rule for the identifier leaves CKA_ID empty but must not keep the
    // other fields from being filled.
    EXPECT_EQ("", Read(unknown, CKA_ID));
    EXPECT_NE("", Read(unknown, CKA_SUBJECT));
}

TEST(ObjectFiller, WhatTheApplicationGaveStays)
{
    const COpenssl openssl;
    const Attrs certificate = Certificate(MakeCertificate(openssl, ""));
    const struct
    {
        Attrs object;
        CK_ATTRIBUTE_TYPE type;
    } rows[] = {{certificate, CKA_ID}, {certificate, CKA_SUBJECT}, {certificate, CKA_CHECK_VALUE},
                {RsaPublic(), CKA_ID}, {RsaPrivate(), CKA_ID},     {Aes(), CKA_CHECK_VALUE}};
    CCardlessToken token;
    // "3000" cannot be a computed value here: an identifier would have 40 hex digits and a check
    // value six.
    for (const auto& row : rows)
        EXPECT_EQ("3000", Read(*token.GetObject(token.Add(row.object + Attrs{{row.type, Bytes{0x30, 0}}})), row.type));
}

TEST(ObjectFiller, ASecretKeyGetsItsLengthAndCheckValue)
{
    CCardlessToken token;
    const CP11Object& aes = *token.GetObject(token.Add(Aes()));
    EXPECT_EQ(16U, aes.GetULong(CKA_VALUE_LEN));
    // Three bytes as for a certificate, but computed with the key instead of by SHA-1 over the
    // value. The expected digits belong to the key in Aes() and change with it.
    EXPECT_EQ("C6A13B", Read(aes, CKA_CHECK_VALUE));
    const CP11Object& des = *token.GetObject(token.Add(Secret(CKK_DES, FromHexText("0123456789ABCDEF"))));
    EXPECT_EQ("D5D44F", Read(des, CKA_CHECK_VALUE));
}
