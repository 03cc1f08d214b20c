/*
 * Checks AES, DES and Camellia against openssl, whole and in pieces, and pins down errors,
 * padding, size queries and the handling of keys. A cipher gets its key value, IV and mode first,
 * then Init with a direction, and then either one Process or a run of Update calls ended by Final.
 * The output calls take the room in the length argument and give back the bytes used, and with a
 * null output they only tell the size. The helpers hide this protocol, and MakeAes returns a key
 * on which Init has already run.
 */
#include "crypto/keys/symmetric_ciphers.h"

#include "common/bytes/hex_text.h"
#include "common/random_source.h"
#include "tests/crypto/openssl.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>

namespace {

using Bytes = std::vector<uint8_t>;

// Anything but AES and DES becomes Camellia, so a new algorithm needs a case of its own.
std::unique_ptr<CKeySymetric> MakeKey(uint64_t algorithm)
{
    switch (algorithm) {
    case SYM_ALG_AES:
        return std::make_unique<CAES>();
    case SYM_ALG_DES:
        return std::make_unique<CDES>();
    default:
        return std::make_unique<CCAMELLIA>();
    }
}

// The bytes differ from run to run, which is why expected values come from openssl or from a
// second pass and not from a table.
Bytes MakeBytes(uint64_t length)
{
    Bytes bytes(length);
    EXPECT_TRUE(FillRandom(bytes.data(), length));
    return bytes;
}

// The size query leaves the operation as it was, so the same data can follow. The size told may be
// more than is written, as when padding is taken off, so the result is cut to the second length.
Bytes Process(CKeySymetric& key, const Bytes& data)
{
    uint64_t length = 0;
    EXPECT_TRUE(key.Process(data.data(), data.size(), nullptr, &length));
    Bytes output(length);
    EXPECT_TRUE(key.Process(data.data(), data.size(), output.data(), &length)) << key.GetLastError();
    output.resize(length);
    return output;
}

/// The data in pieces of random length, each turned in the buffer it came in, as PKCS#11 allows.
Bytes ProcessInPieces(CKeySymetric& key, const Bytes& data, std::minstd_rand& random)
{
    Bytes output;
    Bytes buffer;
    for (size_t at = 0; at < data.size();) {
        // Between 1 and 50 bytes, but never more than are left, so pieces end inside blocks as
        // well as on their borders.
        const size_t size = std::min<size_t>(1 + random() % 50, data.size() - at);
        buffer.assign(data.begin() + at, data.begin() + at + size);
        // Input and output share this buffer. An Update can give back more than it was fed, since
        // bytes held from earlier calls come out too.
        buffer.resize(size + 32); // as much as can wait from before
        uint64_t length = buffer.size();
        EXPECT_TRUE(key.Update(buffer.data(), size, buffer.data(), &length)) << key.GetLastError();
        output.insert(output.end(), buffer.begin(), buffer.begin() + length);
        at += size;
    }
    // One block of the largest size is enough for what Final can still write.
    buffer.resize(16);
    uint64_t length = buffer.size();
    EXPECT_TRUE(key.Final(buffer.data(), &length)) << key.GetLastError();
    output.insert(output.end(), buffer.begin(), buffer.begin() + length);
    return output;
}

/// An AES key that is ready to go.
std::unique_ptr<CAES> MakeAes(uint64_t mode, uint64_t direction)
{
    auto key = std::make_unique<CAES>();
    const Bytes zeros(16);
    EXPECT_TRUE(key->SetAttribute(SYM_A_VALUE, zeros.data(), 16));
    EXPECT_TRUE(key->SetAttribute(SYM_A_IV, zeros.data(), 16));
    EXPECT_TRUE(key->SetParam(SYM_P_MODE, mode));
    // Comes last because Init tests key, mode and IV together.
    EXPECT_TRUE(key->Init(direction));
    return key;
}

} // namespace

