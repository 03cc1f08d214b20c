// Key generation, the mechanism table, and the mechanisms that new keys get from it.

#include "tests/token/cardless_token.h"

namespace {

using Types = std::vector<CK_MECHANISM_TYPE>;

const Attrs kLabel = {{CKA_LABEL, "key"}};
Attrs Length(CK_ULONG bytes) { return {{CKA_VALUE_LEN, bytes}}; }
Attrs Type(CK_KEY_TYPE keyType) { return {{CKA_KEY_TYPE, keyType}}; }
Attrs Bits(CK_ULONG bits) { return {{CKA_MODULUS_BITS, bits}}; }
Attrs Curve() { return {{CKA_EC_PARAMS, P256()}}; }

const Types kRsaMechanisms = {0x1, 0x9, 0xD, 0x6, 0x46, 0x40, 0x41, 0x42, 0xE, 0x47, 0x43, 0x44, 0x45};

} // namespace

TEST(TokenMechanisms, AreListedInTheirOrderWithTheirFigures)
{
    const struct
    {
        Types types;
        CK_MECHANISM_INFO info;
    } groups[] = {
        {{0x0}, {1024, 2048, 0x10001}},
        {{0x1040}, {256, 384, 0x1D10001}},
        {{0x1}, {512, 4096, 0x62B01}},
        {{0x9}, {512, 4096, 0x60301}},
        {{0xD}, {512, 4096, 0x2801}},
        {{0x1041, 0x1042, 0x1043, 0x1044, 0x1045, 0x1046}, {224, 521, 0x1D02801}},
        {{0x6, 0x46, 0x40, 0x41, 0x42, 0xE, 0x47, 0x43, 0x44, 0x45}, {512, 4096, 0x2801}},
        {{0x210, 0x220, 0x255, 0x250, 0x260, 0x270}, {0, 0, 0x400}},
        {{0x1080}, {16, 32, 0x8000}},
        {{0x1081, 0x1082, 0x1085}, {16, 32, 0x60300}},
        {{0x120}, {8, 8, 0x8000}},
        {{0x130}, {16, 16, 0x8000}},
        {{0x131}, {24, 24, 0x8000}},
        {{0x121, 0x122, 0x125}, {8, 8, 0x60300}},
        {{0x132, 0x133, 0x136}, {16, 24, 0x60300}},
        {{0x550}, {16, 32, 0x8000}},
        {{0x551, 0x552, 0x555}, {16, 32, 0x60300}},
    };
    CCardlessToken token;
    token.SetULong(TOKEN_A_MIN_RSA_KEY_SIZE, 1024);
    token.SetULong(TOKEN_A_MAX_RSA_KEY_SIZE, 4096);
    token.SetULong(TOKEN_A_MIN_ECC_KEY_SIZE, 256);
    token.SetULong(TOKEN_A_MAX_ECC_KEY_SIZE, 384);
    token.BuildMechanisms(); // for the second time

    Types expected;
    for (const auto& group : groups)
        for (CK_MECHANISM_TYPE type : group.types) {
            expected.push_back(type);
            CK_MECHANISM_INFO info;
            token.GetMechanismInfo(type, &info);
            EXPECT_EQ(0, memcmp(&group.info, &info, sizeof info)) << GetCkmName(type);
        }
    Types listed(44);
    CK_ULONG count = listed.size();
    token.GetMechanismList(listed.data(), &count);
    EXPECT_EQ(expected, listed);
}

TEST(TokenMechanisms, ACreatedKeyGetsThoseOfItsTypeUnlessItNamesSome)
{
    CCardlessToken token;
    EXPECT_EQ(kRsaMechanisms, token.GetAllowed(token.Add(RsaPublic())));
    EXPECT_EQ(kRsaMechanisms, token.GetAllowed(token.Add(RsaPrivate() + kOnToken)));
    EXPECT_EQ((Types{0x1041, 0x1042, 0x1043, 0x1044, 0x1045, 0x1046}), token.GetAllowed(token.Add(EcPrivate())));
    EXPECT_EQ((Types{CKM_DES3_ECB, CKM_DES3_CBC, CKM_DES3_CBC_PAD}),
              token.GetAllowed(token.Add(Secret(CKK_DES2, Bytes(16)))));
    EXPECT_EQ(Types{CKM_AES_CBC}, token.GetAllowed(token.Add(Aes() + Attrs{{CKA_ALLOWED_MECHANISMS, CKM_AES_CBC}})));
    EXPECT_EQ(Types{}, token.GetAllowed(token.Add(Aes() + Attrs{{CKA_ALLOWED_MECHANISMS, Bytes()}})));
}

