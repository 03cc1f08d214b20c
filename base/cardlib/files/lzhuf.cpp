#include "base/cardlib/files/lzhuf.h"

#include <algorithm>

using namespace lzhuf;

namespace {

// The lower 6 bits of a position travel as they are. Its upper 6 bits have a canonical prefix code, in which the
// nearest positions are shortest.
constexpr int kPlainPositionBits = 6;
constexpr int kShortestPrefix = 3;
constexpr int kPrefixesByLength[] = {1, 3, 8, 12, 24, 16};

/// The caller's two streams, by bytes and by bits. After the first error they are left alone, and reading gives zeros.
class CStreams
{
public:
    CStreams(BKMD_LZHUF_READ read, void* readContext, BKMD_LZHUF_WRITE write, void* writeContext)
        : m_read(read), m_readContext(readContext), m_write(write), m_writeContext(writeContext),
          m_error(read == nullptr || write == nullptr ? BK_MD_LZHUF_BAD_ARGUMENT : 0)
    {}

    bool HasFailed() const { return m_error != 0; }

    /// False at the end of the input.
    bool ReadByte(uint8_t& byte)
    {
        const int64_t count = HasFailed() ? 0 : m_read(&byte, 1, m_readContext);
        if (count < 0)
            m_error = count;
        return count > 0;
    }

    void WriteByte(uint8_t byte)
    {
        const int64_t count = HasFailed() ? m_error : m_write(&byte, 1, m_writeContext);
        if (count <= 0)
            m_error = count < 0 ? count : BK_MD_LZHUF_FAILED;
    }

    int ReadBits(int count)
    {
        int bits = 0;
        for (; count > 0; --count) {
            if (m_unreadBits == 0 && !ReadByte(m_input)) {
                m_error = HasFailed() ? m_error : BK_MD_LZHUF_FAILED;
                return 0;
            }
            m_unreadBits = (m_unreadBits + 7) % 8;
            bits = bits << 1 | (m_input >> m_unreadBits & 1);
        }
        return bits;
    }

    void WriteBits(uint32_t bits, int count)
    {
        m_output = m_output << count | bits;
        for (m_unwrittenBits += count; m_unwrittenBits >= 8; m_unwrittenBits -= 8)
            WriteByte(static_cast<uint8_t>(m_output >> (m_unwrittenBits - 8)));
    }

    /// Fills the last byte with zero bits and flushes. Returns the first error, or 0.
    int64_t Finish()
    {
        WriteBits(0, (8 - m_unwrittenBits) % 8);
        return HasFailed() ? m_error : std::min<int64_t>(0, m_write(nullptr, 0, m_writeContext));
    }

private:
    const BKMD_LZHUF_READ m_read;
    void* const m_readContext;
    const BKMD_LZHUF_WRITE m_write;
    void* const m_writeContext;
    int64_t m_error;

    uint8_t m_input = 0;
    int m_unreadBits = 0;
    uint64_t m_output = 0;
    int m_unwrittenBits = 0;
};

void WriteSymbol(CStreams& streams, CSymbolTree& symbols, int symbol)
{
    const CSymbolTree::code code = symbols.GetCode(symbol);
    streams.WriteBits(code.bits, code.length);
    symbols.Update(symbol);
}

int ReadSymbol(CStreams& streams, CSymbolTree& symbols)
{
    int walk = symbols.StartWalk();
    while (!CSymbolTree::IsAtSymbol(walk))
        walk = symbols.Step(walk, streams.ReadBits(1));
    const int symbol = CSymbolTree::GetSymbol(walk);
    symbols.Update(symbol);
    return symbol;
}

void WritePosition(CStreams& streams, int position)
{
    int rank = position >> kPlainPositionBits; // among the prefixes of the present length
    int firstPrefix = 0;
    int length = kShortestPrefix;
    for (const int* count = kPrefixesByLength; rank >= *count; ++count, ++length) {
        rank -= *count;
        firstPrefix = (firstPrefix + *count) * 2;
    }
    streams.WriteBits(firstPrefix + rank, length);
    streams.WriteBits(position % (1 << kPlainPositionBits), kPlainPositionBits);
}

int ReadPosition(CStreams& streams)
{
    int rank = streams.ReadBits(kShortestPrefix);
    int shorterPrefixes = 0;
    // The code is complete: the longest prefixes take all that is left.
    for (const int* count = kPrefixesByLength; rank >= *count; ++count) {
        rank = (rank - *count) * 2 + streams.ReadBits(1);
        shorterPrefixes += *count;
    }
    return (shorterPrefixes + rank) << kPlainPositionBits | streams.ReadBits(kPlainPositionBits);
}

class CEncoder
{
public:
    CEncoder(BKMD_LZHUF_STATE& state, CStreams& streams) : m_state(state), m_streams(streams) {}

