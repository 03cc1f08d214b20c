/// Who may write which attribute, with which values.
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

namespace {

template <typename Object>
std::unique_ptr<CP11Object> Make()
{
    return std::make_unique<Object>();
}

constexpr EP11SetMode kModes[] = {P11_SET_CREATE, P11_SET_COPY, P11_SET_GENERATE, P11_SET_MODIFY, P11_SET_INTERNAL};

} // namespace

TEST(ObjectRules, LetOnlySomeWritersChangeAnAttribute)
{
    const char* flag = "01";
    const char* number = "0500000000000000";
    const struct
    {
        std::unique_ptr<CP11Object> (*make)();
        CK_ATTRIBUTE_TYPE type;
        const char* value;
        const char* writers; // create, copy, generate, modify, token
    } rows[] = {
        {Make<CP11Object>, CKA_CLASS, number, "CcG--"},
        {Make<CP11Object>, CKA_HIDDEN, flag, "CcGMT"},
        {Make<CP11DataObject>, CKA_TOKEN, flag, "CcG-T"},
        {Make<CP11DataObject>, CKA_LABEL, "61", "CcGMT"},
        {Make<CP11DataObject>, CKA_VALUE, "61", "CcGMT"},
        {Make<CP11X509Certificate>, CKA_VALUE, "3000", "C---T"},
        {Make<CP11X509Certificate>, CKA_SUBJECT, "3000", "C---T"},
        {Make<CP11X509Certificate>, CKA_SERIAL_NUMBER, "02", "C---T"},
        {Make<CP11X509Certificate>, CKA_CERTIFICATE_CATEGORY, number, "C---T"},
        {Make<CP11X509Certificate>, CKA_TRUSTED, flag, "CcGMT"},
        {Make<CP11X509Certificate>, CKA_ID, "61", "CcGMT"},
        {Make<CP11RSAPublicKey>, CKA_KEY_TYPE, number, "C-G-T"},
        {Make<CP11RSAPublicKey>, CKA_LOCAL, flag, "C---T"},
        {Make<CP11RSAPublicKey>, CKA_KEY_GEN_MECHANISM, number, "----T"},
        {Make<CP11RSAPublicKey>, CKA_VERIFY, flag, "C-G-T"},
        {Make<CP11RSAPublicKey>, CKA_MODULUS, "61", "C---T"},
        {Make<CP11RSAPublicKey>, CKA_MODULUS_BITS, number, "C-G-T"},
        {Make<CP11RSAPublicKey>, CKA_PUBLIC_EXPONENT, "03", "C-G-T"},
        {Make<CP11RSAPrivateKey>, CKA_PUBLIC_EXPONENT, "03", "C---T"},
        {Make<CP11RSAPrivateKey>, CKA_PRIME_1, "03", "C---T"},
        {Make<CP11RSAPrivateKey>, CKA_SENSITIVE, flag, "C-G-T"},
        {Make<CP11RSAPrivateKey>, CKA_ALWAYS_SENSITIVE, flag, "----T"},
        {Make<CP11RSAPrivateKey>, CKA_NEVER_EXTRACTABLE, flag, "----T"},
        {Make<CP11RSAPrivateKey>, CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, "61", "----T"},
        {Make<CP11RSAPrivateKey>, CKA_START_DATE, "3230323630313031", "CcGMT"},
        {Make<CP11ECCPublicKey>, CKA_EC_PARAMS, "0500", "C-G-T"},
        {Make<CP11ECCPublicKey>, CKA_EC_POINT, "0400", "C---T"},
        {Make<CP11ECCPrivateKey>, CKA_VALUE, "61", "C---T"},
        {Make<CP11SecretKey>, CKA_VALUE, "61", "C---T"},
        {Make<CP11SecretKey>, CKA_VALUE_LEN, number, "C-G-T"},
        {Make<CP11SecretKey>, CKA_EXTRACTABLE, flag, "C-G-T"},
    };
    for (const auto& row : rows)
        for (size_t i = 0; i < std::size(kModes); ++i) {
            const std::unique_ptr<CP11Object> object = row.make(); // untouched by earlier modes
            SCOPED_TRACE(testing::Message() << "class " << object->GetULong(CKA_CLASS) << ", type 0x" << std::hex
                                            << row.type << ", mode " << kModes[i]);
            EXPECT_EQ(row.writers[i] == '-' ? CKR_ATTRIBUTE_READ_ONLY : CKR_OK,
                      Write(*object, row.type, row.value, kModes[i]));
        }
}

