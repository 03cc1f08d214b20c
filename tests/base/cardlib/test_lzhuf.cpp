/*
 * Checks the LZHUF coder against fixed streams, the lha program and itself, and then the stored
 * file format with and without compression. A streams object plays both ends of the coder: its
 * callbacks hand out the input and gather the output until a set room is full. The Encode helper
 * runs one such object, and MakeArchive wraps its result for lha. Decoding has to be told the
 * plain length, because the stream does not carry it.
 */
#include "base/cardlib/files/lzhuf.h"
#include "base/cardlib/files/stored_file_format.h"
#include "tests/base/cardlib/test_cards.h"
#include "tests/common/temporary_folder.h"
#include "tests/support/read_command.h"

namespace {

struct streams
{
    Bytes input;
    size_t read = 0;
    Bytes output{};
    size_t room = SIZE_MAX;
    int64_t whenFull = 0;
    int flushes = 0;

    int64_t Encode() { return BKMD_LZHUF_Encode(*std::make_unique<BKMD_LZHUF_STATE>(), Read, this, Write, this); }
    int64_t Decode(size_t length)
    {
        return BKMD_LZHUF_Decode(*std::make_unique<BKMD_LZHUF_STATE>(), length, Read, this, Write, this);
    }

    // Hands out one byte however much was asked for, so the coder has to cope with short reads; 0
    // means that the input has ended.
    static int64_t Read(uint8_t* buffer, size_t, void* context)
    {
        auto& self = *static_cast<streams*>(context);
        if (self.read == self.input.size())
            return 0;
        *buffer = self.input[self.read++];
        return 1;
    }
    static int64_t Write(const uint8_t* buffer, size_t count, void* context)
    {
        auto& self = *static_cast<streams*>(context);
        // A piece is taken whole or not at all; whenFull is then returned in place of the count.
        if (self.output.size() + count > self.room)
            return self.whenFull;
        // A null buffer is the flush; its count has to be zero, or the insert below would read
        // from null.
        self.flushes += buffer == nullptr;
        self.output.insert(self.output.end(), buffer, buffer + count);
        return count;
    }
};

Bytes Encode(const Bytes& data)
{
    streams run{data};
    EXPECT_EQ(static_cast<int64_t>(data.size()), run.Encode());
    EXPECT_EQ(1, run.flushes);
    return run.output;
}

Bytes LittleEndian(uint32_t value, size_t length)
{
    return slice({uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)}, 0, length);
}

/// An LHA archive, header level 0, with one file in the method -lh1-.
std::string MakeArchive(const Bytes& data)
{
    // The CRC runs over the plain data, not the stream, low bit first. A single byte 0x80 is
    // shifted down to 1 in seven steps, and the eighth makes it 0xA001.
    uint16_t crc = 0;
    for (uint8_t byte : data) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
    }
    const Bytes stream = Encode(data);
    const Bytes header = bytesOf("-lh1-") + LittleEndian(stream.size(), 4) + LittleEndian(data.size(), 4) +
                         Hex("00002100 20 00 01") + bytesOf("f") + LittleEndian(crc, 2);
    uint8_t sum = 0;
    for (uint8_t byte : header)
        sum += byte;
    // The size, here 23, and the sum, which wraps at 256, cover neither themselves nor the stream.
    // The zero byte at the end stands where the next header would begin and ends the archive.
    const Bytes archive = Bytes{uint8_t(header.size()), sum} + header + stream + Bytes(1);
    return std::string(archive.begin(), archive.end());
}

/// Frequencies like the Fibonacci numbers, in an order without repetitions, make the deepest trees.
Bytes MakeLopsidedNoise()
{
    Bytes data;
    const Bytes noise = MakeNoise(200000, 5);
    // The trailing zero bits of one noise byte set the range of the next: after an odd byte the
    // value stays below 8, after 2 below 16, and from five zero bits on it is unchanged. Zero is
    // kept apart because __builtin_ctz is undefined for it.
    for (size_t i = 0; i + 1 < noise.size(); i += 2)
        data.push_back(noise[i] != 0 ? noise[i + 1] % (1 << __builtin_ctz(noise[i]) << 3) : noise[i + 1]);
    return data;
}

} // namespace