TEST(KeySymetric, AgreesWithOpensslWholeAndInPieces)
{
    const struct
    {
        uint64_t algorithm;
        // For DES this selects the variant: 8 bytes are single DES, 16 are triple DES with two
        // keys and 24 with three.
        uint64_t keyLength;
        const char* name;
    } ciphers[] = {
        {SYM_ALG_AES, 16, "aes-128"},           {SYM_ALG_AES, 24, "aes-192"},
        {SYM_ALG_AES, 32, "aes-256"},           {SYM_ALG_DES, 8, "des"},
        {SYM_ALG_DES, 16, "des-ede"},           {SYM_ALG_DES, 24, "des-ede3"},
        {SYM_ALG_CAMELLIA, 16, "camellia-128"}, {SYM_ALG_CAMELLIA, 24, "camellia-192"},
        {SYM_ALG_CAMELLIA, 32, "camellia-256"},
    };
    const struct
    {
        uint64_t mode;
        const char* name;
        // openssl pads unless told otherwise, so the modes without padding need -nopad.
        const char* options;
        // 208 is a multiple of both block sizes, 8 and 16, as the modes without padding require.
        // With padding it gains a whole block, 216 or 224 bytes, while 203 is filled up to 208.
        uint64_t length;
    } modes[] = {
        {SYM_MODE_ECB, "-ecb", " -nopad", 208},
        {SYM_MODE_CBC, "-cbc", " -nopad", 208},
        {SYM_MODE_CBC_PAD, "-cbc", "", 208},
        {SYM_MODE_CBC_PAD, "-cbc", "", 203},
    };
    const COpenssl openssl;
    // Without a seed it yields the same piece lengths in every run; only keys and data change.
    std::minstd_rand random;
    for (const auto& cipher : ciphers) {
        for (const auto& mode : modes) {
            const std::string name = std::string(cipher.name) + mode.name;
            SCOPED_TRACE(name + " " + std::to_string(mode.mode) + ", " + std::to_string(mode.length) + " bytes");
            const auto key = MakeKey(cipher.algorithm);
            uint64_t block = 0;
            ASSERT_TRUE(key->GetParam(SYM_P_BLOCK_SIZE, &block));
            const Bytes value = MakeBytes(cipher.keyLength);
            const Bytes iv = MakeBytes(block);
            const Bytes plain = MakeBytes(mode.length);
            ASSERT_TRUE(key->SetAttribute(SYM_A_VALUE, value.data(), value.size()));
            ASSERT_TRUE(key->SetParam(SYM_P_MODE, mode.mode));
            // The IV is set anew before each Init, so every pass starts the chain from the same
            // value.
            const auto start = [&](uint64_t direction) {
                EXPECT_TRUE(key->SetAttribute(SYM_A_IV, iv.data(), iv.size()));
                EXPECT_TRUE(key->Init(direction)) << key->GetLastError();
            };

            openssl.WriteFile("plain", plain);
            // Single DES is in openssl's legacy provider, and naming one provider means that the
            // default has to be named too. Triple DES in ECB mode goes by its bare name there,
            // without "-ecb".
            std::string arguments = "enc -provider legacy -provider default -in plain -out cipher -K " +
                                    ToHexText(value.data(), value.size()) + mode.options + " -" +
                                    (name == "des-ede-ecb"    ? "des-ede"
                                     : name == "des-ede3-ecb" ? "des-ede3"
                                                              : name);
            if (mode.mode != SYM_MODE_ECB)
                arguments += " -iv " + ToHexText(iv.data(), iv.size());
            openssl.Run(arguments);
            const Bytes expected = openssl.ReadFile("cipher");

            start(SYM_DIR_ENCRYPT);
            EXPECT_EQ(expected, Process(*key, plain));
            start(SYM_DIR_DECRYPT);
            EXPECT_EQ(plain, Process(*key, expected));
            // The random generator runs on, so each round cuts the data elsewhere while the result
            // must stay the same.
            for (int i = 0; i < 20; ++i) {
                start(SYM_DIR_ENCRYPT);
                EXPECT_EQ(expected, ProcessInPieces(*key, plain, random));
                start(SYM_DIR_DECRYPT);
                EXPECT_EQ(plain, ProcessInPieces(*key, expected, random));
            }
        }
    }
}

