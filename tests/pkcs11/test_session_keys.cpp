/*
 * Generates secret keys and key pairs in a session, then checks the attributes of the resulting
 * objects and whether the keys work in the crypto classes. A test fills key objects with template
 * attributes, hands them to the session together with handles, and looks them up in the token by
 * those handles. WriteKeyToCtx carries such an object into a cipher or signature context. The
 * remaining tests cover refusals: what stays with the caller, what the token holds afterwards and
 * what reaches the log.
 */
#include "crypto/aes_cmac.h"
#include "crypto/keys/ecc_key.h"
#include "crypto/keys/rsa_key.h"
#include "crypto/keys/symmetric_ciphers.h"
#include "pkcs11/api/const_tables.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "tests/pkcs11/bare_token.h"
#include "tests/pkcs11/object_helpers.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

namespace {

// DER of the object identifier 1.2.840.10045.3.1.7: tag 06, length 08, then eight bytes.
constexpr char kP256[] = "06082A8648CE3D030107";

class SessionKeys : public testing::Test
{
protected:
    SessionKeys() : session(token.Open(CKF_SERIAL_SESSION, 1)) {}

    // Sets only the type and the wanted length. The value is missing until GenerateKey makes it.
    static std::unique_ptr<CP11Object> MakeSecretKey(CK_KEY_TYPE type, CK_ULONG length)
    {
        auto key = std::make_unique<CP11SecretKey>();
        EXPECT_EQ(CKR_OK, Write(*key, CKA_KEY_TYPE, Number(type).c_str(), P11_SET_GENERATE));
        EXPECT_EQ(CKR_OK, Write(*key, CKA_VALUE_LEN, Number(length).c_str(), P11_SET_GENERATE));
        return key;
    }

    template <typename PublicKey, typename PrivateKey>
    void GeneratePair(CK_ATTRIBUTE_TYPE parameter, const char* hex, const char* publicId = "",
                      const char* privateId = "")
    {
        publicKey = std::make_unique<PublicKey>();
        privateKey = std::make_unique<PrivateKey>();
        EXPECT_EQ(CKR_OK, Write(*publicKey, CKA_ID, publicId, P11_SET_GENERATE));
        EXPECT_EQ(CKR_OK, Write(*privateKey, CKA_ID, privateId, P11_SET_GENERATE));
        EXPECT_EQ(CKR_OK, Write(*publicKey, parameter, hex, P11_SET_GENERATE));
        // The public object gets handle 1 and the private one handle 2; SignAndVerify and the
        // tests rely on these numbers.
        session->GenerateKeyPair(publicKey, privateKey, 1, 2);
    }

    /// What the private key object signs, the public key object verifies.
    template <typename Key>
    void SignAndVerify(uint64_t mechanism)
    {
        Key signer;
        Key verifier;
        CP11Session::WriteKeyToCtx(token.GetObject(2), &signer);
        CP11Session::WriteKeyToCtx(token.GetObject(1), &verifier);
        uint8_t message[32] = {1, 2, 3};
        signer.SetParam(KEY_P_MECHANISM, mechanism);
        ASSERT_TRUE(signer.Init(KEY_OP_SIGN) && signer.Process(message, sizeof message)) << signer.GetLastError();
        // The call with a null pointer gives only the size, so the vector is large enough when the
        // next call fills it.
        std::vector<uint8_t> signature(signer.GetOutput(nullptr));
        signer.GetOutput(signature.data());

        for (bool forged : {false, true}) {
            // The first round leaves the message alone. The second turns its first byte from 1
            // into 0, so the same signature must fail.
            message[0] ^= forged;
            verifier.SetParam(KEY_P_MECHANISM, mechanism);
            ASSERT_TRUE(verifier.Init(KEY_OP_VERIFY));
            EXPECT_EQ(!forged, verifier.Process(message, sizeof message, signature.data(), signature.size()));
        }
    }

    // Must stay declared before session: members are initialized in this order, and the
    // initializer of session calls token.Open.
    CBareToken token;
    CP11Session* session;
    std::unique_ptr<CP11Object> publicKey;
    std::unique_ptr<CP11Object> privateKey;
};

} // namespace

