/// Blocks that are made and taken apart for a card that only does the RSA operation.
#include "crypto/keys/pkcs1_encoding.h"
#include "tests/crypto/rsa_key_fixture.h"

namespace {

const Bytes kText(kMessage.begin(), kMessage.end());

class RsaPaddingOnly : public RsaKey
{
protected:
    /// Empty when the operation fails.
    Bytes Run(uint64_t mechanism, uint64_t operation, const Bytes& data)
    {
        Start(mechanism, operation);
        return m_key.Process(data.data(), data.size()) ? GetOutput(m_key) : Bytes{};
    }
    bool Verifies(uint64_t mechanism, uint64_t flags, const Bytes& data, const Bytes& signature)
    {
        Start(mechanism, KEY_OP_VERIFY | flags);
        return m_key.Process(data.data(), data.size(), signature.data(), signature.size());
    }

    // What the card does, and its opposite.
    Bytes ApplyPrivate(const Bytes& block) { return Run(KEY_MECH_RSA_RAW, KEY_OP_SIGN, block); }
    Bytes ApplyPublic(const Bytes& block) { return Run(KEY_MECH_RSA_RAW, KEY_OP_ENCRYPT, block); }
};

} // namespace

TEST_F(RsaPaddingOnly, SignatureBlocksAreThoseOfTheWholeOperation)
{
    const struct
    {
        uint64_t mechanism;
        Bytes data;
    } rows[] = {
        {KEY_MECH_RSA_PKCS1, kText},
        {KEY_MECH_RSA_PKCS1, Bytes(245, 0)},
        {KEY_MECH_RSA_PKCS1 + DIGEST_MD5, kText},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA1, kText},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA224, kText},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA512, kText},
        {KEY_MECH_RSA_PSS, Bytes(48, 7)},
        {KEY_MECH_RSA_PSS + DIGEST_SHA1, kText},
        {KEY_MECH_RSA_PSS + DIGEST_SHA512, kText},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mechanism);
        const Bytes block = Run(row.mechanism, KEY_OP_SIGN | KEY_OP_PADDING_ONLY, row.data);
        EXPECT_TRUE(Verifies(row.mechanism, 0, row.data, ApplyPrivate(block)));

        Bytes recovered = ApplyPublic(Run(row.mechanism, KEY_OP_SIGN, row.data));
        EXPECT_TRUE(Verifies(row.mechanism, KEY_OP_PADDING_ONLY, row.data, recovered));
        for (size_t i = 0; i < recovered.size(); ++i) {
            recovered[i] ^= 0x80;
            EXPECT_TRUE(Fails(KEY_SIGNATURE_INVALID, Verifies(row.mechanism, KEY_OP_PADDING_ONLY, row.data, recovered)))
                << i;
            recovered[i] ^= 0x80;
        }
    }
    EXPECT_EQ(Run(KEY_MECH_RSA_RAW, KEY_OP_SIGN, kText),
              ApplyPrivate(Run(KEY_MECH_RSA_RAW, KEY_OP_SIGN | KEY_OP_PADDING_ONLY, kText)));
}

TEST_F(RsaPaddingOnly, RefusesWhatDoesNotFit)
{
    const struct
    {
        uint64_t mechanism;
        uint64_t operation;
        size_t length;
        uint64_t code;
    } rows[] = {
        {KEY_MECH_RSA_PKCS1, KEY_OP_SIGN, 246, KEY_FUNCTION_FAILED},
        {KEY_MECH_RSA_PKCS1, KEY_OP_SIGN, 257, KEY_DATA_LEN_RANGE},
        {KEY_MECH_RSA_PSS, KEY_OP_SIGN, 33, KEY_FUNCTION_FAILED},
        {KEY_MECH_RSA_PKCS1, KEY_OP_ENCRYPT, 246, KEY_FUNCTION_FAILED},
        {KEY_MECH_RSA_RAW, KEY_OP_DECRYPT, 255, KEY_DATA_LEN_RANGE},
        {KEY_MECH_RSA_PKCS1, KEY_OP_DECRYPT, 255, KEY_DATA_LEN_RANGE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.mechanism << " " << row.length);
        EXPECT_EQ(Bytes{}, Run(row.mechanism, row.operation | KEY_OP_PADDING_ONLY, Bytes(row.length, 1)));
        EXPECT_EQ(row.code, m_key.GetLastError());
    }
}