TEST(KeySymetric, SaysWhatIsWrong)
{
    CAES key;
    const uint8_t bytes[64] = {};
    uint8_t output[64];
    uint64_t length = sizeof output;
    const auto fails = [&](uint64_t code, bool result) { return !result && key.GetLastError() == code; };

    // Without a key the length is 0, which is reported as a wrong size.
    EXPECT_TRUE(fails(KEY_SIZE_RANGE, key.Init(SYM_DIR_ENCRYPT)));
    EXPECT_TRUE(fails(KEY_SIZE_RANGE, key.SetAttribute(SYM_A_VALUE, bytes, 20)));
    EXPECT_TRUE(fails(KEY_SIZE_RANGE, key.GenerateKey(20)));
    // An IV has to be as long as the block, 16 bytes for AES. Length 0 is the exception and clears
    // it, as the end of this test shows.
    EXPECT_TRUE(fails(KEY_MECHANISM_PARAM_INVALID, key.SetAttribute(SYM_A_IV, bytes, 8)));
    // The block size belongs to the algorithm and can only be read.
    EXPECT_TRUE(fails(KEY_ATTRIBUTE_TYPE_INVALID, key.SetParam(SYM_P_BLOCK_SIZE, 8)));

    ASSERT_TRUE(key.SetAttribute(SYM_A_VALUE, bytes, 16));
    EXPECT_TRUE(fails(KEY_ARGUMENTS_BAD, key.Init(0x30000000)));
    ASSERT_TRUE(key.Init(SYM_DIR_ENCRYPT));
    // Final closes a run of updates; straight after Init there is none.
    EXPECT_TRUE(fails(KEY_OPERATION_NOT_INITIALIZED, key.Final(output, &length)));
    // Without padding only whole blocks can be worked on, and 15 bytes are one short.
    EXPECT_TRUE(fails(KEY_DATA_LEN_RANGE, key.Process(bytes, 15, output, &length)));

    ASSERT_TRUE(key.SetParam(SYM_P_MODE, SYM_MODE_CBC_PAD));
    EXPECT_TRUE(fails(KEY_MECHANISM_PARAM_INVALID, key.Init(SYM_DIR_DECRYPT))); // no IV
    ASSERT_TRUE(key.SetAttribute(SYM_A_IV, bytes, 16));
    // Turning padding off contradicts the mode with padding, so Init refuses the pair although the
    // IV is now there.
    ASSERT_TRUE(key.SetParam(SYM_P_PADDING, SYM_PADDING_OFF));
    EXPECT_TRUE(fails(KEY_MECHANISM_PARAM_INVALID, key.Init(SYM_DIR_DECRYPT)));
    ASSERT_TRUE(key.SetAttribute(SYM_A_IV, nullptr, 0));
    EXPECT_TRUE(key.GetAttribute(SYM_A_IV, nullptr, &length));
    EXPECT_EQ(0u, length);
}

TEST(KeySymetric, WorksOnlyBetweenInitAndReset)
{
    CAES key;
    const Bytes bytes = MakeBytes(16);
    Bytes output(16);
    uint64_t length = output.size();
    ASSERT_TRUE(key.SetAttribute(SYM_A_VALUE, bytes.data(), 16));
    ASSERT_TRUE(key.SetAttribute(SYM_A_IV, bytes.data(), 16));
    ASSERT_TRUE(key.SetParam(SYM_P_MODE, SYM_MODE_CBC));
    // Key, IV and mode are all set, but without Init nothing is processed, and the failed call
    // must leave the IV as it was.
    EXPECT_FALSE(key.Process(bytes.data(), 16, output.data(), &length));
    EXPECT_EQ(KEY_GENERAL_ERROR, key.GetLastError());
    EXPECT_TRUE(key.GetAttribute(SYM_A_IV, output.data(), &length));
    EXPECT_EQ(bytes, output); // the IV is still there

    ASSERT_TRUE(key.Init(SYM_DIR_ENCRYPT));
    // Reset ends the operation, so a further Process needs a new Init.
    key.Reset();
    EXPECT_FALSE(key.Process(bytes.data(), 16, output.data(), &length));
}

TEST(KeySymetric, HoldsTheLastBlockBackWhilePaddingMayFollow)
{
    const uint8_t data[64] = {};
    uint8_t output[64];
    const auto update = [&](CKeySymetric& key, uint64_t size) {
        uint64_t length = sizeof output;
        EXPECT_TRUE(key.Update(data, size, output, &length));
        return length;
    };
    auto key = MakeAes(SYM_MODE_CBC_PAD, SYM_DIR_DECRYPT);
    // Of two whole blocks only the first comes out: the second may be the last, and then its
    // padding has to be taken off in Final.
    EXPECT_EQ(16u, update(*key, 32));

    key = MakeAes(SYM_MODE_CBC_PAD, SYM_DIR_DECRYPT);
    EXPECT_EQ(0u, update(*key, 16));
    // Now 24 bytes wait, but no second block is complete, so still nothing is released.
    EXPECT_EQ(0u, update(*key, 8));
    uint64_t length = sizeof output;
    // 24 is no multiple of 16, so the data can't be the output of a padded cipher.
    EXPECT_FALSE(key->Final(output, &length));
    EXPECT_EQ(KEY_DATA_LEN_RANGE, key->GetLastError());
}