TEST_F(SessionKeys, GenerateSecretKeys)
{
    const struct
    {
        CK_KEY_TYPE type;
        CK_ULONG length;
        // Is 0 in the refused rows, which leave the loop before it is compared.
        CK_MECHANISM_TYPE generator;
        CK_RV code;
    } rows[] = {
        {CKK_AES, 16, CKM_AES_KEY_GEN, CKR_OK},
        {CKK_AES, 15, 0, CKR_KEY_SIZE_RANGE},
        {CKK_DES3, 24, CKM_DES3_KEY_GEN, CKR_OK},
        {CKK_CAMELLIA, 32, CKM_CAMELLIA_KEY_GEN, CKR_OK},
        {CKK_GENERIC_SECRET, 16, 0, CKR_KEY_TYPE_INCONSISTENT},
    };
    CK_OBJECT_HANDLE handle = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE(GetCkkName(row.type));
        std::unique_ptr<CP11Object> key = MakeSecretKey(row.type, row.length);
        // The handle rises in refused rows too, so the DES3 key gets 3 although handle 2 was not
        // taken up. The lookup below uses the same number.
        ASSERT_EQ(row.code, GetCode([&] { session->GenerateKey(key, ++handle); }));
        if (row.code != CKR_OK) {
            EXPECT_NE(nullptr, key) << "it stays the caller's";
            continue;
        }
        const CP11Object* made = token.GetObject(handle);
        CK_ULONG length = 0;
        made->GetBytes(CKA_VALUE, &length);
        EXPECT_EQ(row.length, length);
        EXPECT_EQ(row.generator, made->GetULong(CKA_KEY_GEN_MECHANISM));
    }
}

TEST_F(SessionKeys, HaveTheCheckValueOfABlockOfZeros)
{
    std::unique_ptr<CP11Object> key = MakeSecretKey(CKK_AES, 16);
    session->GenerateKey(key, 1);
    CAES cipher;
    CP11Session::WriteKeyToCtx(token.GetObject(1), &cipher);
    uint8_t block[16] = {};
    uint64_t length = sizeof block;
    cipher.SetParam(SYM_P_MODE, SYM_MODE_ECB);
    // The zero block is encrypted in place, so its first three bytes are afterwards the expected
    // check value.
    ASSERT_TRUE(cipher.Init(SYM_DIR_ENCRYPT) && cipher.Process(block, sizeof block, block, &length));
    EXPECT_EQ(ToHexText(block, 3), Read(*token.GetObject(1), CKA_CHECK_VALUE));
}

TEST_F(SessionKeys, GenerateRsaPairsThatSign)
{
    GeneratePair<CP11RSAPublicKey, CP11RSAPrivateKey>(CKA_MODULUS_BITS, Number(1024).c_str());
    // The test sets no exponent, so 65537 (hex 010001) comes from the generation itself.
    EXPECT_EQ("010001", Read(*token.GetObject(1), CKA_PUBLIC_EXPONENT));
    EXPECT_EQ(Read(*token.GetObject(1), CKA_MODULUS), Read(*token.GetObject(2), CKA_MODULUS));
    SignAndVerify<CRSA>(KEY_MECH_RSA_PKCS1 | DIGEST_SHA256);
}

TEST_F(SessionKeys, GenerateEccPairsThatSign)
{
    GeneratePair<CP11ECCPublicKey, CP11ECCPrivateKey>(CKA_EC_PARAMS, kP256);
    const std::string point = Read(*token.GetObject(1), CKA_EC_POINT);
    // 04 is the OCTET STRING tag, 41 the length 65, and the second 04 marks an uncompressed point.
    // With two coordinates of 32 bytes that makes 2 + 1 + 64 = 67 bytes, or 134 hex digits.
    EXPECT_EQ("044104", point.substr(0, 6));
    EXPECT_EQ(2 * 67u, point.size());
    // Neither half was given an identifier, so both must come out with the same one of 20 bytes.
    EXPECT_EQ(2 * 20u, Read(*token.GetObject(1), CKA_ID).size());
    EXPECT_EQ(Read(*token.GetObject(1), CKA_ID), Read(*token.GetObject(2), CKA_ID));
    EXPECT_EQ(kP256, Read(*token.GetObject(2), CKA_EC_PARAMS));
    SignAndVerify<CECC>(KEY_MECH_ECDSA);
}