TEST_F(RsaPaddingOnly, DecodesWhatTheWholeOperationEncrypted)
{
    const uint64_t decode = KEY_OP_DECRYPT | KEY_OP_PADDING_ONLY;
    for (const uint64_t mechanism :
         {KEY_MECH_RSA_PKCS1 + DIGEST_NONE, KEY_MECH_RSA_OAEP + DIGEST_SHA1, KEY_MECH_RSA_OAEP + DIGEST_SHA512})
        for (const Bytes& message : {kText, Bytes{0, 1, 0}, Bytes(126, 0)}) {
            SCOPED_TRACE(mechanism);
            EXPECT_EQ(message, Run(mechanism, decode, ApplyPrivate(Run(mechanism, KEY_OP_ENCRYPT, message))));
        }

    const Bytes block = Run(KEY_MECH_RSA_PKCS1, KEY_OP_ENCRYPT | KEY_OP_PADDING_ONLY, kText);
    EXPECT_EQ(kText, Run(KEY_MECH_RSA_PKCS1, KEY_OP_DECRYPT, ApplyPublic(block)));
    EXPECT_EQ(block, Run(KEY_MECH_RSA_RAW, decode, block));

    const uint64_t oaep = KEY_MECH_RSA_OAEP + DIGEST_SHA256;
    Bytes broken = ApplyPrivate(Run(oaep, KEY_OP_ENCRYPT, kText));
    for (size_t i = 0; i < broken.size(); ++i) {
        broken[i] ^= 1;
        EXPECT_TRUE(Fails(KEY_FUNCTION_FAILED, !Run(oaep, decode, broken).empty())) << i;
        broken[i] ^= 1;
    }
}

TEST(Pkcs1Encoding, TakesOnlyBlocksWithEightBytesOfPadding)
{
    const struct
    {
        CSecureBytes block;
        std::optional<CSecureBytes> message;
    } rows[] = {
        {{0, 2, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 9}, CSecureBytes{0, 9}},
        {{0, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0}, CSecureBytes{}},
        {{0, 2, 1, 1, 1, 1, 1, 1, 1, 0, 5, 0, 9}, std::nullopt},
        {{0, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, std::nullopt},
        {{0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 5, 9}, std::nullopt},
        {{1, 2, 1, 1, 1, 1, 1, 1, 1, 1, 0, 5, 9}, std::nullopt},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.message, DecodePkcs1Message(row.block)) << &row - rows;
}

TEST(Pkcs1Encoding, OpensslAcceptsPssForEveryShapeOfModulus)
{
    const COpenssl openssl;
    const CSecureBytes hash(64, 0x5A);
    openssl.WriteFile("hash", Bytes(hash.begin(), hash.end()));
    // The salt just fits; the encoding is a byte shorter than the modulus; the first byte is not full.
    for (const size_t bits : {1034, 1049, 1053}) {
        SCOPED_TRACE(bits);
        openssl.Run("genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:" + std::to_string(bits) + " -out key");
        const std::optional<CSecureBytes> block = EncodePss(MBEDTLS_MD_SHA512, hash, bits);
        ASSERT_TRUE(block);
        EXPECT_TRUE(IsPssEncodingOf(*block, MBEDTLS_MD_SHA512, hash, bits));
        openssl.WriteFile("block", Bytes(block->begin(), block->end()));
        openssl.Run("pkeyutl -decrypt -inkey key -pkeyopt rsa_padding_mode:none -in block -out signature");
        openssl.Run("pkeyutl -verify -inkey key -in hash -sigfile signature -pkeyopt digest:sha512 "
                    "-pkeyopt rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:64");
    }
    EXPECT_FALSE(EncodePss(MBEDTLS_MD_SHA512, hash, 1033)); // has room for one byte less than 1034 bits

    // Others may shorten the salt.
    openssl.Run("genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out key");
    openssl.Run("pkeyutl -sign -inkey key -in hash -out signature -pkeyopt digest:sha512 "
                "-pkeyopt rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:62");
    openssl.Run("pkeyutl -encrypt -inkey key -pkeyopt rsa_padding_mode:none -in signature -out block");
    const Bytes block = openssl.ReadFile("block");
    EXPECT_TRUE(IsPssEncodingOf({block.begin(), block.end()}, MBEDTLS_MD_SHA512, hash, 1024));
}
