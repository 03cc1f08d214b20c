/// The byte buffer of the card side: commands are put together in it, answers taken apart.
#pragma once

#include "common/bytes/byte_block.h"

#include <cstdint>

/// Wipes whatever it frees. With `reverse` the bytes of that operation are turned round, which makes integers
/// big-endian on the way in and brings them back on the way out.
class CBuffer
{
public:
    CBuffer() = default;
    CBuffer(uint8_t value, bool reverse) { AppendByte(value, reverse); }
    CBuffer(uint16_t value, bool reverse) { AppendUInt16(value, reverse); }
    CBuffer(uint32_t value, bool reverse) { AppendUInt32(value, reverse); }
    CBuffer(const void* data, uint64_t size, bool copy) { Set(data, size, copy); }
    CBuffer(const CBuffer& other) { Set(other); }
    explicit CBuffer(const char* hexText, bool reverse = false) { AppendHex(hexText, reverse); }
    /// A length in the place of `reverse` does not compile. Bytes with their length take the third argument, `copy`.
    template <typename Length>
    CBuffer(const char* text, Length length) = delete;
    virtual ~CBuffer() = default;
    CBuffer& operator=(const CBuffer& other)
    {
        Set(other);
        return *this;
    }

    void Clear();
    /// Without a copy the caller keeps the bytes alive. False, and the buffer empty, when no bytes are given.
    bool Set(const void* data, uint64_t size, bool copy);
    bool Set(const CBuffer& other) { return Set(other.GetData(), other.GetLength(), true); }
    uint8_t* Alloc(uint64_t size);
    /// Points to the added bytes when the buffer grew, else to the start.
    uint8_t* Resize(uint64_t size);

    uint8_t* GetData() const { return m_bytes.GetData(); }
    uint64_t GetLength() const { return m_bytes.GetLength(); }

    bool Append(const void* data, uint64_t size, bool reverse = false);
    bool AppendByte(uint8_t value, bool reverse = false) { return Append(&value, sizeof value, reverse); }
    bool AppendUInt16(uint16_t value, bool reverse) { return Append(&value, sizeof value, reverse); }
    bool AppendUInt32(uint32_t value, bool reverse) { return Append(&value, sizeof value, reverse); }
    /// Pairs of hex digits, with blanks and line ends between them; all or nothing.
    bool AppendHex(const char* hexText, bool reverse = false);
    template <typename Length>
    bool AppendHex(const char* text, Length length) = delete;

    // In place: the buffer never grows.
    bool WriteAt(uint64_t offset, const void* data, uint64_t size, bool reverse = false);
    bool WriteByteAt(uint64_t offset, uint8_t value, bool reverse = false)
    {
        return WriteAt(offset, &value, sizeof value, reverse);
    }
    bool WriteUInt16At(uint64_t offset, uint16_t value, bool reverse)
    {
        return WriteAt(offset, &value, sizeof value, reverse);
    }
    bool WriteUInt32At(uint64_t offset, uint32_t value, bool reverse)
    {
        return WriteAt(offset, &value, sizeof value, reverse);
    }

    // From the read position, which moves on only when all bytes are there.
    bool Read(void* destination, uint64_t size, bool reverse = false);
    bool ReadByte(uint8_t* destination, bool reverse = false) { return Read(destination, 1, reverse); }
    bool ReadUInt16(uint16_t* destination, bool reverse) { return Read(destination, 2, reverse); }
    bool ReadUInt32(uint32_t* destination, bool reverse) { return Read(destination, 4, reverse); }
    bool ReadPointer(const uint8_t** data, uint64_t size);
    bool HasMore() const { return m_position < GetLength(); }
    void Rewind() { m_position = 0; }

    void ReverseRange(uint64_t offset, uint64_t size);
    void Reverse() { ReverseRange(0, GetLength()); }
    static void ReverseBytes(void* buffer, uint64_t count) { ::ReverseBytes(buffer, count); }
    /// Replaces the contents by their hex text, with a terminating zero that the length doesn't count.
    bool ToHexText();

private:
    CByteBlock m_bytes;
    uint64_t m_position = 0;
};