TEST(Lzhuf, KnownStreams)
{
    const std::pair<std::string, const char*> rows[] = {
        {"a", "F680"},
        {"abc", "F6FBBDE0"},
        {"abcabcabcabc", "F6FBBDF24020"},
        {std::string(100, 'A'), "E6F340160000"},
        {std::string(10, ' '), "930000"},
    };
    for (const auto& [text, stream] : rows) {
        EXPECT_EQ(stream, Text(Encode(bytesOf(text))));
        streams back{Hex(stream)};
        EXPECT_EQ(0, back.Decode(text.size()));
        EXPECT_EQ(bytesOf(text), back.output);
    }
    EXPECT_EQ(Encode({0}), Encode({}));
}

TEST(Lzhuf, ExpandsAsFarAsItIsTold)
{
    streams two{Hex("F6FBBDE0")}, forty = two, intoAMatch{Hex("F6FBBDF24020")};
    EXPECT_EQ(0, two.Decode(2));
    EXPECT_EQ(bytesOf("ab"), two.output);
    EXPECT_EQ(-1, forty.Decode(40));
    EXPECT_EQ(bytesOf("abc"), forty.output);
    // The fourth byte lies inside a match, which is copied to its end, so the output can be longer
    // than the length asked for: 12 bytes instead of 4.
    EXPECT_EQ(0, intoAMatch.Decode(4));
    EXPECT_EQ(bytesOf("abcabcabcabc"), intoAMatch.output);
}

TEST(Lzhuf, NeverReportsSuccessWhenAByteWasNotTaken)
{
    for (int64_t whenFull : {0, -7}) {
        streams encoding{bytesOf("abc"), 0, {}, 2, whenFull}, decoding{Hex("F6FBBDE0"), 0, {}, 2, whenFull};
        // A writer that returns 0 has taken nothing, which becomes -1; its own negative code comes
        // through unchanged.
        EXPECT_EQ(whenFull < 0 ? whenFull : -1, encoding.Encode());
        EXPECT_EQ(whenFull < 0 ? whenFull : -1, decoding.Decode(3));
    }
    BKMD_LZHUF_STATE state;
    // A missing callback has to be noticed before the other one is called, since that one would
    // follow its null context.
    EXPECT_EQ(-2, BKMD_LZHUF_Encode(state, nullptr, nullptr, streams::Write, nullptr));
    EXPECT_EQ(-2, BKMD_LZHUF_Decode(state, 1, streams::Read, nullptr, nullptr, nullptr));
}

// The long ones have the symbol tree rebuilt on their way, and matches at every distance.
TEST(Lzhuf, LhaExpandsOurStreamsAndSoDoWe)
{
    const CTemporaryFolder folder;
    const Bytes far = MakeNoise(4000, 6);
    for (const Bytes& data : {bytesOf("abcabcabcabc"), Bytes(5000), far + far + far, MakeNoise(60000, 7),
                              MakeNoise(200000, 8, 4), MakeLopsidedNoise()}) {
        SCOPED_TRACE(data.size());
        EXPECT_TRUE(data == bytesOf(ReadCommand("lha pq " + folder.Write("test.lzh", MakeArchive(data)))));
        streams back{Encode(data)};
        EXPECT_EQ(0, back.Decode(data.size()));
        EXPECT_TRUE(data == back.output);
    }
    // Noise hardly shrinks, so 12000 bytes fit into 4600 only if the second and third copies are
    // found 4000 bytes back.
    EXPECT_LT(Encode(far + far + far).size(), 4600u);
}

TEST(StoredFile, KnownChecksums)
{
    for (const auto& [text, checksum] : {std::pair<std::string, int>{"", 0xC7}, {"abc", 0x41}, {"123456789", 0x99}})
        EXPECT_EQ(checksum, cardlib::GetChecksum(bytesOf(text).data(), text.size()));
}

TEST(StoredFile, EveryShortFileComesBackWhetherItWasCompressedOrNot)
{
    CScriptedCard card;
    for (uint32_t seed = 0; seed < 700; ++seed) {
        // Some single bytes make a stream of one byte.
        const Bytes data = seed < 256 ? Bytes{uint8_t(seed)} : MakeNoise(2 + seed % 5, seed);
        // Unpacking is called with the same arguments in both rounds, so the call does not tell it
        // how the file was packed.
        for (bool compressed : {true, false}) {
            CCardBuffer bytes;
            ASSERT_EQ(kOk, cardlib::PackFile(card, compressed, data.data(), data.size(), bytes));
            ASSERT_EQ(kOk, cardlib::UnpackFile(card, true, data.size(), bytes)) << Text(data);
            EXPECT_EQ(data, ToBytes(bytes));
        }
    }
}
