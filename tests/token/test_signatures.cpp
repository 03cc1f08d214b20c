// Signing and verification: session keys against openssl, and what is prepared for the card's keys.

#include "tests/crypto/openssl.h"
#include "tests/token/cardless_token.h"

namespace {

const struct
{
    // Also the option of openssl dgst that selects the hash.
    std::string name;
    CK_MECHANISM_TYPE pkcs, pss, ecdsa;
    // The salt is as long as the hash, 32 bytes for sha256, to agree with rsa_pss_saltlen:digest
    // on the side of openssl.
    CK_RSA_PKCS_PSS_PARAMS parameters;
} kHashes[] = {
    {"sha1", CKM_SHA1_RSA_PKCS, CKM_SHA1_RSA_PKCS_PSS, CKM_ECDSA_SHA1, {CKM_SHA_1, CKG_MGF1_SHA1, 20}},
    {"sha224", CKM_SHA224_RSA_PKCS, CKM_SHA224_RSA_PKCS_PSS, CKM_ECDSA_SHA224, {CKM_SHA224, CKG_MGF1_SHA224, 28}},
    {"sha256", CKM_SHA256_RSA_PKCS, CKM_SHA256_RSA_PKCS_PSS, CKM_ECDSA_SHA256, {CKM_SHA256, CKG_MGF1_SHA256, 32}},
    {"sha384", CKM_SHA384_RSA_PKCS, CKM_SHA384_RSA_PKCS_PSS, CKM_ECDSA_SHA384, {CKM_SHA384, CKG_MGF1_SHA384, 48}},
    {"sha512", CKM_SHA512_RSA_PKCS, CKM_SHA512_RSA_PKCS_PSS, CKM_ECDSA_SHA512, {CKM_SHA512, CKG_MGF1_SHA512, 64}},
};

// The known ECDSA signature further down covers exactly this text, so the two can only change
// together.
const Bytes kMessage = Text("sample");

// GoogleTest builds a new fixture for each test, so keys, running operations and recorded card
// calls do not carry over. The constructor writes the message that Dgst reads.
class TokenSignatures : public testing::Test
{
protected:
    TokenSignatures() { openssl.WriteFile("message", kMessage); }

    // The options must begin with the name of a hash, because the dash is put before them. What
    // follows decides whether the output is a digest, a signature or the result of a verification.
    Bytes Dgst(const std::string& options)
    {
        const std::string output = openssl.Run("dgst -binary -" + options + " message");
        return {output.begin(), output.end()};
    }
    Bytes Sign(CK_MECHANISM mechanism, CK_OBJECT_HANDLE key, const Bytes& data = kMessage)
    {
        return token.Run(&Token::SignInit, &Token::Sign, mechanism, key, data);
    }
    // The start is checked here, so the code returned is that of the verification alone. Data and
    // signature are copies, as the calls take plain pointers.
    CK_RV Verify(CK_MECHANISM mechanism, CK_OBJECT_HANDLE key, Bytes signature, Bytes data = kMessage)
    {
        EXPECT_EQ(CKR_OK, token.Start(&Token::VerifyInit, mechanism, key));
        return token.Call(&Token::Verify, data.data(), data.size(), signature.data(), signature.size());
    }

    const COpenssl openssl;
    CCardlessToken token;
};

} // namespace

TEST_F(TokenSignatures, RsaAgreesWithOpenssl)
{
    // The public key is marked as one on the token, yet verifying with it must not reach the card,
    // as the empty cardCalls at the end shows.
    const CK_OBJECT_HANDLE privateKey = token.Add(RsaPrivate()), publicKey = token.Add(RsaPublic() + kOnToken);
    for (auto hash : kHashes) {
        SCOPED_TRACE(hash.name);
        const Bytes signature = Dgst(hash.name + " -sign '" RSA_KEY_FILE "'");
        // PKCS #1 v1.5 padding holds nothing random, so both sides must produce the same bytes.
        // PSS has a random salt, so below each side verifies what the other has signed.
        EXPECT_EQ(signature, Sign(Mechanism(hash.pkcs), privateKey));
        EXPECT_EQ(CKR_OK, Verify(Mechanism(hash.pkcs), publicKey, signature));

        const std::string pss = hash.name + " -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:digest";
        const CK_MECHANISM hashing = Mechanism(hash.pss, hash.parameters);
        // The first signature lets the token hash the message, the second gets the finished hash.
        // Both must verify under the same parameters.
        for (const Bytes& ours : {Sign(hashing, privateKey),
                                  Sign(Mechanism(CKM_RSA_PKCS_PSS, hash.parameters), privateKey, Dgst(hash.name))}) {
            openssl.WriteFile("signature", ours);
            Dgst(pss + " -prverify '" RSA_KEY_FILE "' -signature signature"); // fails the test when it does not verify
        }
        EXPECT_EQ(CKR_OK, Verify(hashing, publicKey, Dgst(pss + " -sign '" RSA_KEY_FILE "'")));
    }

    // CKM_RSA_PKCS pads its input without hashing it, so the caller puts the DigestInfo header
    // before the digest to get the signature that openssl makes.
    Bytes digestInfo = FromHexText("3031300D060960864801650304020105000420");
    for (uint8_t byte : Dgst("sha256"))
        digestInfo.push_back(byte);
    EXPECT_EQ(Dgst("sha256 -sign '" RSA_KEY_FILE "'"), Sign(Mechanism(CKM_RSA_PKCS), privateKey, digestInfo));
    EXPECT_EQ("", token.cardCalls);
}