TEST_F(SessionKeys, KeepTheIdentifiersThatTheyWereGivenOrShareTheOnlyOne)
{
    // The first element names std::pair so that the type of the list can be deduced; the bare
    // braces after it have no type of their own.
    for (const auto& [publicId, privateId] : {std::pair("01", ""), {"", "02"}, {"01", "02"}})
        for (const bool isRsa : {false, true}) {
            SCOPED_TRACE(testing::Message() << publicId << ", " << privateId << (isRsa ? ", RSA" : ", EC"));
            if (isRsa)
                GeneratePair<CP11RSAPublicKey, CP11RSAPrivateKey>(CKA_MODULUS_BITS, Number(1024).c_str(), publicId,
                                                                  privateId);
            else
                GeneratePair<CP11ECCPublicKey, CP11ECCPrivateKey>(CKA_EC_PARAMS, kP256, publicId, privateId);
            // An empty text starts with the terminating zero, so the other identifier is expected.
            // For "01" and "" both objects read 01; for "01" and "02" each keeps its own.
            EXPECT_EQ(*publicId ? publicId : privateId, Read(*token.GetObject(1), CKA_ID));
            EXPECT_EQ(*privateId ? privateId : publicId, Read(*token.GetObject(2), CKA_ID));
            // The next round uses handles 1 and 2 again, so both objects have to go first.
            session->DestroyObject(token.GetObject(1));
            session->DestroyObject(token.GetObject(2));
        }
}

TEST_F(SessionKeys, ComeInPairsOrNotAtAll)
{
    publicKey = std::make_unique<CP11ECCPublicKey>();
    privateKey = std::make_unique<CP11ECCPrivateKey>();
    Write(*publicKey, CKA_EC_PARAMS, kP256, P11_SET_GENERATE);
    // Only the private half asks to be a token object, which the session refuses. The count of 0
    // below shows that the valid public half is not left behind alone.
    Write(*privateKey, CKA_TOKEN, "01", P11_SET_GENERATE);
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, GetCode([&] { session->GenerateKeyPair(publicKey, privateKey, 1, 2); }));
    EXPECT_EQ(0u, token.GetObjects().GetCount());
}

TEST_F(SessionKeys, RefusePointsThatEndInTheirHeader)
{
    // In the first row the length byte FF would announce 127 further length bytes, but three
    // follow. In the second the header is sound, but the two content bytes begin with 01 instead
    // of 04. The last writes the length 65 in the long form, 81 41, and is accepted.
    const struct
    {
        const char* point;
        CK_RV code;
    } rows[] = {
        {"04FF000000", CKR_ATTRIBUTE_VALUE_INVALID},
        {"04020102", CKR_ATTRIBUTE_VALUE_INVALID},
        {"04814104"
         "6B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945D898C296"
         "4FE342E2FE1A7F9B8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F5",
         CKR_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.point);
        CP11ECCPublicKey key;
        Write(key, CKA_EC_PARAMS, kP256);
        // Storing the point succeeds in each row; the refusal is expected only when the key is
        // written to the context.
        ASSERT_EQ(CKR_OK, Write(key, CKA_EC_POINT, row.point, P11_SET_INTERNAL));
        CECC context;
        EXPECT_EQ(row.code, GetCode([&] { CP11Session::WriteKeyToCtx(&key, &context); }));
    }
}

namespace {

/// Refuses its value, as an object might whose rules changed.
class CStubbornKey : public CP11ECCPrivateKey
{
public:
    bool SetBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length) override
    {
        // Other attributes go through to the real key, so generation gets as far as storing the
        // private value.
        if (type != CKA_VALUE)
            return CP11ECCPrivateKey::SetBytes(type, data, length);
        // Kept so that the test knows which hex digits to look for in the log.
        refused = ToHexText(data, length);
        return false;
    }
    std::string refused;
};

} // namespace

TEST_F(SessionKeys, StayOutOfTheLogWhenTheyAreRefused)
{
    CRecordingLog log;
    auto stubborn = std::make_unique<CStubbornKey>();
    // Moving the unique_ptr changes the owner, not the object, so this reference stays good.
    // Reading it after the failed call relies on privateKey still owning the key.
    CStubbornKey& key = *stubborn;
    publicKey = std::make_unique<CP11ECCPublicKey>();
    privateKey = std::move(stubborn);
    Write(*publicKey, CKA_EC_PARAMS, kP256, P11_SET_GENERATE);
    EXPECT_EQ(CKR_GENERAL_ERROR, GetCode([&] { session->GenerateKeyPair(publicKey, privateKey, 1, 2); }));
    // An empty text is found at position 0 of any log, so without this stop the last check would
    // fail for a misleading reason.
    ASSERT_FALSE(key.refused.empty()); // mostly 32 bytes: leading zeros are not written
    EXPECT_NE(std::string::npos, log.GetText().find("Bad attribute value [ CKA_VALUE ]"));
    EXPECT_EQ(std::string::npos, log.GetText().find(key.refused));
}
