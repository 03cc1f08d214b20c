/// Objects as they stand in card files.
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "pkcs11/objects/template.h"
#include "tests/crypto/der_text.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

namespace {

const char* const kDataObject = "A03D 0101FF 3138 30060201010101FF 3006020102010100 3007020201700101FF 30050201030400 "
                                "30050201100400 3006020112020100 300702011104020102";

template <typename Object>
std::unique_ptr<CP11Object> Make()
{
    return std::make_unique<Object>();
}
using Maker = std::unique_ptr<CP11Object> (*)();
constexpr Maker kStored[] = {Make<CP11DataObject>,    Make<CP11X509Certificate>, Make<CP11RSAPublicKey>,
                             Make<CP11RSAPrivateKey>, Make<CP11ECCPublicKey>,    Make<CP11ECCPrivateKey>};

/// Gives every attribute that takes one a value.
void Fill(CP11Object& object)
{
    for (const CAttribute* attribute : object.GetAttributes()) {
        if (attribute->GetId() == CKA_KEY_GEN_MECHANISM || attribute->GetId() == CKA_CLASS)
            continue;
        for (const char* value : {"3000", "01", "0400000000000000"})
            if (Write(object, attribute->GetId(), value, P11_SET_INTERNAL) == CKR_OK)
                break;
    }
}

} // namespace

TEST(ObjectEncoding, WritesADataObject)
{
    CP11DataObject object;
    object.SetBool(CKA_TOKEN, CK_TRUE);
    Write(object, CKA_VALUE, "0102");
    EXPECT_EQ(Plain(kDataObject), ToHex(object.Encode().get()));

    CP11DataObject copy;
    copy.Decode(ParseHex(kDataObject).get());
    EXPECT_EQ("0102", Read(copy, CKA_VALUE));
    EXPECT_EQ(Number(0), Read(copy, CKA_OBJECT_ID));
    EXPECT_EQ(Plain(kDataObject), ToHex(copy.Encode().get()));
}

TEST(ObjectEncoding, ComesBackWhole)
{
    for (Maker make : kStored)
        for (bool full : {false, true}) {
            const std::unique_ptr<CP11Object> object = make();
            SCOPED_TRACE(testing::Message() << object->GetULong(CKA_CLASS) << (full ? " full" : " new"));
            if (full)
                Fill(*object);
            object->SetBool(CKA_TOKEN, CK_FALSE);
            const std::string der = ToHex(object->Encode().get());
            const std::unique_ptr<CP11Object> copy = make();
            copy->Decode(ParseHex(der.c_str()).get());
            EXPECT_EQ(der, ToHex(copy->Encode().get()));
            for (const CAttribute* attribute : object->GetAttributes()) {
                const CK_ATTRIBUTE_TYPE type = attribute->GetId();
                if ((type & CKA_VENDOR_DEFINED) || type == CKA_OBJECT_ID) // not stored; not stored as bytes
                    continue;
                EXPECT_EQ(Read(*object, type), Read(*copy, type)) << attribute->GetName();
            }
        }
}

TEST(ObjectEncoding, LeavesOutWhatTheCardHas)
{
    const struct
    {
        Maker make;
        std::vector<CK_ATTRIBUTE_TYPE> omitted;
    } rows[] = {
        {Make<CP11DataObject>, {}},
        {Make<CP11X509Certificate>, {CKA_VALUE}},
        {Make<CP11RSAPublicKey>, {CKA_MODULUS, CKA_MODULUS_BITS, CKA_PUBLIC_EXPONENT}},
        {Make<CP11RSAPrivateKey>,
         {CKA_ALWAYS_AUTHENTICATE, CKA_MODULUS, CKA_PUBLIC_EXPONENT, CKA_PRIVATE_EXPONENT, CKA_PRIME_1, CKA_PRIME_2,
          CKA_EXPONENT_1, CKA_EXPONENT_2, CKA_COEFFICIENT}},
        {Make<CP11ECCPublicKey>, {CKA_EC_PARAMS, CKA_EC_POINT}},
        {Make<CP11ECCPrivateKey>, {CKA_ALWAYS_AUTHENTICATE, CKA_EC_PARAMS, CKA_VALUE}},
    };
    for (const auto& row : rows) {
        const std::unique_ptr<CP11Object> object = row.make();
        object->SetBool(CKA_TOKEN, CK_TRUE);
        CP11Template stored;
        object->DecodeToTemplate(object->Encode().get(), &stored);
        std::vector<CK_ATTRIBUTE_TYPE> omitted;
        for (const CAttribute* attribute : object->GetAttributes()) {
            const CK_ATTRIBUTE_TYPE type = attribute->GetId();
            if (type != CKA_CLASS && !(type & CKA_VENDOR_DEFINED) && !stored.FindAttribute(type))
                omitted.push_back(type);
        }
        EXPECT_EQ(row.omitted, omitted) << "class " << object->GetULong(CKA_CLASS);
    }
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, GetCode([] { CP11SecretKey().Encode(); }));
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, GetCode([] { CP11Certificate().Encode(); }));
}

TEST(ObjectEncoding, ReadsVisibilityFirstAndWritesNothingUnknown)
{
    CP11DataObject object;
    object.Decode(ParseHex("A003010100").get());
    EXPECT_TRUE(object.GetBool(CKA_HIDDEN));

    const struct
    {
        const char* der;
        CK_RV code;
    } rows[] = {
        {"A1030101FF", CKR_DATA_INVALID},                                                 // a certificate
        {"A0020100", CKR_DATA_INVALID},                                                   // no visibility
        {"A0050101FF3000", CKR_DATA_INVALID},                                             // no SET
        {"A0150101FF3110 3006020103040161 3006020123040161", CKR_ATTRIBUTE_TYPE_INVALID}, // a foreign type
        {"A0120101FF310D 3006020103040161 3003020111", CKR_DATA_INVALID},                 // no value
        {"A00D0101FF3108 3006020100020100", CKR_ATTRIBUTE_READ_ONLY},                     // the class
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.der);
        const asn_node_ptr element = ParseHex(row.der);
        ASSERT_NE(nullptr, element);
        EXPECT_EQ(row.code, GetCode([&] { object.Decode(element.get()); }));
        EXPECT_EQ("", Read(object, CKA_LABEL));
    }
}

TEST(ObjectEncoding, SurvivesDamagedFiles)
{
    for (Maker make : kStored) {
        const std::unique_ptr<CP11Object> object = make();
        const std::vector<uint8_t> der = ToDer(object->Encode().get());
        for (size_t i = 0; i < der.size(); ++i)
            for (int change : {0x01, 0x20, 0x80, 0xFF}) {
                std::vector<uint8_t> damaged = der;
                damaged[i] ^= change;
                GetCode([&] { object->Decode(CP11Object::ParseEncoded(damaged.data(), damaged.size()).get()); });
            }
    }
}
