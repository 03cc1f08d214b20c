#include "base/cardlib/files/stored_file_format.h"

#include "base/cardlib/files/lzhuf.h"
#include "base/cardlib/transport/size_code.h"
#include "common/bytes/secure_bytes.h"

#include <algorithm>

namespace cardlib {
namespace {

constexpr uint8_t kChecksumStart = 0xC7;
constexpr uint8_t kChecksumPolynomial = 0x1D;
constexpr size_t kLeastGrowth = 100;
constexpr size_t kLongestCompared = 0x100000;

/// One run of the codec from memory into a buffer.
struct codec_run
{
    const BKMD_CARD_DATA& card;
    const uint8_t* input;
    size_t inputLeft;
    CCardBuffer& output;
    bool outOfMemory = false;
};

int64_t ReadInput(uint8_t* buffer, size_t count, void* context)
{
    codec_run& run = *static_cast<codec_run*>(context);
    count = std::min(count, run.inputLeft);
    std::copy_n(run.input, count, buffer);
    run.input += count;
    run.inputLeft -= count;
    return static_cast<int64_t>(count);
}

int64_t WriteOutput(const uint8_t* buffer, size_t count, void* context)
{
    codec_run& run = *static_cast<codec_run*>(context);
    // Growing by half keeps the copying short, however far a stream expands.
    run.outOfMemory =
        run.output.Append(run.card, buffer, count, std::max(kLeastGrowth, run.output.GetLength() / 2)) != 0;
    return run.outOfMemory ? 0 : static_cast<int64_t>(count);
}

BKMD_RESULT Compress(const BKMD_CARD_DATA& card, const uint8_t* data, size_t length, CCardBuffer& stream)
{
    BKMD_LZHUF_STATE state;
    CScopedWipe wipe(state);
    codec_run run{card, data, length, stream};
    const bool done =
        stream.Reserve(card, length) == 0 && BKMD_LZHUF_Encode(state, ReadInput, &run, WriteOutput, &run) > 0;
    return done ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT Expand(const BKMD_CARD_DATA& card, const CCardBuffer& stream, uint64_t length, CCardBuffer& data)
{
    if (length > kLargestCodedSize)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = data.Reserve(card, stream.GetLength()))
        return result;
    BKMD_LZHUF_STATE state;
    CScopedWipe wipe(state);
    codec_run run{card, stream.GetData(), stream.GetLength(), data};
    if (BKMD_LZHUF_Decode(state, length, ReadInput, &run, WriteOutput, &run) == 0 && data.GetLength() == length)
        return 0;
    return run.outOfMemory ? SCARD_E_NO_MEMORY : SCARD_E_UNEXPECTED;
}

bool HasChecksum(const CCardBuffer& data, uint8_t checksum)
{
    return GetChecksum(data.GetData(), data.GetLength()) == checksum;
}

/// Not for data that is longer than any real file: to compress it could take seconds.
bool IsStreamOf(const BKMD_CARD_DATA& card, const CCardBuffer& stream, const CCardBuffer& data)
{
    if (data.GetLength() > kLongestCompared)
        return false;
    CCardBuffer again;
    return Compress(card, data.GetData(), data.GetLength(), again) == 0 &&
           std::equal(stream.begin(), stream.end(), again.begin(), again.end());
}

} // namespace

uint8_t GetChecksum(const uint8_t* data, size_t length)
{
    uint8_t checksum = kChecksumStart;
    for (size_t i = 0; i < length; ++i) {
        checksum ^= data[i];
        for (int bit = 0; bit < 8; ++bit)
            checksum = static_cast<uint8_t>(checksum << 1 ^ ((checksum & 0x80) != 0 ? kChecksumPolynomial : 0));
    }
    return checksum;
}

BKMD_RESULT PackFile(const BKMD_CARD_DATA& card, bool compressed, const uint8_t* data, size_t length,
                     CCardBuffer& stored)
{
    const uint8_t checksum = GetChecksum(data, length);
    stored.Clear();
    if (BKMD_RESULT result = compressed && length > 0 ? Compress(card, data, length, stored)
                                                      : stored.Append(card, data, length, sizeof checksum))
        return result;
    return stored.Append(card, &checksum, sizeof checksum);
}

BKMD_RESULT UnpackFile(const BKMD_CARD_DATA& card, bool compressed, uint64_t uncompressedLength, CCardBuffer& bytes)
{
    if (bytes.GetLength() < 2)
        return SCARD_E_UNEXPECTED;
    const uint8_t checksum = bytes.end()[-1];
    bytes.Truncate(bytes.GetLength() - 1);

    if (compressed) {
        // A write that was interrupted leaves zeros at the end, also in the place of the checksum. They expand to
        // something, which has that checksum once in 256 times.
        const bool mayBeUnfinished = checksum == 0 && bytes.end()[-1] == 0;
        CCardBuffer data;
        const BKMD_RESULT result = Expand(card, bytes, uncompressedLength, data);
        if (result == SCARD_E_NO_MEMORY)
            return result;
        if (result == 0 && HasChecksum(data, checksum) && (!mayBeUnfinished || IsStreamOf(card, bytes, data))) {
            bytes = std::move(data);
            return 0;
        }
        // Plain bytes may expand to the right length by chance, but then they have that length themselves.
        if ((result == 0 || mayBeUnfinished) && bytes.GetLength() != uncompressedLength)
            return SCARD_E_UNEXPECTED;
    }
    return HasChecksum(bytes, checksum) ? 0 : SCARD_E_UNEXPECTED;
}

} // namespace cardlib