TEST_F(TokenSignatures, EcdsaAcceptsAKnownSignatureAndSignsTheRightHash)
{
    const CK_OBJECT_HANDLE privateKey = token.Add(EcPrivate()), publicKey = token.Add(EcPublic());
    // PKCS #11 wants the two numbers of an ECDSA signature side by side in equal halves, here 32
    // bytes each, and not in DER.
    const Bytes known = FromHexText("EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716"
                                    "F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8");
    EXPECT_EQ(CKR_OK, Verify(Mechanism(CKM_ECDSA_SHA256), publicKey, known));
    EXPECT_EQ(CKR_OK, Verify(Mechanism(CKM_ECDSA), publicKey, known, Dgst("sha256")));
    // ECDSA signatures differ from run to run and cannot be compared. Verifying against the digest
    // from openssl shows that the token chose the right hash.
    for (const auto& hash : kHashes)
        EXPECT_EQ(CKR_OK,
                  Verify(Mechanism(CKM_ECDSA), publicKey, Sign(Mechanism(hash.ecdsa), privateKey), Dgst(hash.name)))
            << hash.name;
}

TEST_F(TokenSignatures, AWrongSignatureIsRefusedAndEndsTheOperation)
{
    const struct
    {
        CK_MECHANISM mechanism;
        CK_OBJECT_HANDLE privateKey, publicKey;
    } rows[] = {{Mechanism(CKM_SHA256_RSA_PKCS), token.Add(RsaPrivate()), token.Add(RsaPublic())},
                {Mechanism(CKM_ECDSA_SHA256), token.Add(EcPrivate()), token.Add(EcPublic())}};
    for (const auto& row : rows) {
        Bytes signature = Sign(row.mechanism, row.privateKey);
        EXPECT_EQ(CKR_SIGNATURE_INVALID, Verify(row.mechanism, row.publicKey, signature, Text("other")));
        // One byte short, only a failure is required; the code is left open.
        EXPECT_NE(CKR_OK, Verify(row.mechanism, row.publicKey, {signature.begin(), signature.end() - 1}));
        // One byte too long, 257 for RSA or 65 for ECDSA, the length itself must be refused.
        signature.push_back(0);
        EXPECT_EQ(CKR_SIGNATURE_LEN_RANGE, Verify(row.mechanism, row.publicKey, signature));
        EXPECT_EQ("", token.GetRunning());
    }
}

TEST_F(TokenSignatures, TheCardGetsTheHashOfAllPartsOnceThereIsRoom)
{
    const Attrs shortCurve = {{CKA_EC_PARAMS, FromHexText("06052B81040021")}};
    const struct
    {
        Attrs key;
        CK_MECHANISM_TYPE mechanism;
        const char* hash;
        // In bytes. An ECDSA signature has two halves: 64 is twice 32, and 56 is twice 28.
        CK_ULONG length;
    } rows[] = {
        {RsaPrivate(), CKM_SHA256_RSA_PKCS, "sha256", 256},
        {EcPrivate(), CKM_ECDSA_SHA1, "sha1", 64},
        {EcPrivate() + shortCurve, CKM_ECDSA_SHA512, "sha512", 56}, // the hash is longer than the signature
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.hash);
        const CK_OBJECT_HANDLE key = token.Add(row.key + kOnToken);
        Bytes message = kMessage;
        ASSERT_EQ(CKR_OK, token.Start(&Token::SignInit, Mechanism(row.mechanism), key));
        // A buffer one byte too small must neither end the operation nor take the data. Had this
        // text been hashed, the hash compared at the end would differ.
        EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Feed(&Token::Sign, Text("not taken"), row.length - 1));
        EXPECT_EQ(row.length, token.told);
        // Two and four bytes make up the six of the message.
        EXPECT_EQ(CKR_OK, token.Call(&Token::SignUpdate, message.data(), 2));
        EXPECT_EQ(CKR_OK, token.Call(&Token::SignUpdate, message.data() + 2, 4));

        Bytes signature(row.length);
        CK_ULONG length = 0;
        EXPECT_EQ(CKR_OK, token.Call(&Token::SignFinal, nullptr, &length));
        // Lowered after the comparison, so that the next call has one byte too few, 255 instead of
        // 256. That call writes the full length back, which lets the last one succeed.
        EXPECT_EQ(row.length, length--);
        EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Call(&Token::SignFinal, signature.data(), &length));
        EXPECT_EQ("", token.cardCalls);
        EXPECT_EQ(CKR_OK, token.Call(&Token::SignFinal, signature.data(), &length));
        EXPECT_EQ("sign with " + std::to_string(key) + ";", token.cardCalls);
        EXPECT_EQ(Bytes(row.length, kCardByte), signature);

        const Bytes hash = Dgst(row.hash);
        // Only the leading bytes are compared, and anything behind the hash is cut off. In the
        // last row all 64 bytes of the hash must arrive, though the signature has 56.
        token.givenToCard.resize(hash.size());
        EXPECT_EQ(hash, token.givenToCard);
    }
}
