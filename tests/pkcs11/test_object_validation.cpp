/// What objects refuse once a template was applied.
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace {

struct value
{
    CK_ATTRIBUTE_TYPE type;
    const char* hex;
};

/// The code of the check of a new object that got these values from the token.
template <typename Object>
CK_RV Validate(EP11SetMode mode, std::initializer_list<value> values)
{
    Object object;
    for (const value& given : values)
        EXPECT_EQ(CKR_OK,
                  Write(object, given.type, given.hex, given.type == CKA_CLASS ? P11_SET_CREATE : P11_SET_INTERNAL));
    return GetCode([&] { object.Validate(mode); });
}

const char* const kOne = "0100000000000000";
const char* const kZero = "0000000000000000";
constexpr value kPrivateComponents[] = {
    {CKA_MODULUS, "01"}, {CKA_PUBLIC_EXPONENT, "01"}, {CKA_PRIVATE_EXPONENT, "01"}, {CKA_PRIME_1, "01"},
    {CKA_PRIME_2, "01"}, {CKA_EXPONENT_1, "01"},      {CKA_EXPONENT_2, "01"},       {CKA_COEFFICIENT, "01"},
};

} // namespace

TEST(ObjectValidation, ChecksDataAndCertificates)
{
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11Object>(P11_SET_CREATE, {}));
    EXPECT_EQ(CKR_OK, Validate<CP11DataObject>(P11_SET_CREATE, {}));
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, Validate<CP11DataObject>(P11_SET_CREATE, {{CKA_CLASS, kOne}}));
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11Certificate>(P11_SET_CREATE, {}));
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11X509Certificate>(P11_SET_CREATE, {}));
    EXPECT_EQ(CKR_OK, Validate<CP11X509Certificate>(P11_SET_CREATE, {{CKA_VALUE, "3000"}}));
    for (CK_ATTRIBUTE_TYPE type : {CKA_CERTIFICATE_CATEGORY, CKA_JAVA_MIDP_SECURITY_DOMAIN})
        EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT,
                  Validate<CP11X509Certificate>(P11_SET_CREATE, {{CKA_VALUE, "3000"}, {type, "0400000000000000"}}));
}

TEST(ObjectValidation, ChecksPublicKeys)
{
    const value modulus = {CKA_MODULUS, "01"};
    const value noBits = {CKA_MODULUS_BITS, kZero};
    const value bits = {CKA_MODULUS_BITS, "0008000000000000"};
    const value exponent = {CKA_PUBLIC_EXPONENT, "010001"};
    const struct
    {
        EP11SetMode mode;
        std::initializer_list<value> values;
        CK_RV code;
    } rows[] = {
        {P11_SET_CREATE, {modulus, noBits, exponent}, CKR_OK},
        {P11_SET_CREATE, {modulus, bits, exponent}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_CREATE, {modulus, noBits}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_CREATE, {exponent}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_GENERATE, {bits, exponent}, CKR_OK},
        {P11_SET_GENERATE, {exponent}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_GENERATE, {modulus, bits}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_COPY, {}, CKR_OK},
        {P11_SET_COPY, {{CKA_KEY_TYPE, kOne}}, CKR_TEMPLATE_INCONSISTENT},
        {P11_SET_COPY, {{CKA_KEY_GEN_MECHANISM, kZero}}, CKR_ATTRIBUTE_VALUE_INVALID},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EXPECT_EQ(row.code, Validate<CP11RSAPublicKey>(row.mode, row.values));
    }

    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11ECCPublicKey>(P11_SET_GENERATE, {}));
    EXPECT_EQ(CKR_OK, Validate<CP11ECCPublicKey>(P11_SET_GENERATE, {{CKA_EC_PARAMS, "0500"}}));
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11ECCPublicKey>(P11_SET_CREATE, {{CKA_EC_PARAMS, "0500"}}));
    EXPECT_EQ(CKR_KEY_TYPE_INCONSISTENT, Validate<CP11PublicKey>(P11_SET_CREATE, {}));
}

TEST(ObjectValidation, WantsAllOrNothingOfAPrivateKey)
{
    CP11RSAPrivateKey key;
    EXPECT_EQ(CKR_OK, GetCode([&] { key.Validate(P11_SET_GENERATE); }));
    EXPECT_TRUE(key.GetBool(CKA_ALWAYS_SENSITIVE));
    for (const value& component : kPrivateComponents) {
        EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, GetCode([&] { key.Validate(P11_SET_CREATE); }));
        EXPECT_EQ(CKR_OK, Write(key, component.type, component.hex));
        EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, GetCode([&] { key.Validate(P11_SET_GENERATE); }));
    }
    EXPECT_EQ(CKR_OK, GetCode([&] { key.Validate(P11_SET_CREATE); }));
    EXPECT_FALSE(key.GetBool(CKA_ALWAYS_SENSITIVE));

    key.SetBool(CKA_SENSITIVE, CK_FALSE);
    EXPECT_EQ(CKR_OK, GetCode([&] { key.Validate(P11_SET_COPY); }));
    key.SetBool(CKA_TOKEN, CK_TRUE);
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, GetCode([&] { key.Validate(P11_SET_COPY); }));

    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11ECCPrivateKey>(P11_SET_GENERATE, {{CKA_EC_PARAMS, "0500"}}));
    EXPECT_EQ(CKR_OK, Validate<CP11ECCPrivateKey>(P11_SET_CREATE, {{CKA_EC_PARAMS, "0500"}, {CKA_VALUE, "01"}}));
}

TEST(ObjectValidation, WantsValueOrLengthOfASecretKey)
{
    const value aes = {CKA_KEY_TYPE, "1F00000000000000"};
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11SecretKey>(P11_SET_CREATE, {aes}));
    EXPECT_EQ(CKR_OK, Validate<CP11SecretKey>(P11_SET_CREATE, {aes, {CKA_VALUE, "01"}}));
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID,
              Validate<CP11SecretKey>(P11_SET_CREATE, {aes, {CKA_VALUE, "01"}, {CKA_LOCAL, "01"}}));
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT, Validate<CP11SecretKey>(P11_SET_GENERATE, {aes}));
    EXPECT_EQ(CKR_OK, Validate<CP11SecretKey>(P11_SET_GENERATE, {aes, {CKA_VALUE_LEN, "1000000000000000"}}));
}
