// What keeps an operation from starting, what ends it, and what ends the signature PIN.

#include "tests/token/cardless_token.h"

namespace {

constexpr CK_RV kBadMechanism = CKR_MECHANISM_INVALID, kBadParameter = CKR_MECHANISM_PARAM_INVALID,
                kBadType = CKR_KEY_TYPE_INCONSISTENT, kNotPermitted = CKR_KEY_FUNCTION_NOT_PERMITTED;

/// A token with an operation of each kind under way: SHA-1, ECDSA with a key of the card, RSA encryption, AES-ECB.
struct busy_token
{
    // The keys declared further down exist already, since member initializers run before this
    // body.
    busy_token()
    {
        CK_MECHANISM sha1 = Mechanism(CKM_SHA_1);
        EXPECT_EQ(CKR_OK, token.Call(&Token::DigestInit, &sha1));
        EXPECT_EQ(CKR_OK, token.Start(&Token::SignInit, Mechanism(CKM_ECDSA_SHA1), cardKey));
        EXPECT_EQ(CKR_OK, token.Start(&Token::VerifyInit, Mechanism(CKM_SHA1_RSA_PKCS), rsaKey));
        EXPECT_EQ(CKR_OK, token.Start(&Token::EncryptInit, Mechanism(CKM_RSA_PKCS), rsaKey));
        EXPECT_EQ(CKR_OK, token.Start(&Token::DecryptInit, Mechanism(CKM_AES_ECB), aesKey));
        // Starting the operations has itself ended the signature PIN, as DigestInit and VerifyInit
        // do. The counter goes back to 0 so that a test sees only what its own calls add.
        token.signaturePinEnds = 0;
    }

    // Must stay the first member: the initializers of the three keys call it, and members are
    // initialized in the order of their declaration.
    CCardlessToken token;
    const CK_OBJECT_HANDLE cardKey = token.Add(EcPrivate() + kOnToken);
    const CK_OBJECT_HANDLE rsaKey = token.Add(RsaPublic());
    const CK_OBJECT_HANDLE aesKey = token.Add(Aes());
    CK_BYTE buffer[300] = {};
    // Passed as the length of the output: the calls read the room from it and a length query
    // writes the needed size to it. 300 bytes are enough for the 256 of an RSA result.
    CK_ULONG length = sizeof buffer;
};

} // namespace