TEST(ObjectRules, CheckAndKeepValues)
{
    const char* der = "06082A8648CE3D030107";
    const struct
    {
        std::unique_ptr<CP11Object> (*make)();
        CK_ATTRIBUTE_TYPE type;
        const char* value;
        CK_RV code;
        const char* held;
    } rows[] = {
        {Make<CP11Object>, CKA_USER_FLAGS, "01020304", CKR_ATTRIBUTE_VALUE_INVALID, "0000000000000000"},
        {Make<CP11Object>, CKA_LABEL, "61", CKR_ATTRIBUTE_TYPE_INVALID, ""},
        {Make<CP11DataObject>, CKA_TOKEN, "0100", CKR_ATTRIBUTE_VALUE_INVALID, "00"},
        {Make<CP11DataObject>, CKA_LABEL, "610062", CKR_OK, "610062"},
        {Make<CP11DataObject>, CKA_OBJECT_ID, "06032A0304", CKR_OK, "06032A0304"},
        {Make<CP11DataObject>, CKA_OBJECT_ID, "2A0304", CKR_ATTRIBUTE_VALUE_INVALID, ""},
        {Make<CP11X509Certificate>, CKA_SUBJECT, "300501", CKR_ATTRIBUTE_VALUE_INVALID, ""},
        {Make<CP11X509Certificate>, CKA_SERIAL_NUMBER, "020105", CKR_OK, "020105"},
        {Make<CP11X509Certificate>, CKA_SERIAL_NUMBER, "9C1F", CKR_OK, "0203009C1F"},
        {Make<CP11X509Certificate>, CKA_SERIAL_NUMBER, "5A", CKR_OK, "02015A"},
        {Make<CP11X509Certificate>, CKA_START_DATE, "323032363031", CKR_ATTRIBUTE_VALUE_INVALID, ""},
        {Make<CP11RSAPublicKey>, CKA_WRAP_TEMPLATE, "0102", CKR_OK, ""},
        {Make<CP11RSAPublicKey>, CKA_ALLOWED_MECHANISMS, "010203040506070809", CKR_ATTRIBUTE_VALUE_INVALID, ""},
        {Make<CP11RSAPrivateKey>, CKA_MODULUS_BITS, "0000000000000000", CKR_ATTRIBUTE_TYPE_INVALID, ""},
        {Make<CP11ECCPrivateKey>, CKA_EC_POINT, "0400", CKR_ATTRIBUTE_TYPE_INVALID, ""},
        {Make<CP11ECCPrivateKey>, CKA_EC_PARAMS, der, CKR_OK, der},
        {Make<CP11ECCPrivateKey>, CKA_EC_PARAMS, "06052A", CKR_ATTRIBUTE_VALUE_INVALID, ""},
        {Make<CP11ECCPrivateKey>, CKA_EC_PARAMS, "", CKR_OK, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "type 0x" << std::hex << row.type << " = " << row.value);
        const std::unique_ptr<CP11Object> object = row.make();
        EXPECT_EQ(row.code, Write(*object, row.type, row.value));
        EXPECT_EQ(row.held, Read(*object, row.type));
    }

    uint8_t byte = 0;
    const CK_ATTRIBUTE inconsistent[] = {
        {CKA_LABEL, &byte, 0}, {CKA_LABEL, nullptr, 1}, {CKA_LABEL, &byte, CK_UNAVAILABLE_INFORMATION}};
    CP11DataObject object;
    for (const CK_ATTRIBUTE& attribute : inconsistent)
        EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, GetCode([&] { object.SetAttribute(&attribute, P11_SET_INTERNAL); }));
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, GetCode([&] { object.SetAttribute(nullptr, P11_SET_INTERNAL); }));
}

TEST(ObjectRules, LetApplicationsSetADateOnlyOnce)
{
    CP11RSAPublicKey key;
    EXPECT_EQ(CKR_OK, Write(key, CKA_END_DATE, "3230323630313031", P11_SET_MODIFY));
    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, Write(key, CKA_END_DATE, "3230323730313031", P11_SET_MODIFY));
    EXPECT_EQ(CKR_OK, Write(key, CKA_END_DATE, "3230323730313031", P11_SET_INTERNAL));
}

TEST(ObjectRules, RememberThatAKeyWasReadable)
{
    for (auto make : {Make<CP11RSAPrivateKey>, Make<CP11SecretKey>}) {
        const std::unique_ptr<CP11Object> key = make();
        Write(*key, CKA_NEVER_EXTRACTABLE, "01", P11_SET_INTERNAL);
        key->SetBool(CKA_SENSITIVE, CK_TRUE);
        key->SetBool(CKA_EXTRACTABLE, CK_FALSE);
        EXPECT_TRUE(key->GetBool(CKA_ALWAYS_SENSITIVE) && key->GetBool(CKA_NEVER_EXTRACTABLE));

        key->SetBool(CKA_SENSITIVE, CK_FALSE);
        key->SetBool(CKA_EXTRACTABLE, CK_TRUE);
        key->SetBool(CKA_SENSITIVE, CK_TRUE);
        key->SetBool(CKA_EXTRACTABLE, CK_FALSE);
        EXPECT_FALSE(key->GetBool(CKA_ALWAYS_SENSITIVE) || key->GetBool(CKA_NEVER_EXTRACTABLE));
    }
}

TEST(ObjectRules, DeriveTheSizeOfAModulusThatTheTokenSets)
{
    CP11RSAPublicKey key;
    const std::string modulus(512, 'C');
    EXPECT_EQ(CKR_OK, Write(key, CKA_MODULUS, modulus.c_str()));
    EXPECT_EQ(0U, key.GetULong(CKA_MODULUS_BITS));
    EXPECT_EQ(CKR_OK, Write(key, CKA_MODULUS, modulus.c_str(), P11_SET_INTERNAL));
    EXPECT_EQ(2048U, key.GetULong(CKA_MODULUS_BITS));
}

TEST(ObjectRules, AllowOnlyListedMechanisms)
{
    CP11SecretKey key;
    EXPECT_FALSE(key.IsMechanismAllowed(CKM_RSA_PKCS));
    const CK_MECHANISM_TYPE list[] = {CKM_RSA_PKCS, CKM_SHA256_RSA_PKCS};
    key.SetBytes(CKA_ALLOWED_MECHANISMS, list, sizeof list);
    EXPECT_TRUE(key.IsMechanismAllowed(CKM_SHA256_RSA_PKCS));
    EXPECT_FALSE(key.IsMechanismAllowed(CKM_RSA_PKCS_KEY_PAIR_GEN));
}