TEST(GenerateKey, MakesASessionKeyOfTheMechanismsType)
{
    const struct
    {
        CK_MECHANISM_TYPE mechanism;
        Attrs attributes;
        CK_KEY_TYPE keyType;
        size_t length;
        CK_MECHANISM_TYPE firstAllowed;
    } rows[] = {
        {CKM_DES_KEY_GEN, Length(8), CKK_DES, 8, CKM_DES_ECB},
        {CKM_DES2_KEY_GEN, kLabel, CKK_DES2, 16, CKM_DES3_ECB},
        {CKM_DES3_KEY_GEN, Type(CKK_DES3), CKK_DES3, 24, CKM_DES3_ECB},
        {CKM_AES_KEY_GEN, Length(32), CKK_AES, 32, CKM_AES_ECB},
        {CKM_CAMELLIA_KEY_GEN, Length(24) + kPrivate, CKK_CAMELLIA, 24, CKM_CAMELLIA_ECB},
    };
    CCardlessToken token;
    for (const auto& row : rows) {
        SCOPED_TRACE(GetCkmName(row.mechanism));
        ASSERT_EQ(CKR_OK, token.Generate(Mechanism(row.mechanism), row.attributes));
        const CP11Object& key = *token.GetSession(token.session)->GetObject(token.made, true);
        EXPECT_EQ(row.keyType, key.GetULong(CKA_KEY_TYPE));
        EXPECT_EQ(2 * row.length, Read(key, CKA_VALUE).size());
        EXPECT_EQ(3U, token.GetAllowed(token.made).size());
        EXPECT_EQ(row.firstAllowed, token.GetAllowed(token.made).at(0));
    }
    EXPECT_EQ(std::size(rows), token.made);
}

TEST(GenerateKey, RefusesWhatDoesNotFit)
{
    constexpr CK_RV INVALID = CKR_ATTRIBUTE_VALUE_INVALID;
    const CK_MECHANISM aes = Mechanism(CKM_AES_KEY_GEN), des3 = Mechanism(CKM_DES3_KEY_GEN);
    CK_BYTE parameter = 0;
    const struct
    {
        const char* what;
        CK_MECHANISM mechanism;
        Attrs attributes;
        CK_RV code;
        CK_RV otherCode = code;
        CK_STATE state = CKS_RW_PUBLIC_SESSION;
    } rows[] = {
        {"no template", des3, {}, CKR_ARGUMENTS_BAD},
        {"no generator, with a parameter", Mechanism(CKM_RSA_PKCS, parameter), kLabel, CKR_MECHANISM_INVALID},
        {"a parameter", Mechanism(CKM_DES_KEY_GEN, parameter), kLabel, CKR_MECHANISM_PARAM_INVALID},
        {"another class", des3, {{CKA_CLASS, CKO_DATA}}, INVALID},
        {"another type, no length", aes, Type(CKK_DES3), INVALID},
        {"no length, trusted", aes, kTrusted, CKR_TEMPLATE_INCOMPLETE, CKR_TEMPLATE_INCONSISTENT},
        {"a length that DES3 has not", des3, Length(16), INVALID},
        {"a length that AES has not", aes, Length(20), CKR_KEY_SIZE_RANGE},
        {"trusted", des3, kTrusted, INVALID},
        {"trusted, by the officer", des3, kTrusted, CKR_OK, CKR_OK, CKS_RW_SO_FUNCTIONS},
        {"local", des3, {{CKA_LOCAL, true}}, CKR_ATTRIBUTE_READ_ONLY, INVALID},
        {"private, on the token", des3, kPrivate + kOnToken, CKR_USER_NOT_LOGGED_IN},
        {"on the token", des3, kOnToken, CKR_FUNCTION_NOT_SUPPORTED},
        {"on the token, read-only", aes, kOnToken, CKR_SESSION_READ_ONLY, CKR_SESSION_READ_ONLY, CKS_RO_USER_FUNCTIONS},
    };
    for (const auto& row : rows)
        for (const token_dialect* dialect : {&kIasDialect, &kOtherDialect}) {
            SCOPED_TRACE(testing::Message() << row.what << ", " << dialect->className);
            CCardlessToken token(*dialect);
            token.SetState(row.state);
            EXPECT_EQ(dialect == &kIasDialect ? row.code : row.otherCode,
                      token.Generate(row.mechanism, row.attributes));
        }
}

TEST(GenerateKeyPair, ASessionPairWorksAndTakesTheNextTwoHandles)
{
    const struct
    {
        CK_MECHANISM_TYPE generator;
        Attrs publicKey;
        Attrs privateKey;
        CK_MECHANISM_TYPE signature;
    } rows[] = {
        {CKM_RSA_PKCS_KEY_PAIR_GEN, Bits(1024), kLabel, CKM_SHA1_RSA_PKCS},
        {CKM_EC_KEY_PAIR_GEN, Curve(), kLabel, CKM_ECDSA_SHA256}, // without any key type, as NSS asks
        {CKM_EC_KEY_PAIR_GEN, Curve(), {}, CKM_ECDSA_SHA256},     // as Java asks
        {CKM_EC_KEY_PAIR_GEN, Curve() + Type(CKK_EC), kLabel, CKM_ECDSA_SHA256},
    };
    for (const auto& row : rows) {
        CCardlessToken token;
        token.Add(Data());
        ASSERT_EQ(CKR_OK, token.Generate(Mechanism(row.generator), row.publicKey, row.privateKey));
        EXPECT_EQ(2U, token.made);
        EXPECT_EQ(3U, token.madePrivate);
        EXPECT_EQ(4U, token.Add(Data()));

        Bytes data = Text("data");
        Bytes signature = token.Run(&Token::SignInit, &Token::Sign, Mechanism(row.signature), 3, data);
        EXPECT_EQ(CKR_OK, token.Start(&Token::VerifyInit, Mechanism(row.signature), 2));
        EXPECT_EQ(CKR_OK, token.Call(&Token::Verify, data.data(), data.size(), signature.data(), signature.size()));
        EXPECT_EQ("", token.cardCalls);
    }
}