// The rows also fix the order of the checks. Those with a bad mechanism or parameter and no key
// expect the complaint about the mechanism or parameter, so both are looked at before the handle.
// Where the dialects differ, the row has a second code.
TEST(OperationStart, MechanismAndKeyMustFit)
{
    constexpr auto Sign = &Token::SignInit, Verify = &Token::VerifyInit, Encrypt = &Token::EncryptInit,
                   Decrypt = &Token::DecryptInit;
    CK_BYTE iv[16] = {}, shortIv[8] = {};
    CK_RSA_PKCS_PSS_PARAMS pss = {CKM_SHA256, CKG_MGF1_SHA256, 32};
    const CK_MECHANISM pkcs = Mechanism(CKM_RSA_PKCS), ecb = Mechanism(CKM_AES_ECB);
    // A list that is present but empty permits no mechanism, which is not the same as a key
    // without the attribute.
    const Attrs noMechanisms = {{CKA_ALLOWED_MECHANISMS, Bytes()}};
    // Lists the very mechanism that is tried with an RSA key, so the refusal must come from the
    // type of the key and not from the list. The DES3 row does the same for AES.
    const Attrs onlyEcdsa = {{CKA_ALLOWED_MECHANISMS, CKM_ECDSA}};
    const struct
    {
        const char* what;
        CCardlessToken::Init init;
        CK_MECHANISM mechanism;
        Attrs key; // none: a handle that nothing has
        CK_RV code;
        // The code for kOtherDialect, equal to code when a row gives none.
        CK_RV otherCode = code;
    } rows[] = {
        {"raw RSA", Sign, Mechanism(CKM_RSA_X_509), RsaPrivate(), kBadMechanism, CKR_OK},
        {"a digest", Encrypt, Mechanism(CKM_SHA256), {}, kBadMechanism},
        {"OAEP to sign", Sign, Mechanism(CKM_RSA_PKCS_OAEP), RsaPrivate(), kBadMechanism},
        {"a parameter to verify", Verify, Mechanism(CKM_RSA_PKCS, iv), {}, kBadParameter},
        {"a parameter for RSA", Encrypt, Mechanism(CKM_RSA_PKCS, iv), {}, kBadParameter},
        {"an IV for ECB", Encrypt, Mechanism(CKM_AES_ECB, iv), Aes(), kBadParameter},
        {"no IV for CBC", Decrypt, Mechanism(CKM_AES_CBC), Aes(), kBadParameter},
        {"a short IV", Encrypt, Mechanism(CKM_AES_CBC_PAD, shortIv), Aes(), kBadParameter},
        {"no key to sign", Sign, pkcs, {}, CKR_OBJECT_HANDLE_INVALID},
        {"no key to decrypt", Decrypt, pkcs, {}, CKR_OBJECT_HANDLE_INVALID},
        {"a public key to sign", Sign, pkcs, RsaPublic(), kNotPermitted},
        {"a private key to verify", Verify, pkcs, RsaPrivate(), kNotPermitted},
        {"a private key to encrypt", Encrypt, pkcs, RsaPrivate(), kNotPermitted},
        {"a public key to decrypt", Decrypt, pkcs, RsaPublic() + kOnToken, kNotPermitted},
        {"a certificate to sign", Sign, pkcs, TokenCertificate(), CKR_KEY_HANDLE_INVALID},
        {"a certificate to encrypt", Encrypt, pkcs, TokenCertificate(), CKR_KEY_HANDLE_INVALID},
        {"a certificate to decrypt", Decrypt, pkcs, TokenCertificate(), CKR_DATA_INVALID, CKR_KEY_HANDLE_INVALID},
        {"data for AES", Encrypt, ecb, Data(), kBadType},
        {"DES3 for AES", Encrypt, ecb, Secret(CKK_DES3, Bytes(24)) + Attrs{{CKA_ALLOWED_MECHANISMS, CKM_AES_ECB}},
         kBadType},
        {"RSA for ECDSA", Sign, Mechanism(CKM_ECDSA), RsaPrivate() + onlyEcdsa, kBadType, kBadMechanism},
        {"a mechanism that is not listed", Sign, pkcs, RsaPrivate() + noMechanisms, kBadType},
        {"a cipher that is not listed", Decrypt, ecb, Aes() + noMechanisms, kBadType},
        {"PSS that is not listed", Sign, Mechanism(CKM_RSA_PKCS_PSS, pss), RsaPrivate() + noMechanisms, CKR_OK,
         kBadType},
        {"not for signing", Sign, pkcs, RsaPrivate() + Attrs{{CKA_SIGN, false}}, kNotPermitted},
        {"not for verifying", Verify, pkcs, RsaPublic() + Attrs{{CKA_VERIFY, false}}, kNotPermitted},
        {"not for encrypting", Encrypt, ecb, Aes() + Attrs{{CKA_ENCRYPT, false}}, kNotPermitted},
        {"not for decrypting", Decrypt, pkcs, RsaPrivate() + kOnToken + Attrs{{CKA_DECRYPT, false}}, kNotPermitted},
        {"a key of the card to decrypt", Decrypt, pkcs, RsaPrivate() + kOnToken, CKR_OK},
    };
    for (const auto& row : rows)
        for (const token_dialect* dialect : {&kIasDialect, &kOtherDialect}) {
            SCOPED_TRACE(testing::Message() << row.what << ", " << dialect->className);
            CCardlessToken token(*dialect);
            const CK_RV expected = dialect == &kIasDialect ? row.code : row.otherCode;
            // The token is new and holds at most one object, so 99 is certain to be an unknown
            // handle.
            EXPECT_EQ(expected, token.Start(row.init, row.mechanism, row.key.empty() ? 99 : token.Add(row.key)));
            // A refused start must leave no operation behind, and an accepted one must be running.
            EXPECT_EQ(expected != CKR_OK, token.GetRunning().empty());
        }
}

