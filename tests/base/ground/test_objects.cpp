/// Where names, objects, slots and sessions differ in the older generation.
#include "base/framework/const_names.h"
#include "base/ground/trace_sink.h"
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "reader/channel.h"
#include "tests/common/temporary_folder.h"
#include "tests/crypto/der_text.h"
#include "tests/pkcs11/bare_token.h"
#include "tests/pkcs11/object_helpers.h"

#include <gmock/gmock.h>

namespace {

/// Its numbers are nonsense, but short enough to read. The second prime lacks a leading zero.
struct small_key : CP11RSAPrivateKey
{
    small_key()
    {
        const std::pair<CK_ATTRIBUTE_TYPE, const char*> numbers[] = {
            {CKA_MODULUS, "A1A2A3A4"},
            {CKA_PUBLIC_EXPONENT, "030201"},
            {CKA_PRIVATE_EXPONENT, "D1D2D3"},
            {CKA_PRIME_1, "1112"},
            {CKA_PRIME_2, "22"},
            {CKA_EXPONENT_1, "3132"},
            {CKA_EXPONENT_2, "4142"},
            {CKA_COEFFICIENT, "5152"},
        };
        for (const auto& [type, value] : numbers)
            Write(*this, type, value);
    }

    std::string GetBlobText() const
    {
        std::vector<uint8_t> blob(GetKeyBlob(nullptr), 0xEE);
        EXPECT_EQ(blob.size(), GetKeyBlob(blob.data()));
        return ToHexText(blob.data(), blob.size());
    }
};

} // namespace

TEST(OlderNames, TakeTheVendorRowForBit31AndKnowTheFormerNamesOfEllipticCurves)
{
    EXPECT_STREQ("CKR_VENDOR_DEFINED", GetCKRName(0x80000001));
    EXPECT_STREQ("CKA_VENDOR_DEFINED", GetCKAName(0x80001042));
    EXPECT_STREQ("CKO_VENDOR_DEFINED", GetCKOName(~0UL));
    EXPECT_STREQ("CKC_WTLS", GetCKCName(2));
    EXPECT_EQ(nullptr, GetCKRName(4));
    EXPECT_EQ(nullptr, GetCKAName(0x100000001));
    EXPECT_STREQ("CKK_ECDSA", GetCKKName(3));
    EXPECT_STREQ("CKA_ECDSA_PARAMS", GetCKAName(0x180));
    EXPECT_STREQ("CKM_ECDSA_KEY_PAIR_GEN", GetCKMName(0x1040));
    EXPECT_EQ(P11_KIND_NONE, GetCKAValueKind(0x80000001));
}

TEST(OlderTemplate, KeepsIdentifiersCountersAndWrapTemplatesAsBytes)
{
    uint8_t value[] = {0x06, 0x01, 0x2A};
    const CK_ATTRIBUTE given[] = {
        {CKA_OBJECT_ID, value, 3}, {CKA_OTP_COUNTER, value, 1}, {CKA_WRAP_TEMPLATE, nullptr, 0}};
    const asn_node_ptr stored = CP11Template(given, 3).Encode();
    EXPECT_EQ(Plain("311D 3008 020112 0403 06012A 3007 0202022E 040106 3008 020440000211 0400"), ToHex(stored.get()));

    CP11Template read;
    read.Decode(stored.get());
    EXPECT_EQ("06012A", Read(read, CKA_OBJECT_ID));

    const CK_ATTRIBUTE_TYPE types[] = {CKA_OBJECT_ID, CKA_LABEL, CKA_OTP_COUNTER};
    EXPECT_EQ(4u, read.GetAttributesSize(types, 3));
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, GetCode([&] { read.GetAttributesSize(types, 0); }));
}

TEST(OlderPrivateKey, IsAlwaysSensitiveAndHasNoProofOfOrigin)
{
    small_key key;
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, Write(key, CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, "01", P11_SET_INTERNAL));
    EXPECT_EQ(CKR_OK, GetCode([&] { key.Validate(P11_SET_CREATE); }));
    key.SetBool(CKA_SENSITIVE, CK_FALSE);
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, GetCode([&] { key.Validate(P11_SET_CREATE); }));
}

