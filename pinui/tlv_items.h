/// The item codec of the PIN dialog protocol. An item is a 4-byte tag, a 4-byte length and the value, all big-endian.
#pragma once

#include "common/bytes/secure_bytes.h"

#include <cstddef>
#include <cstdint>

/// A sequence of whole items, its own or borrowed from a buffer that must outlive it. Changing a borrowed sequence
/// copies it first. What it held is wiped.
///
/// Appending and setting are false on failure, and an append then changes nothing. The readers return how many bytes
/// follow the item just read, so 0 is a success; -1 is none. Their value pointers hold until the sequence changes.
class TLV
{
public:
    TLV() = default;
    TLV(const TLV& other);
    TLV(uint32_t tag, uint32_t length, const void* data) { Append(tag, length, data); }
    TLV(uint32_t tag, const TLV& nested) { AppendTLV(tag, nested); }
    TLV(uint32_t tag, const char* path) { AppendFile(tag, path); }
    TLV(uint32_t tag, uint8_t value) { AppendByte(tag, value); }
    TLV(uint32_t tag, uint16_t value) { AppendShort(tag, value); }
    TLV(uint32_t tag, uint32_t value) { AppendLong(tag, value); }
    TLV(uint32_t tag, uint64_t value) { AppendLongLong(tag, value); }
    TLV(const void* buffer, uint64_t length, bool copy) { SetBuffer(buffer, length, copy); }
    TLV(const TLV& first, const TLV& second);
    virtual ~TLV() = default;

    TLV& operator=(const TLV& other);
    TLV& operator+=(const TLV& other);

    const uint8_t* GetData() const { return m_data; }
    uint64_t GetSize() const { return m_size; }

    void Clear();
    bool MakeOwned();
    bool Assign(const TLV& other);
    /// Takes encoded items, as a copy or borrowed. Anything but whole items is refused and changes nothing.
    bool SetBuffer(const void* buffer, uint64_t length, bool copy);

    // Clear, then append.
    bool Set(uint32_t tag, uint32_t length, const void* data);
    bool SetByte(uint32_t tag, uint8_t value) { return Clear(), AppendByte(tag, value); }
    bool SetShort(uint32_t tag, uint16_t value) { return Clear(), AppendShort(tag, value); }
    bool SetInt(uint32_t tag, uint32_t value) { return Clear(), AppendInt(tag, value); }
    bool SetLong(uint32_t tag, uint32_t value) { return Clear(), AppendLong(tag, value); }
    bool SetLongLong(uint32_t tag, uint64_t value) { return Clear(), AppendLongLong(tag, value); }
    bool SetTLV(uint32_t tag, const TLV& nested);
    bool SetFile(uint32_t tag, const char* path) { return Clear(), AppendFile(tag, path); }

    /// An empty value has no data pointer; one without the other is refused.
    bool Append(uint32_t tag, uint32_t length, const void* data);
    bool AppendByte(uint32_t tag, uint8_t value);
    bool AppendShort(uint32_t tag, uint16_t value);
    bool AppendInt(uint32_t tag, uint32_t value);
    bool AppendLong(uint32_t tag, uint32_t value);
    bool AppendLongLong(uint32_t tag, uint64_t value);
    /// The other sequence becomes the value of one item.
    bool AppendTLV(uint32_t tag, const TLV& nested);
    /// The other's items are added as they are.
    bool AppendItems(const TLV& other);
    bool AppendEncoded(const void* data, uint64_t length);
    /// A file's content becomes the value of one item.
    bool AppendFile(uint32_t tag, const char* path);

    // Only these start a reading; nothing else than a reader moves its position. An empty value reads as null.
    int32_t GetFirst(uint32_t* tag, uint32_t* length, const uint8_t** value);
    int32_t GetNext(uint32_t* tag, uint32_t* length, const uint8_t** value);

    // Numbers must have their exact width; another item is stepped over.
    int32_t GetFirstByte(uint32_t* tag, uint8_t* value);
    int32_t GetFirstShort(uint32_t* tag, uint16_t* value);
    int32_t GetFirstInt(uint32_t* tag, uint32_t* value);
    int32_t GetFirstLong(uint32_t* tag, uint32_t* value);
    int32_t GetFirstLongLong(uint32_t* tag, uint64_t* value);
    int32_t GetNextByte(uint32_t* tag, uint8_t* value);
    int32_t GetNextShort(uint32_t* tag, uint16_t* value);
    int32_t GetNextInt(uint32_t* tag, uint32_t* value);
    int32_t GetNextLong(uint32_t* tag, uint32_t* value);
    int32_t GetNextLongLong(uint32_t* tag, uint64_t* value);

    /// The index-th item with the tag, counted from 0. Its value pointer is never null.
    bool Find(uint32_t tag, uint32_t* length, const uint8_t** value, int32_t index = 0) const;

    // 1 or 0; -1 when there is no such item.
    int32_t IsFirstTag(uint32_t tag);
    int32_t IsNextTag(uint32_t tag) const;

    int32_t GetRemaining() const;
    const uint8_t* GetCurrent() const;

    bool LoadFile(const char* path);
    bool SaveFile(const char* path) const;

    /// Between the host's order and big-endian.
    static void SwapByteOrder(void* bytes, size_t count);

private:
    struct item
    {
        uint32_t tag;
        uint32_t length;
        const uint8_t* value; // behind the header, also of an empty value
    };
    /// False when header and value don't lie inside the sequence.
    static bool ReadItem(const uint8_t* data, uint64_t size, uint64_t position, item* out);
    static bool IsWholeItems(const uint8_t* data, uint64_t size);

    int32_t ReadAt(int64_t position, uint32_t* tag, uint32_t* length, const uint8_t** value);
    template <typename T>
    int32_t ReadNumber(bool first, uint32_t* tag, T* value);

    bool AppendParts(const void* header, uint64_t headerSize, const void* data, uint64_t size);
    template <typename T>
    bool AppendNumber(uint32_t tag, T value);
    void Own(CSecureBytes&& bytes);

    CSecureBytes m_owned; // empty while the items are borrowed
    const uint8_t* m_data = nullptr;
    uint64_t m_size = 0;
    int64_t m_position = -1; // of the next item to read
};
