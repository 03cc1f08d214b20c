/// Reading, finding and logging objects.
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "pkcs11/objects/template.h"
#include "tests/pkcs11/object_helpers.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

namespace {

CK_RV Get(const CP11Object& object, CK_ATTRIBUTE_TYPE type)
{
    CK_ATTRIBUTE attribute = {type, nullptr, 0};
    return GetCode([&] { object.GetAttributeValue(&attribute); });
}

} // namespace

TEST(ObjectAccess, AnswersSizeAndValue)
{
    CP11DataObject object;
    object.SetString(CKA_LABEL, "label");
    char buffer[8] = {};
    CK_ATTRIBUTE attribute = {CKA_LABEL, nullptr, 0};
    object.GetAttributeValue(&attribute);
    EXPECT_EQ(5U, attribute.ulValueLen);

    attribute = {CKA_LABEL, buffer, sizeof buffer};
    object.GetAttributeValue(&attribute);
    EXPECT_EQ(5U, attribute.ulValueLen);
    EXPECT_STREQ("label", buffer);

    attribute = {CKA_LABEL, buffer, 3};
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, GetCode([&] { object.GetAttributeValue(&attribute); }));
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION, attribute.ulValueLen);
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, Get(object, CKA_MODULUS));
}

TEST(ObjectAccess, CopiesLiveOnTheirOwn)
{
    CP11DataObject object;
    object.SetHandle(5);
    object.SetString(CKA_LABEL, "old");
    CP11DataObject copy(object);
    copy.SetString(CKA_LABEL, "new");
    EXPECT_STREQ("old", object.GetString(CKA_LABEL));
    EXPECT_EQ(5U, copy.GetHandle());
}

TEST(ObjectAccess, KeepsSensitiveValues)
{
    CP11SecretKey secret;
    EXPECT_EQ(CKR_OK, Get(secret, CKA_VALUE)); // neither sensitive nor extractable
    secret.SetBool(CKA_SENSITIVE, CK_TRUE);
    EXPECT_EQ(CKR_ATTRIBUTE_SENSITIVE, Get(secret, CKA_VALUE));
    EXPECT_EQ(CKR_ATTRIBUTE_SENSITIVE, Get(CP11ECCPrivateKey(), CKA_VALUE));

    CP11RSAPrivateKey rsa;
    EXPECT_EQ(CKR_OK, Get(rsa, CKA_MODULUS));
    rsa.SetBool(CKA_SENSITIVE, CK_FALSE);
    EXPECT_EQ(CKR_ATTRIBUTE_SENSITIVE, Get(rsa, CKA_PRIME_1));
    rsa.SetBool(CKA_EXTRACTABLE, CK_TRUE);
    EXPECT_EQ(CKR_OK, Get(rsa, CKA_PRIME_1));
    rsa.SetBool(CKA_SENSITIVE, CK_TRUE);
    EXPECT_EQ(CKR_ATTRIBUTE_SENSITIVE, Get(rsa, CKA_COEFFICIENT));
}

TEST(ObjectAccess, MatchesEqualSizesAndBytes)
{
    CP11DataObject object;
    object.SetString(CKA_LABEL, "ab", 3); // with its NUL, as some applications write it
    char label[] = "ab";
    CK_ULONG objectClass = CKO_DATA;
    CK_ATTRIBUTE wanted[] = {{CKA_CLASS, &objectClass, 8}, {CKA_LABEL, label, 3}, {CKA_APPLICATION, label, 0}};
    const CP11Template attributes(wanted, 3);
    EXPECT_TRUE(object.MatchTemplate(&attributes));
    EXPECT_TRUE(object.MatchTemplate(nullptr));
    EXPECT_TRUE(object.MatchAttributes(wanted, 2));

    wanted[1].ulValueLen = 2;
    const CP11Template shorter(wanted, 2);
    EXPECT_FALSE(object.MatchTemplate(&shorter));
    EXPECT_FALSE(object.MatchAttribute(&wanted[1]));
    wanted[1].type = CKA_MODULUS;
    const CP11Template foreign(wanted, 2);
    EXPECT_FALSE(object.MatchTemplate(&foreign));
    EXPECT_FALSE(object.MatchAttributes(nullptr, 1));
}