TEST(OperationStart, NeedsAMechanismAndAKnownCurve)
{
    CCardlessToken token;
    // Replaces the curve of a key that is otherwise like the card key in busy_token, which does
    // start a signature. The curve is thus the only reason for the refusal.
    const CK_OBJECT_HANDLE key = token.Add(EcPrivate() + kOnToken + Attrs{{CKA_EC_PARAMS, FromHexText("06012A")}});
    EXPECT_EQ(kBadType, token.Start(&Token::SignInit, Mechanism(CKM_ECDSA), key));
    // The key is valid and the mechanism pointer is null, so the missing mechanism alone must give
    // the error.
    for (auto init : {&Token::SignInit, &Token::VerifyInit, &Token::EncryptInit, &Token::DecryptInit})
        EXPECT_EQ(CKR_ARGUMENTS_BAD, token.Call(init, nullptr, key));

    CK_BYTE parameter = 0;
    // The first is a valid mechanism but no digest, the second a digest that takes no parameter;
    // they must give different codes.
    CK_MECHANISM signature = Mechanism(CKM_SHA1_RSA_PKCS), withParameter = Mechanism(CKM_SHA_1, parameter);
    EXPECT_EQ(CKR_ARGUMENTS_BAD, token.Call(&Token::DigestInit, nullptr));
    EXPECT_EQ(kBadMechanism, token.Call(&Token::DigestInit, &signature));
    EXPECT_EQ(kBadParameter, token.Call(&Token::DigestInit, &withParameter));
}

TEST(OperationStart, PaddingParametersNameOneHashAndNoLabel)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE key = token.Add(RsaPublic());
    // Opens a new session before each start. Otherwise the first accepted row would leave an
    // operation running, and a later one would get CKR_OPERATION_ACTIVE instead of the verdict on
    // its parameters.
    const auto start = [&](CCardlessToken::Init init, CK_MECHANISM mechanism) {
        token.Open(CKS_RO_PUBLIC_SESSION);
        return token.Start(init, mechanism, key);
    };

    // Not const, and walked by reference below, because the mechanism carries a non-const pointer
    // to the parameters inside the row.
    struct
    {
        CK_RSA_PKCS_PSS_PARAMS pss;
        // The salt must be empty or as long as the hash: 0 and 32 pass for SHA-256 and 48 for
        // SHA-384, but 20 does not. The mask function must use the same hash, and MD5 is refused
        // even with an empty salt.
        CK_RV code;
    } pssRows[] = {
        {{CKM_SHA256, CKG_MGF1_SHA256, 0}, CKR_OK},
        {{CKM_SHA384, CKG_MGF1_SHA384, 48}, CKR_OK}, // not compared with the mechanism's own hash
        {{CKM_SHA256, CKG_MGF1_SHA256, 20}, kBadParameter},
        {{CKM_SHA256, CKG_MGF1_SHA1, 32}, kBadParameter},
        {{CKM_MD5, CKG_MGF1_SHA1, 0}, kBadParameter},
        {{CKM_MD5, 0, 0}, kBadParameter},
    };
    for (auto& row : pssRows)
        EXPECT_EQ(row.code, start(&Token::VerifyInit, Mechanism(CKM_SHA256_RSA_PKCS_PSS, row.pss)));
    EXPECT_EQ(kBadParameter, start(&Token::VerifyInit, Mechanism(CKM_RSA_PKCS_PSS)));
    // The contents are those of the first, accepted row; only the length is wrong. The structure
    // has three CK_ULONG members, 12 or 24 bytes by their size, so 16 never fits.
    EXPECT_EQ(kBadParameter, start(&Token::VerifyInit, {CKM_RSA_PKCS_PSS, &pssRows[0].pss, 16}));

    CK_BYTE label = 0;
    // Each row departs in one point from SHA-1, its mask function, a specified source and no
    // label: another hash, no source, a label pointer with length 0, a length with a null pointer.
    // Unlike the PSS rows they expect CKR_ARGUMENTS_BAD.
    CK_RSA_PKCS_OAEP_PARAMS oaepRows[] = {
        {CKM_SHA256, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED, nullptr, 0},
        {CKM_SHA_1, CKG_MGF1_SHA1, 0, nullptr, 0},
        {CKM_SHA_1, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED, &label, 0},
        {CKM_SHA_1, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED, nullptr, 1},
    };
    for (auto& oaep : oaepRows)
        EXPECT_EQ(CKR_ARGUMENTS_BAD, start(&Token::EncryptInit, Mechanism(CKM_RSA_PKCS_OAEP, oaep)));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, start(&Token::EncryptInit, Mechanism(CKM_RSA_PKCS_OAEP)));
}