TEST(GenerateKeyPair, ATokenPairGoesToTheStore)
{
    CCardlessToken token;
    ASSERT_EQ(CKR_OK, token.Generate(Mechanism(CKM_RSA_PKCS_KEY_PAIR_GEN), Bits(2048), kOnToken + kPrivate));
    EXPECT_TRUE(token.GetObject(token.made)->GetBool(CKA_TOKEN));
    EXPECT_EQ(kRsaMechanisms, token.GetAllowed(token.made));
    EXPECT_EQ(kRsaMechanisms, token.GetAllowed(token.madePrivate));

    token.SetState(CKS_RW_PUBLIC_SESSION);
    ASSERT_EQ(CKR_OK, token.Generate(Mechanism(CKM_RSA_PKCS_KEY_PAIR_GEN), Curve(), kOnToken + Type(CKK_EC)));
    EXPECT_EQ(CKK_EC, token.GetObject(token.made)->GetULong(CKA_KEY_TYPE));
    EXPECT_EQ("pair, all;pair, public;", token.cardCalls);
}

TEST(GenerateKeyPair, RefusesWhatDoesNotFit)
{
    constexpr CK_RV INCOMPLETE = CKR_TEMPLATE_INCOMPLETE, INCONSISTENT = CKR_TEMPLATE_INCONSISTENT,
                    RO = CKR_SESSION_READ_ONLY;
    const Attrs inSession = {{CKA_TOKEN, false}};
    const struct
    {
        const char* what;
        Attrs publicKey;
        Attrs privateKey;
        CK_RV code;
        CK_RV otherCode = code;
        CK_STATE state = CKS_RW_PUBLIC_SESSION;
    } rows[] = {
        {"two public keys", {}, {{CKA_CLASS, CKO_PUBLIC_KEY}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"DSA, and a wrong class after it", Type(CKK_DSA), {{CKA_CLASS, CKO_DATA}}, CKR_KEY_TYPE_INCONSISTENT},
        {"trusted, and DSA after it", kTrusted, Type(CKK_DSA), CKR_ATTRIBUTE_VALUE_INVALID},
        {"local", {{CKA_LOCAL, true}}, kLabel, CKR_ATTRIBUTE_READ_ONLY, CKR_ATTRIBUTE_VALUE_INVALID},
        {"EC with a modulus size", {}, Type(CKK_EC), CKR_ATTRIBUTE_TYPE_INVALID, CKR_KEY_TYPE_INCONSISTENT},
        {"only the public key on the token", kOnToken, kPrivate, INCOMPLETE, INCONSISTENT},
        {"only the private key on the token", inSession, kOnToken, INCOMPLETE, INCONSISTENT},
        {"the same, read-only", inSession, kOnToken, INCOMPLETE, RO, CKS_RO_USER_FUNCTIONS},
        {"on the token, read-only", {}, kOnToken, RO, RO, CKS_RO_USER_FUNCTIONS},
        {"a private public key", kPrivate, kLabel, CKR_USER_NOT_LOGGED_IN},
        {"a private private key", {}, kPrivate, CKR_USER_NOT_LOGGED_IN},
    };
    for (const auto& row : rows)
        for (const token_dialect* dialect : {&kIasDialect, &kOtherDialect}) {
            SCOPED_TRACE(testing::Message() << row.what << ", " << dialect->className);
            CCardlessToken token(*dialect);
            token.SetState(row.state);
            EXPECT_EQ(dialect == &kIasDialect ? row.code : row.otherCode,
                      token.Generate(Mechanism(CKM_RSA_PKCS_KEY_PAIR_GEN), Bits(512) + row.publicKey, row.privateKey));
            EXPECT_EQ("", token.cardCalls);
        }

    CCardlessToken token;
    CK_BYTE parameter = 0;
    EXPECT_EQ(CKR_MECHANISM_INVALID, token.Generate(Mechanism(CKM_AES_KEY_GEN), kLabel, kLabel));
    EXPECT_EQ(CKR_MECHANISM_PARAM_INVALID, token.Generate(Mechanism(CKM_EC_KEY_PAIR_GEN, parameter), Curve(), kLabel));
}