TEST(ObjectAccess, DumpsNoValueWhoseLengthIsUnavailable)
{
    CP11DataObject object;
    char label[] = "ab";
    const CK_ATTRIBUTE wanted = {CKA_LABEL, label, CK_UNAVAILABLE_INFORMATION};
    CRecordingLog log;
    EXPECT_FALSE(object.MatchAttribute(&wanted));
    EXPECT_FALSE(object.MatchAttributes(&wanted, 1));
    EXPECT_EQ(std::string::npos, log.GetText().find("6162"));
}

TEST(ObjectAccess, CountsTheSizeOfItsClass)
{
    EXPECT_EQ(8U, CP11Object().GetSize());
    CP11RSAPublicKey key;
    const CK_ULONG empty = key.GetSize();
    EXPECT_EQ(8U + 3 + 8 + 2 + 4 + 8, empty); // class; storage; key type; key; public key; modulus bits
    Write(key, CKA_ID, "0102030405");
    Write(key, CKA_SUBJECT, "010203");
    Write(key, CKA_ALLOWED_MECHANISMS, "0100000000000000"); // does not count
    EXPECT_EQ(empty + 8, key.GetSize());
}

TEST(ObjectAccess, NeverLogsSecrets)
{
    CP11ECCPrivateKey key;
    Write(key, CKA_VALUE, "C0FFEE");
    uint8_t guess[] = {0xBE, 0xEF};
    const CK_ATTRIBUTE wanted = {CKA_VALUE, guess, sizeof guess};
    const CP11Template attributes(&wanted, 1);

    CRecordingLog log;
    key.DumpAttributes();
    EXPECT_FALSE(key.MatchTemplate(&attributes));
    EXPECT_EQ(CKR_DATA_INVALID, GetCode([] { CP11Object::ParseEncoded("\x30\xC0\xFF\xEE", 4); }));
    EXPECT_NE(std::string::npos, log.GetText().find("Attribute [ CKA_VALUE (0x00000011) ]\n ( hidden, 3 bytes )\n"));
    EXPECT_NE(std::string::npos, log.GetText().find("Attribute [ CKA_KEY_TYPE (0x00000100) ]\n CKK_EC\n"));
    EXPECT_EQ(std::string::npos, log.GetText().find("C0FFEE"));
    EXPECT_EQ(std::string::npos, log.GetText().find("BEEF"));
}

TEST(ObjectAccess, MakesThePublicKeyOfAPrivateKey)
{
    CP11RSAPrivateKey key;
    for (CK_ATTRIBUTE_TYPE type : {CKA_PRIVATE, CKA_HIDDEN, CKA_TOKEN, CKA_LOCAL})
        key.SetBool(type, CK_TRUE);
    key.SetBool(CKA_DECRYPT, CK_FALSE);
    key.SetString(CKA_LABEL, "mine");
    Write(key, CKA_MODULUS, "C1C2");
    Write(key, CKA_PRIME_1, "C3");
    const auto made = key.MakePublicKey();
    EXPECT_STREQ("mine", made->GetString(CKA_LABEL));
    EXPECT_EQ("C1C2", Read(*made, CKA_MODULUS));
    EXPECT_TRUE(made->GetBool(CKA_TOKEN) && made->GetBool(CKA_LOCAL) && made->GetBool(CKA_VERIFY));
    EXPECT_FALSE(made->GetBool(CKA_ENCRYPT) || made->GetBool(CKA_WRAP) || made->GetBool(CKA_PRIVATE) ||
                 made->GetBool(CKA_HIDDEN));
    EXPECT_EQ(0U, made->GetULong(CKA_MODULUS_BITS));

    CP11ECCPrivateKey curve;
    Write(curve, CKA_EC_PARAMS, "0500");
    Write(curve, CKA_VALUE, "01");
    EXPECT_EQ("0500", Read(*curve.MakePublicKey(), CKA_EC_PARAMS));
}