    /// Returns the number of bytes read. An empty input is coded as one zero byte.
    int64_t Run()
    {
        Start();
        do {
            for (int coded = CodeNext(); coded > 0; --coded)
                Advance();
        } while (m_ahead > 0 && !m_streams.HasFailed());
        return m_bytesRead;
    }

private:
    bool ReadInto(int place)
    {
        uint8_t byte = 0;
        m_inputEnded = m_inputEnded || !m_streams.ReadByte(byte);
        if (m_inputEnded)
            return false;
        m_state.ring.Put(place, byte);
        ++m_bytesRead;
        return true;
    }

    void Start()
    {
        m_state.matches.Reset();
        while (m_ahead < kLongestMatch && ReadInto(m_place + m_ahead))
            ++m_ahead;
        for (int back = 1; back <= kLongestMatch; ++back)
            m_state.matches.Insert(m_state.ring, m_place - back);
        m_match = m_state.matches.Insert(m_state.ring, m_place);
    }

    /// Returns how many bytes it has coded.
    int CodeNext()
    {
        const int length = std::min(m_match.length, m_ahead);
        if (length < kShortestMatch) {
            WriteSymbol(m_streams, m_state.symbols, *m_state.ring.At(m_place));
            return 1;
        }
        WriteSymbol(m_streams, m_state.symbols, kLiterals + length - kShortestMatch);
        WritePosition(m_streams, m_match.position);
        return length;
    }

    /// The oldest byte of the ring makes room for the next one of the input.
    void Advance()
    {
        const int oldest = Wrap(m_place + kLongestMatch);
        m_state.matches.Remove(oldest);
        if (!ReadInto(oldest))
            --m_ahead;
        m_place = Wrap(m_place + 1);
        if (m_ahead > 0)
            m_match = m_state.matches.Insert(m_state.ring, m_place);
    }

    BKMD_LZHUF_STATE& m_state;
    CStreams& m_streams;
    int m_place = kFirstPlace; // of the next byte to code
    int m_ahead = 0;           // bytes that are read and not coded yet
    match m_match{0, 0};
    int64_t m_bytesRead = 0;
    bool m_inputEnded = false;
};

} // namespace

int64_t BKMD_LZHUF_Encode(BKMD_LZHUF_STATE& state, BKMD_LZHUF_READ read, void* readContext, BKMD_LZHUF_WRITE write,
                          void* writeContext)
{
    CStreams streams(read, readContext, write, writeContext);
    state.ring.Reset();
    state.symbols.Reset();
    const int64_t bytesRead = CEncoder(state, streams).Run();
    const int64_t error = streams.Finish();
    return error != 0 ? error : bytesRead;
}

int64_t BKMD_LZHUF_Decode(BKMD_LZHUF_STATE& state, uint64_t length, BKMD_LZHUF_READ read, void* readContext,
                          BKMD_LZHUF_WRITE write, void* writeContext)
{
    CStreams streams(read, readContext, write, writeContext);
    state.ring.Reset();
    state.symbols.Reset();
    int place = kFirstPlace;
    uint64_t written = 0;
    const auto put = [&](uint8_t byte) {
        streams.WriteByte(byte);
        state.ring.Put(place, byte);
        place = Wrap(place + 1);
        ++written;
    };
    while (written < length && !streams.HasFailed()) {
        const int symbol = ReadSymbol(streams, state.symbols);
        if (symbol < kLiterals) {
            put(static_cast<uint8_t>(symbol));
            continue;
        }
        const int distance = ReadPosition(streams) + 1;
        for (int left = symbol - kLiterals + kShortestMatch; left > 0; --left)
            put(*state.ring.At(Wrap(place - distance)));
    }
    return streams.Finish();
}