TEST(OlderContainer, StoresItsKeyWithoutTheNumbersAndRefusesAKeyLink)
{
    small_key key;
    key.SetBool(CKA_TOKEN, CK_TRUE);
    key.SetBool(CKA_ALWAYS_AUTHENTICATE, CK_TRUE);
    CP11Container container(nullptr, &key);
    container.SetULong(CKA_CONTAINER_TYPE, CKCT_EXCHANGE);
    const asn_node_ptr stored = container.Encode();
    EXPECT_EQ(Plain("B581DB A381D8 0101FF 3181D2"
                    "3006 020101 0101FF  3006 020102 010100  3007 02020170 0101FF  3005 020103 0400"
                    "3007 02020100 020100  3006 02020102 0400  3006 02020110 0400  3006 02020111 0400"
                    "3007 0202010C 010100  3007 02020163 010100  3007 02020166 0201FF  3008 020440000600 3100"
                    "3006 02020101 0400  3007 02020103 0101FF  3007 02020105 0101FF  3007 02020108 0101FF"
                    "3007 02020109 0101FF  3007 02020107 010100  3007 02020162 010100  3007 02020165 0101FF"
                    "3007 02020164 0101FF  3007 02020210 010100  3007 02020202 0101FF  3008 020440000212 0400"),
              ToHex(stored.get()));

    CP11RSAPrivateKey read;
    container.SetPrivateKey(&read);
    container.Decode(stored.get());
    EXPECT_TRUE(read.GetBool(CKA_ALWAYS_AUTHENTICATE));

    const uint8_t linked[] = {0xB5, 0x02, 0x31, 0x00};
    EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { container.Decode(CP11Object::ParseEncoded(linked, 4).get()); }));
}

TEST(KeyBlob, HasEveryNumberReversedAtTheStartOfItsField)
{
    small_key key;
    EXPECT_EQ(Plain("07020000 00A40000 52534132 20000000 01020300 A4A3A2A1 1211 2200 3231 4241 5251 D3D2D100"),
              key.GetBlobText());
    Write(key, CKA_MODULUS, "A1A2A3A4A5");
    EXPECT_EQ(Plain("28000000 01020300 A5A4A3A2A1 1211 2200 3231 4241 5251 D3D2D10000 0000"),
              key.GetBlobText().substr(24));
}

TEST(KeyBlob, TellsWhatTheKeyIsFor)
{
    const struct
    {
        CK_BBOOL decrypt, unwrap, sign;
        const char* algorithm;
    } rows[] = {{1, 0, 0, "00A40000"}, {0, 1, 1, "00A40000"}, {0, 0, 1, "00240000"}, {0, 0, 0, "00000000"}};
    for (const auto& row : rows) {
        small_key key;
        key.SetBool(CKA_DECRYPT, row.decrypt);
        key.SetBool(CKA_UNWRAP, row.unwrap);
        key.SetBool(CKA_SIGN, row.sign);
        EXPECT_EQ(row.algorithm, key.GetBlobText().substr(8, 8));
    }
}

TEST(KeyBlob, StaysUnwrittenWhenANumberIsTooLongForItsField)
{
    const std::pair<CK_ATTRIBUTE_TYPE, const char*> rows[] = {
        {CKA_PUBLIC_EXPONENT, "0100000001"}, {CKA_PRIME_1, "010203"}, {CKA_PRIVATE_EXPONENT, "0102030405"}};
    for (const auto& [type, value] : rows) {
        small_key key;
        Write(key, type, value);
        const std::vector<uint8_t> untouched(key.GetKeyBlob(nullptr), 0xEE);
        std::vector<uint8_t> blob = untouched;
        EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { key.GetKeyBlob(blob.data()); })) << GetCKAName(type);
        EXPECT_EQ(untouched, blob);
    }
}

TEST(OlderToken, RefusesTheOfficerBesideAReadOnlySession)
{
    CBareToken token;
    token.Open(CKF_SERIAL_SESSION, 1);
    EXPECT_EQ(CKR_SESSION_READ_ONLY, GetCode([&] { token.updateSessionsState(CKU_SO); }));
}

TEST(OlderSession, DumpsAValueThatKeyGenerationCannotStoreOneStepDeeper)
{
    std::unique_ptr<CP11Object> publicKey = std::make_unique<CP11RSAPublicKey>();
    publicKey->SetULong(CKA_MODULUS_BITS, 1024);
    std::unique_ptr<CP11Object> privateKey = std::make_unique<CP11PrivateKey>(); // It has no room for a modulus.
    privateKey->SetULong(CKA_KEY_TYPE, CKK_RSA);
    CP11Session session(nullptr, 1);

    const CTemporaryFolder folder;
    OpenTraceLog("(0,0x40,0)file:" + folder.GetPath("log"));
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, GetCode([&] { session.GenerateKeyPair(publicKey, privateKey, 1, 2); }));
    CloseTraceLog();
    EXPECT_THAT(folder.Read("log"), testing::HasSubstr("[]     Bad attribute value [ CKA_MODULUS ] :\n"
                                                       "[]       0000 "));
}

TEST(OlderSlot, CutsALongFirstWordOfTheReadersNameAndDropsAVeryLongOne)
{
    struct named_channel : CChannel
    {
        named_channel() : CChannel(CHANNEL_TYPE_PCSC, "PCSC") {}
    } channel;
    CP11Slot slot(&channel);
    for (const auto& [length, shown] : {std::pair{63, 'x'}, std::pair{64, ' '}}) {
        slot.SetString(SLOT_A_NAME, (std::string(length, 'x') + " 00").c_str());
        CK_SLOT_INFO info;
        slot.GetInfo(&info);
        EXPECT_EQ(std::string(32, shown), std::string(info.manufacturerID, info.manufacturerID + 32));
    }
}