TEST(KeySymetric, ChangesNothingWhenAskedForTheSize)
{
    const Bytes data = MakeBytes(16);
    auto key = MakeAes(SYM_MODE_ECB, SYM_DIR_ENCRYPT);
    const Bytes expected = Process(*key, data);

    key = MakeAes(SYM_MODE_ECB, SYM_DIR_ENCRYPT);
    Bytes output(16);
    // Any value but 0, so that the 0 expected below must come from the call.
    uint64_t length = 99;
    EXPECT_TRUE(key->Update(data.data(), 5, nullptr, &length));
    EXPECT_EQ(0u, length);
    length = output.size();
    // The same five bytes again: had the size query kept them, ten would be waiting now and the
    // block at the end would come out wrong.
    EXPECT_TRUE(key->Update(data.data(), 5, output.data(), &length));
    EXPECT_EQ(0u, length);

    length = 15; // too short: told, and nothing is lost
    // 5 + 11 bytes make a block, which needs 16. The call takes no input and tells the size, so it
    // can be repeated unchanged with more room.
    EXPECT_FALSE(key->Update(data.data() + 5, 11, output.data(), &length));
    EXPECT_EQ(KEY_DATA_LEN_RANGE, key->GetLastError());
    EXPECT_EQ(16u, length);
    EXPECT_TRUE(key->Update(data.data() + 5, 11, output.data(), &length));
    EXPECT_EQ(expected, output);
}

TEST(KeySymetric, RefusesPaddingThatIsNone)
{
    const struct
    {
        // The last byte n must be 1 to 16 and the last n bytes must all equal it. 030303 is good
        // and 030203 is not; 00, 11 hex (17) and FF are out of range, and sixteen times 10 hex is
        // a full block of padding.
        const char* block;
        bool good;
    } rows[] = {
        {"00000000000000000000000000000001", true},  {"10101010101010101010101010101010", true},
        {"00000000000000000000000000030303", true},  {"00000000000000000000000000030203", false},
        {"00000000000000000000000000000000", false}, {"11111111111111111111111111111111", false},
        {"000000000000000000000000000000FF", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.block);
        // Encrypted without padding, so that the decrypting side finds exactly this block and
        // takes its end for padding.
        const Bytes cipher = Process(*MakeAes(SYM_MODE_CBC, SYM_DIR_ENCRYPT), FromHexText(row.block));
        uint8_t output[16];
        uint64_t length = sizeof output;
        auto key = MakeAes(SYM_MODE_CBC_PAD, SYM_DIR_DECRYPT);
        EXPECT_EQ(row.good, key->Process(cipher.data(), cipher.size(), output, &length));
        EXPECT_EQ(row.good ? KEY_OK : KEY_ENCRYPTED_DATA_INVALID, key->GetLastError());
        key = MakeAes(SYM_MODE_CBC_PAD, SYM_DIR_DECRYPT);
        length = sizeof output;
        // Update succeeds even for bad padding, because it only holds the block back; the verdict
        // comes in Final.
        EXPECT_TRUE(key->Update(cipher.data(), cipher.size(), output, &length));
        length = sizeof output;
        EXPECT_EQ(row.good, key->Final(output, &length));
    }
}

TEST(KeySymetric, GivesEveryGeneratedDesByteOddParity)
{
    // With true the key insists on odd parity in each byte; the default used at the end takes any
    // value.
    CDES key(true);
    ASSERT_TRUE(key.GenerateKey(24));
    EXPECT_TRUE(key.HasKey());
    uint8_t value[24];
    uint64_t length = sizeof value;
    ASSERT_TRUE(key.GetAttribute(SYM_A_VALUE, value, &length));
    for (uint8_t byte : value)
        EXPECT_EQ(1, __builtin_popcount(byte) % 2);

    // One flipped bit makes the parity of the last byte even, which is enough to have the whole
    // value refused.
    value[23] ^= 1;
    EXPECT_FALSE(key.SetAttribute(SYM_A_VALUE, value, sizeof value));
    EXPECT_EQ(KEY_TYPE_INCONSISTENT, key.GetLastError());
    EXPECT_TRUE(CDES().SetAttribute(SYM_A_VALUE, value, sizeof value));
}

TEST(KeySymetric, HasNoKeyWhenThereAreNoRandomBytes)
{
    CAES key;
    // A good key comes first, to show that a failed generation doesn't leave the old one in use.
    ASSERT_TRUE(key.GenerateKey(16));
    SetRandomSource([](void*, size_t) { return false; });
    EXPECT_FALSE(key.GenerateKey(16));
    // Put back before anything else, because later tests draw from the same source.
    SetRandomSource(nullptr);
    EXPECT_EQ(KEY_GENERAL_ERROR, key.GetLastError());
    EXPECT_FALSE(key.HasKey());
}