// The arguments are evaluated when the lambda runs, so they can name members of the busy_token of
// that row as b.buffer or b.length. The lambda captures nothing and can be kept as a function
// pointer.
#define CALL(function, ...) [](busy_token& b) { return b.token.Call(&Token::function, __VA_ARGS__); }
// Sends the given number of zero bytes and offers room for the given number of output bytes. A
// room of 0 asks only for the length.
#define FEED(function, size, room) [](busy_token& b) { return b.token.Feed(&Token::function, Bytes(size), room); }
// The last argument is the name of a key member of busy_token, pasted after "b.".
#define START(function, type, key) [](busy_token& b) { return b.token.Start(&Token::function, Mechanism(type), b.key); }

// Each row starts with all five operations running and lists which are left. An operation survives
// a refused second start, an accepted part, a length query and a one-call encryption or decryption
// with too short a buffer. After a length query for the end of a digest or signature no more data
// is accepted, and trying to add some ends the operation.
TEST(OperationLife, OnlyAResultOrAFailureEndsAnOperationAndOnlyItsOwn)
{
    using Call = CK_RV (*)(busy_token&);
    constexpr CK_RV kActive = CKR_OPERATION_ACTIVE, kNone = CKR_OPERATION_NOT_INITIALIZED, kBad = CKR_ARGUMENTS_BAD,
                    kSmall = CKR_BUFFER_TOO_SMALL, kRange = CKR_DATA_LEN_RANGE;
    const Call digestUpdate = CALL(DigestUpdate, b.buffer, 1), digestQuery = CALL(DigestFinal, nullptr, &b.length);
    // 64 bytes hold an ECDSA signature of two 32-byte numbers, so this call succeeds and ends the
    // signature.
    const Call signUpdate = CALL(SignUpdate, b.buffer, 1), sign = FEED(Sign, 1, 64);
    // Makes later calls to the card fail. The assignment also yields the code that the lambda
    // returns, but the loop overwrites it with that of the next call.
    const Call failCard = [](busy_token& b) { return b.token.cardFailure = CKR_PIN_INCORRECT; };
    // Written out because DigestInit takes the address of the mechanism, which needs a named
    // variable.
    const Call digestInit = [](busy_token& b) {
        CK_MECHANISM md5 = Mechanism(CKM_MD5);
        return b.token.Call(&Token::DigestInit, &md5);
    };
    const struct
    {
        const char* what;
        // Run in order on the same token; only the code of the last one is compared.
        std::vector<Call> calls;
        CK_RV lastCode;
        // One letter for each operation still running: D digest, S signature, V verification, E
        // encryption, C decryption. "DSVC" thus says that the encryption alone has ended.
        const char* running;
    } rows[] = {
        {"second digest", {digestInit}, kActive, "DSVEC"},
        {"second signature", {START(SignInit, CKM_ECDSA, cardKey)}, kActive, "DSVEC"},
        {"second signature, bad key", {START(SignInit, CKM_ECDSA, aesKey)}, CKR_KEY_HANDLE_INVALID, "DSVEC"},
        {"second verification", {START(VerifyInit, CKM_RSA_PKCS, rsaKey)}, kActive, "DSVEC"},
        {"second encryption", {START(EncryptInit, CKM_AES_ECB, aesKey)}, kActive, "DSVEC"},
        {"second decryption", {START(DecryptInit, CKM_AES_ECB, aesKey)}, kActive, "DSVEC"},

        {"digest of nothing", {FEED(Digest, 0, 20)}, kBad, "SVEC"},
        {"digest, twice", {FEED(Digest, 1, 20), FEED(Digest, 1, 20)}, kNone, "SVEC"},
        {"digest without data", {digestQuery}, kActive, "SVEC"},
        {"digest, length query", {digestUpdate, digestQuery}, CKR_OK, "DSVEC"},
        {"data after the query", {digestUpdate, digestQuery, digestUpdate}, kNone, "SVEC"},
        {"a key after the query", {digestUpdate, digestQuery, CALL(DigestKey, b.aesKey)}, kNone, "SVEC"},
        {"digest of a card key", {CALL(DigestKey, b.cardKey)}, CKR_KEY_INDIGESTIBLE, "SVEC"},
        {"digest of an RSA key", {CALL(DigestKey, b.rsaKey)}, CKR_KEY_INDIGESTIBLE, "SVEC"},

        {"sign", {sign}, CKR_OK, "DVEC"},
        {"sign, twice", {sign, signUpdate}, kNone, "DVEC"},
        {"sign, length query", {FEED(Sign, 1, 0)}, CKR_OK, "DSVEC"},
        {"sign without a length", {CALL(Sign, b.buffer, 1, b.buffer, nullptr)}, kBad, "DVEC"},
        {"sign without data", {CALL(SignFinal, b.buffer, &b.length)}, kActive, "DVEC"},
        {"sign more after the query", {signUpdate, CALL(SignFinal, nullptr, &b.length), signUpdate}, kNone, "DVEC"},
        {"the card refuses", {failCard, sign}, CKR_PIN_INCORRECT, "DVEC"},

        {"verify a part", {CALL(VerifyUpdate, b.buffer, 1)}, CKR_OK, "DSVEC"},
        {"verify nothing", {CALL(Verify, b.buffer, 0, b.buffer, 256)}, kBad, "DSEC"},
        {"verify no signature", {CALL(Verify, b.buffer, 1, nullptr, 256)}, kBad, "DSEC"},
        {"verify without data", {CALL(VerifyFinal, b.buffer, 256)}, kActive, "DSEC"},

        {"encrypt, length query", {FEED(Encrypt, 1, 0)}, CKR_OK, "DSVEC"},
        {"encrypt, short buffer", {FEED(Encrypt, 1, 255)}, kSmall, "DSVEC"},
        {"encrypt after a short buffer", {FEED(Encrypt, 200, 255), FEED(Encrypt, 200, 256)}, CKR_OK, "DSVC"},
        {"no room for the padding", {FEED(Encrypt, 256, 256)}, CKR_FUNCTION_FAILED, "DSVC"},
        {"more than the modulus", {FEED(Encrypt, 257, 0)}, kRange, "DSVC"},
        {"RSA in parts", {FEED(EncryptUpdate, 1, 256)}, kNotPermitted, "DSVC"},
        {"the end of RSA in parts", {CALL(EncryptFinal, b.buffer, &b.length)}, kNotPermitted, "DSVC"},

        {"decrypt, short buffer", {FEED(Decrypt, 16, 15)}, kSmall, "DSVEC"},
        {"no whole block", {FEED(Decrypt, 15, 16)}, kRange, "DSVE"},
        {"a part, short buffer", {FEED(DecryptUpdate, 16, 15)}, kRange, "DSVE"},
        {"half a block left", {FEED(DecryptUpdate, 8, 16), CALL(DecryptFinal, b.buffer, &b.length)}, kRange, "DSVE"},
        {"an end without parts", {CALL(DecryptFinal, b.buffer, &b.length)}, kNone, "DSVE"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // New for each row, since the calls end operations and may make the card fail.
        busy_token busy;
        CK_RV code = CKR_OK;
        for (Call call : row.calls)
            code = call(busy);
        EXPECT_EQ(row.lastCode, code);
        EXPECT_EQ(row.running, busy.token.GetRunning());
    }
}

TEST(OperationLife, AnRsaCryptogramHasTheLengthOfTheModulus)
{
    CCardlessToken token;
    // The key is on the card, so a cryptogram of the right length would be passed to it.
    ASSERT_EQ(CKR_OK, token.Start(&Token::DecryptInit, Mechanism(CKM_RSA_PKCS), token.Add(RsaPrivate() + kOnToken)));
    EXPECT_EQ(CKR_DATA_LEN_RANGE, token.Feed(&Token::Decrypt, Bytes(255)));
    // Both texts must be empty: the wrong length, 255 bytes for a modulus of 256, has ended the
    // operation, and the card was not asked.
    EXPECT_EQ("", token.GetRunning() + token.cardCalls);
}

TEST(OperationLife, OnlySigningSearchingAndReadingKeepTheSignaturePin)
{
    // Each call has bad arguments: the PIN ends before they are looked at.
#define ROW(function, ends, ...)                                                                                       \
    {                                                                                                                  \
#function, CALL(function, __VA_ARGS__), ends                                                                   \
    }
    const struct
    {
        const char* function;
        CK_RV (*call)(busy_token&);
        // How often the call ends the PIN. Signing must keep it between its start and its result,
        // and reading attributes or searching may happen in between, so these rows have 0.
        int ends;
    } rows[] = {
        ROW(CreateObject, 1, nullptr, 0, nullptr),
        ROW(CopyObject, 1, 0, nullptr, 0, nullptr),
        ROW(DestroyObject, 1, 0),
        ROW(GetObjectSize, 1, 0, nullptr),
        ROW(SetAttributeValue, 1, 0, nullptr, 0),
        ROW(GenerateKey, 1, nullptr, nullptr, 0, nullptr),
        ROW(GenerateKeyPair, 1, nullptr, nullptr, 0, nullptr, 0, nullptr, nullptr),
        ROW(EncryptInit, 1, nullptr, 0),
        ROW(Decrypt, 1, nullptr, 0, nullptr, nullptr),
        ROW(EncryptUpdate, 1, nullptr, 0, nullptr, nullptr),
        ROW(DecryptFinal, 1, nullptr, nullptr),
        ROW(DigestInit, 1, nullptr),
        ROW(DigestKey, 1, 0),
        ROW(VerifyInit, 1, nullptr, 0),
        ROW(Verify, 1, nullptr, 0, nullptr, 0),
        ROW(VerifyFinal, 1, nullptr, 0),
        ROW(GetAttributeValue, 0, 0, nullptr, 0),
        ROW(FindObjectsInit, 0, nullptr, 1),
        ROW(FindObjects, 0, nullptr, 0, nullptr),
        ROW(SignInit, 0, nullptr, 0),
        ROW(Sign, 0, nullptr, 0, nullptr, nullptr),
        ROW(SignUpdate, 0, nullptr, 0),
        ROW(SignFinal, 0, nullptr, nullptr),
    };
    for (const auto& row : rows) {
        // Begins with a count of 0 and with operations running, so calls that continue an
        // operation find one.
        busy_token busy;
        EXPECT_NE(CKR_OK, row.call(busy)) << row.function;
        // The exact count also catches a call that ends the PIN twice.
        EXPECT_EQ(row.ends, busy.token.signaturePinEnds) << row.function;
    }
}

// The code of a failing card is passed on while the card is there and replaced by
// CKR_DEVICE_REMOVED once it has gone, whichever call meets the failure.
TEST(OperationLife, AFailureOfACardThatHasGoneSaysSo)
{
    busy_token busy;
    // Stays set for all the calls below, so the different codes can come only from isCardGone.
    busy.token.cardFailure = CKR_DEVICE_ERROR;
    // The object must be for the token: creating a session object makes no card call that could
    // fail.
    EXPECT_EQ(CKR_DEVICE_ERROR, busy.token.Create(Data() + kOnToken));
    busy.token.isCardGone = true;
    EXPECT_EQ(CKR_DEVICE_REMOVED, busy.token.Create(Data() + kOnToken));
    // Uses the signature that busy_token has started with the key of the card.
    EXPECT_EQ(CKR_DEVICE_REMOVED, busy.token.Feed(&Token::Sign, Bytes(1)));
    EXPECT_EQ(CKR_DEVICE_REMOVED,
              busy.token.Generate(Mechanism(CKM_EC_KEY_PAIR_GEN), {{CKA_EC_PARAMS, P256()}}, kOnToken));
}
