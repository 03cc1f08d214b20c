#include "crypto/keys/rsa_key.h"

#include "common/random_source.h"
#include "crypto/keys/rsa_key_der.h"
#include "tests/crypto/key_output.h"
#include "tests/crypto/openssl.h"
#include "tests/crypto/rsa_key_fixture.h"

#include <gtest/gtest.h>

TEST_F(RsaKey, AgreesWithOpensslOnSignatures)
{
    const struct
    {
        uint64_t mechanism;
        const char* digest; // of openssl; without it the data is signed as it is
        std::string options;
    } rows[] = {
        {KEY_MECH_RSA_PKCS1, nullptr, "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_MD5, "md5", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA1, "sha1", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA224, "sha224", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA256, "sha256", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA384, "sha384", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA512, "sha512", "rsa_padding_mode:pkcs1"},
        {KEY_MECH_RSA_PSS + DIGEST_SHA1, "sha1", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:20"},
        {KEY_MECH_RSA_PSS + DIGEST_SHA224, "sha224", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:28"},
        {KEY_MECH_RSA_PSS + DIGEST_SHA256, "sha256", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:32"},
        {KEY_MECH_RSA_PSS + DIGEST_SHA384, "sha384", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:48"},
        {KEY_MECH_RSA_PSS + DIGEST_SHA512, "sha512", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:64"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.mechanism);
        const std::string& message = kMessage;
        s_openssl->WriteFile("message", message);
        const std::string options =
            std::string(row.digest ? " -rawin -digest " + std::string(row.digest) : "") + " -pkeyopt " + row.options;

        Start(row.mechanism, KEY_OP_SIGN);
        ASSERT_TRUE(m_key.Process(message.data(), message.size())) << m_key.GetLastError();
        s_openssl->WriteFile("signature", GetOutput(m_key));
        s_openssl->Run("pkeyutl -verify -pubin -inkey public -in message -sigfile signature" + options);

        s_openssl->Run("pkeyutl -sign -inkey key -in message -out theirs" + options);
        Bytes signature = s_openssl->ReadFile("theirs");
        Start(row.mechanism, KEY_OP_VERIFY);
        EXPECT_TRUE(m_key.Update(message.data(), 10)); // in two pieces
        EXPECT_TRUE(m_key.Update(message.data() + 10, message.size() - 10));
        EXPECT_TRUE(m_key.Final(signature.data(), signature.size())) << m_key.GetLastError();

        signature[100] ^= 1;
        Start(row.mechanism, KEY_OP_VERIFY);
        EXPECT_TRUE(Fails(KEY_SIGNATURE_INVALID,
                          m_key.Process(message.data(), message.size(), signature.data(), signature.size())));
    }
}

TEST_F(RsaKey, SignsRawData)
{
    Start(KEY_MECH_RSA_RAW, KEY_OP_SIGN);
    ASSERT_TRUE(m_key.Process(kMessage.data(), kMessage.size()));
    const Bytes signature = GetOutput(m_key);
    s_openssl->WriteFile("signature", signature);
    s_openssl->Run("pkeyutl -encrypt -pubin -inkey public -in signature -out plain -pkeyopt rsa_padding_mode:none");
    Bytes padded(256 - kMessage.size());
    padded.insert(padded.end(), kMessage.begin(), kMessage.end());
    EXPECT_EQ(padded, s_openssl->ReadFile("plain"));

    // Zeros in front make no difference, other bytes do.
    Start(KEY_MECH_RSA_RAW, KEY_OP_VERIFY);
    EXPECT_TRUE(m_key.Process(padded.data(), padded.size(), signature.data(), signature.size()));
    Start(KEY_MECH_RSA_RAW, KEY_OP_VERIFY);
    EXPECT_TRUE(m_key.Process(kMessage.data(), kMessage.size(), signature.data(), signature.size()));
    Start(KEY_MECH_RSA_RAW, KEY_OP_VERIFY);
    EXPECT_TRUE(Fails(KEY_SIGNATURE_INVALID,
                      m_key.Process(kMessage.data(), kMessage.size() - 1, signature.data(), signature.size())));
}

TEST_F(RsaKey, TakesTheDigestOfPssFromTheLengthOfTheData)
{
    for (uint64_t type = DIGEST_SHA1; type <= DIGEST_LAST; ++type) {
        const auto digest = CDigest::Create(type);
        digest->Digest(kMessage.data(), kMessage.size());
        Bytes hash(digest->GetResult(nullptr, DIGEST_FORMAT_RAW));
        digest->GetResult(hash.data(), DIGEST_FORMAT_RAW);

        Start(KEY_MECH_RSA_PSS, KEY_OP_SIGN);
        ASSERT_TRUE(m_key.Process(hash.data(), hash.size()));
        const Bytes signature = GetOutput(m_key);
        Start(KEY_MECH_RSA_PSS + type, KEY_OP_VERIFY);
        EXPECT_TRUE(m_key.Process(kMessage.data(), kMessage.size(), signature.data(), signature.size()));
        Start(KEY_MECH_RSA_PSS, KEY_OP_VERIFY);
        EXPECT_TRUE(m_key.Process(hash.data(), hash.size(), signature.data(), signature.size()));
    }
    Start(KEY_MECH_RSA_PSS, KEY_OP_SIGN);
    EXPECT_TRUE(Fails(KEY_FUNCTION_FAILED, m_key.Process(kMessage.data(), 33)));
}

TEST(ShortRsaKey, SignsWithPssOnlyWhenTheWholeSaltFits)
{
    CRSA key;
    ASSERT_TRUE(key.SetParam(RSA_P_MODULUS_BITS, 1024));
    ASSERT_TRUE(key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\1\0\1", 3));
    ASSERT_TRUE(key.GenerateKey());
    for (const uint64_t digest : {DIGEST_SHA384, DIGEST_SHA512}) {
        ASSERT_TRUE(key.SetParam(KEY_P_MECHANISM, KEY_MECH_RSA_PSS + digest));
        ASSERT_TRUE(key.Init(KEY_OP_SIGN));
        EXPECT_EQ(digest == DIGEST_SHA384, key.Process(kMessage.data(), kMessage.size()));
    }
}

TEST_F(RsaKey, AgreesWithOpensslOnEncryption)
{
    const struct
    {
        uint64_t mechanism;
        std::string options;
    } rows[] = {
        {KEY_MECH_RSA_RAW, "none"},
        {KEY_MECH_RSA_PKCS1, "pkcs1"},
        {KEY_MECH_RSA_OAEP + DIGEST_SHA1, "oaep -pkeyopt rsa_oaep_md:sha1"},
        {KEY_MECH_RSA_OAEP + DIGEST_SHA256, "oaep -pkeyopt rsa_oaep_md:sha256"},
        {KEY_MECH_RSA_OAEP + DIGEST_SHA512, "oaep -pkeyopt rsa_oaep_md:sha512"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.options);
        std::string message = kMessage;
        if (row.mechanism == KEY_MECH_RSA_RAW)
            message.insert(0, 256 - message.size(), '\0');
        const Bytes plain(message.begin(), message.end());
        s_openssl->WriteFile("message", message);
        const std::string options = " -pkeyopt rsa_padding_mode:" + row.options;

        Start(row.mechanism, KEY_OP_ENCRYPT);
        ASSERT_TRUE(m_key.Process(message.data(), message.size())) << m_key.GetLastError();
        s_openssl->WriteFile("cipher", GetOutput(m_key));
        s_openssl->Run("pkeyutl -decrypt -inkey key -in cipher -out plain" + options);
        EXPECT_EQ(plain, s_openssl->ReadFile("plain"));

        s_openssl->Run("pkeyutl -encrypt -pubin -inkey public -in message -out cipher" + options);
        Bytes cipher = s_openssl->ReadFile("cipher");
        Start(row.mechanism, KEY_OP_DECRYPT);
        ASSERT_TRUE(m_key.Process(cipher.data(), cipher.size())) << m_key.GetLastError();
        EXPECT_EQ(plain, GetOutput(m_key));
    }
}

TEST_F(RsaKey, PreparesDataForACard)
{
    CRSA card; // knows only how long the modulus is
    ASSERT_TRUE(card.SetParam(RSA_P_MODULUS_BITS, 2048));
    const auto prepare = [&](uint64_t mechanism, uint64_t operation, const std::string& data) {
        EXPECT_TRUE(card.SetParam(KEY_P_MECHANISM, mechanism));
        EXPECT_TRUE(card.Init(operation | KEY_OP_PREPARE_ONLY));
        EXPECT_TRUE(card.Process(data.data(), data.size())) << card.GetLastError();
        return GetOutput(card);
    };
    const std::string data = "twenty bytes of data";
    Bytes atStart(data.begin(), data.end());
    atStart.resize(256);
    Bytes atEnd(236);
    atEnd.insert(atEnd.end(), data.begin(), data.end());
    Bytes hash(256);
    CSHA256(data.data(), data.size()).GetResult(hash.data(), DIGEST_FORMAT_RAW);

    EXPECT_EQ(atEnd, prepare(KEY_MECH_RSA_RAW, KEY_OP_SIGN, data));
    EXPECT_EQ(atStart, prepare(KEY_MECH_RSA_PKCS1, KEY_OP_SIGN, data));
    EXPECT_EQ(20u, card.GetData(nullptr));
    EXPECT_EQ(hash, prepare(KEY_MECH_RSA_PSS + DIGEST_SHA256, KEY_OP_SIGN, data));
    EXPECT_EQ(atStart, prepare(KEY_MECH_RSA_RAW, KEY_OP_DECRYPT, data));

    // Without the card's part there is no key.
    ASSERT_TRUE(card.SetParam(KEY_P_MECHANISM, KEY_MECH_RSA_PKCS1));
    ASSERT_TRUE(card.Init(KEY_OP_SIGN));
    EXPECT_FALSE(card.Process(data.data(), data.size()));
    EXPECT_EQ(KEY_FUNCTION_FAILED, card.GetLastError());
    // A digest that doesn't fit.
    ASSERT_TRUE(card.SetParam(RSA_P_MODULUS_BITS, 256));
    ASSERT_TRUE(card.SetParam(KEY_P_MECHANISM, KEY_MECH_RSA_PKCS1 + DIGEST_SHA512));
    ASSERT_TRUE(card.Init(KEY_OP_SIGN | KEY_OP_PREPARE_ONLY));
    EXPECT_FALSE(card.Process(data.data(), data.size()));
}

TEST_F(RsaKey, StartsOnlyWhatAMechanismIsFor)
{
    const struct
    {
        uint64_t mechanism;
        uint64_t operation;
        uint64_t code;
    } rows[] = {
        {KEY_MECH_RSA_PKCS1 + DIGEST_SHA256, KEY_OP_ENCRYPT, KEY_MECHANISM_INVALID},
        {KEY_MECH_RSA_PSS, KEY_OP_DECRYPT, KEY_MECHANISM_INVALID},
        {KEY_MECH_RSA_OAEP + DIGEST_SHA1, KEY_OP_SIGN, KEY_MECHANISM_INVALID},
        {KEY_MECH_RSA_OAEP + DIGEST_SHA1, KEY_OP_VERIFY, KEY_MECHANISM_INVALID},
        {KEY_MECH_RSA_PKCS1, 0x1005, KEY_FUNCTION_NOT_SUPPORTED},
        {KEY_MECH_ECDSA + DIGEST_SHA256, KEY_OP_SIGN, KEY_TYPE_INCONSISTENT},
    };
    for (const auto& row : rows) {
        ASSERT_TRUE(m_key.SetParam(KEY_P_MECHANISM, row.mechanism));
        EXPECT_TRUE(Fails(row.code, m_key.Init(row.operation))) << std::hex << row.mechanism;
    }
    for (uint64_t mechanism :
         {0x1010007ul, 0x1000001ul, 0x1020000ul, 0x1020001ul, 0x1040001ul, 0x1030000ul, 0x2000001ul})
        EXPECT_TRUE(Fails(KEY_MECHANISM_INVALID, m_key.SetParam(KEY_P_MECHANISM, mechanism))) << std::hex << mechanism;
    EXPECT_TRUE(Fails(KEY_ATTRIBUTE_TYPE_INVALID, m_key.SetParam(5, 1)));
}

TEST_F(RsaKey, SaysWhatIsWrongWithTheData)
{
    const Bytes bytes(257, 1);
    Start(KEY_MECH_RSA_PKCS1, KEY_OP_SIGN);
    EXPECT_EQ(KEY_STATE_STARTED, m_key.GetState());
    EXPECT_TRUE(Fails(KEY_DATA_INVALID, m_key.Final()));
    EXPECT_TRUE(Fails(KEY_ARGUMENTS_BAD, m_key.Final(bytes.data(), 256)));
    EXPECT_TRUE(Fails(KEY_DATA_LEN_RANGE, m_key.Process(bytes.data(), 257)));
    EXPECT_EQ(KEY_STATE_COMPLETE, m_key.GetState());
    Start(KEY_MECH_RSA_PKCS1, KEY_OP_SIGN);
    EXPECT_TRUE(Fails(KEY_FUNCTION_FAILED, m_key.Process(bytes.data(), 250))); // no room for the padding

    for (uint64_t length : {255, 257}) {
        Start(KEY_MECH_RSA_PKCS1 + DIGEST_SHA1, KEY_OP_VERIFY);
        EXPECT_TRUE(Fails(KEY_SIGNATURE_LEN_RANGE, m_key.Process("x", 1, bytes.data(), length)));
        Start(KEY_MECH_RSA_PKCS1, KEY_OP_DECRYPT);
        EXPECT_TRUE(Fails(KEY_DATA_LEN_RANGE, m_key.Process(bytes.data(), length)));
    }
    Start(KEY_MECH_RSA_PKCS1, KEY_OP_DECRYPT);
    EXPECT_TRUE(Fails(KEY_FUNCTION_NOT_SUPPORTED, m_key.Update(bytes.data(), 256)));
    EXPECT_TRUE(Fails(KEY_FUNCTION_FAILED, m_key.Process(bytes.data(), 256)));
}

TEST_F(RsaKey, ComputesWithTheNumbersItWasGivenLast)
{
    // mbed TLS keeps values that it computed from the numbers before.
    Start(KEY_MECH_RSA_RAW, KEY_OP_SIGN);
    ASSERT_TRUE(m_key.Process(kMessage.data(), kMessage.size()));
    CRSA other;
    ASSERT_TRUE(other.SetParam(RSA_P_MODULUS_BITS, 1024));
    ASSERT_TRUE(other.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\1\0\1", 3));
    ASSERT_TRUE(other.GenerateKey());
    for (uint64_t id = RSA_A_MODULUS; id <= RSA_A_COEFFICIENT; ++id) {
        uint64_t length = 0;
        ASSERT_TRUE(other.GetAttribute(id, nullptr, &length));
        Bytes value(length);
        ASSERT_TRUE(other.GetAttribute(id, value.data(), &length));
        ASSERT_TRUE(m_key.SetAttribute(id, value.data(), length));
    }
    EXPECT_TRUE(m_key.CheckPrivateKey());
    Start(KEY_MECH_RSA_PKCS1, KEY_OP_SIGN);
    ASSERT_TRUE(m_key.Process(kMessage.data(), kMessage.size())) << m_key.GetLastError();
    const Bytes signature = GetOutput(m_key);
    ASSERT_TRUE(other.SetParam(KEY_P_MECHANISM, KEY_MECH_RSA_PKCS1));
    ASSERT_TRUE(other.Init(KEY_OP_VERIFY));
    EXPECT_TRUE(other.Process(kMessage.data(), kMessage.size(), signature.data(), signature.size()));
}

TEST_F(RsaKey, ChecksItsNumbers)
{
    EXPECT_TRUE(m_key.CheckPrivateKey());
    EXPECT_TRUE(m_key.CheckPublicKey());
    uint64_t length = 2;
    uint8_t exponent[4];
    EXPECT_TRUE(Fails(KEY_DATA_LEN_RANGE, m_key.GetAttribute(RSA_A_PUBLIC_EXPONENT, exponent, &length)));
    EXPECT_EQ(3u, length);

    ASSERT_TRUE(m_key.SetAttribute(RSA_A_COEFFICIENT, "\x05", 1));
    EXPECT_TRUE(Fails(KEY_TYPE_INCONSISTENT, m_key.CheckPrivateKey()));
    ASSERT_TRUE(m_key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\x04", 1));
    EXPECT_TRUE(Fails(KEY_TYPE_INCONSISTENT, m_key.CheckPublicKey()));

    int owner = 0;
    m_key.SetUserData(&owner);
    m_key.Clear();
    EXPECT_EQ(nullptr, m_key.GetUserData());
    EXPECT_TRUE(m_key.GetAttribute(RSA_A_MODULUS, nullptr, &length));
    EXPECT_EQ(0u, length);
}

TEST_F(RsaKey, SaysWhyItMakesNoKey)
{
    CRSA key;
    const auto fails = [&](uint64_t code) { return !key.GenerateKey() && key.GetLastError() == code; };
    ASSERT_TRUE(key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\1\0\1", 3));
    EXPECT_TRUE(fails(KEY_ATTRIBUTE_TYPE_INVALID)); // no size
    ASSERT_TRUE(key.SetParam(RSA_P_MODULUS_BITS, 64));
    EXPECT_TRUE(fails(KEY_TYPE_INCONSISTENT));
    ASSERT_TRUE(key.SetParam(RSA_P_MODULUS_BITS, 1ull << 32 | 512));
    EXPECT_TRUE(fails(KEY_TYPE_INCONSISTENT));
    ASSERT_TRUE(key.SetParam(RSA_P_MODULUS_BITS, 1024));
    SetRandomSource([](void*, size_t) { return false; });
    EXPECT_TRUE(fails(KEY_TYPE_INCONSISTENT));
    SetRandomSource(nullptr);
    EXPECT_TRUE(key.GenerateKey()); // what was set is still there
    EXPECT_TRUE(key.CheckPrivateKey());
    ASSERT_TRUE(key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\4", 1));
    EXPECT_TRUE(fails(KEY_TYPE_INCONSISTENT)); // no prime goes with an even exponent
    ASSERT_TRUE(key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\1\0\0\0\1", 5));
    EXPECT_TRUE(fails(KEY_ATTRIBUTE_TYPE_INVALID));
}
