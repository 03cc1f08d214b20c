/// Bytes or text that grow, convert, and load from files.
#pragma once

#include "common/bytes/byte_block.h"

#include <cstdarg>
#include <cstdint>
#include <cstdio>

enum EBlobFormat
{
    BLOB_FORMAT_UTF8 = 0,
    BLOB_FORMAT_HEX = 1,
    BLOB_FORMAT_HEX0X = 2,
    BLOB_FORMAT_UTF16 = 3,
    BLOB_FORMAT_UCS4 = 4,
};

/// Owns its bytes or borrows the caller's. A position counts bytes from the start; -1 is the end. Pointers die with the
/// next change. An operation that fails changes nothing.
class CBlob
{
public:
    CBlob() = default;
    CBlob(const CBlob& other) { Set(other); }
    explicit CBlob(uint8_t value) { SetByte(value); }
    explicit CBlob(uint32_t value) { SetUInt32(value); }
    explicit CBlob(uint64_t value) { SetUInt64(value); }
    CBlob(const char* text) { SetString(text); }
    explicit CBlob(const uint16_t* text) { SetWideString(text); }
    explicit CBlob(const wchar_t* text) { InsertWideText(text); }
    CBlob(const void* data, uint32_t length, bool copy) { SetData(data, length, copy); }
    virtual ~CBlob() = default;

    CBlob& operator=(const CBlob& other);
    CBlob& operator=(const char* text);
    CBlob& operator+=(const CBlob& other);
    CBlob& operator+=(const char* text);

    // Replace the whole contents. Numbers stand in the machine's byte order.
    bool Set(const CBlob& other);
    /// Null data gives zero bytes. Without a copy the caller keeps the bytes alive.
    bool SetData(const void* data, uint32_t length, bool copy);
    bool SetString(const char* text);
    bool SetWideString(const uint16_t* text);
    bool SetByte(uint8_t value) { return SetData(&value, sizeof value, true); }
    bool SetUInt32(uint32_t value) { return SetData(&value, sizeof value, true); }
    bool SetUInt64(uint64_t value) { return SetData(&value, sizeof value, true); }
    uint8_t* Alloc(uint32_t size);
    void Clear() { FreeData(); }
    void FreeData();
    bool MakeOwned();

    uint8_t* GetData() const { return m_bytes.GetData(); }
    uint32_t GetLength() const { return static_cast<uint32_t>(m_bytes.GetLength()); }
    /// NUL-terminated, whatever the contents; null when there are none.
    const char* GetString();
    /// The same, but null when the contents are not text.
    const char* GetText();
    const char* GetCString() { return GetText(); } // its name in the older generation

    uint8_t* InsertSpace(uint32_t size, int64_t position = -1);
    bool InsertData(const void* data, uint32_t size, int64_t position = -1);
    bool Insert(const CBlob& other, int64_t position = -1);
    bool InsertByte(uint8_t value, int64_t position = -1) { return InsertData(&value, sizeof value, position); }
    bool InsertUInt32(uint32_t value, int64_t position = -1) { return InsertData(&value, sizeof value, position); }
    bool InsertUInt64(uint64_t value, int64_t position = -1) { return InsertData(&value, sizeof value, position); }
    bool InsertString(const char* text, int64_t position = -1);
    bool InsertWideString(const uint16_t* text, int64_t position = -1);
    /// Characters of four bytes.
    bool InsertWideText(const wchar_t* text, int64_t position = -1);

    uint8_t* Resize(uint32_t size);
    /// Side -1 fills before the contents, 1 after them, any other on both sides.
    bool Pad(int side, uint8_t fill, uint32_t size);
    /// Side 1 trims the start, 0 the end.
    bool Trim(uint8_t ch, int side);
    bool TrimNonAlnum(int side);
    void MakeUpper();
    void MakeLower();
    bool ReplaceByte(uint8_t from, uint8_t to);
    bool Replace(const char* find, const char* replacement);
    /// By characters when the contents look like UCS-4 or UTF-16 text, else by bytes; in the older generation always by
    /// bytes.
    void Reverse();
    static void ReverseBytes(void* buffer, uint64_t count) { ::ReverseBytes(buffer, count); }

    /// Three-way: shorter contents come first, equal lengths compare by bytes.
    int Compare(const void* data, uint32_t length) const;
    int Compare(const CBlob& other) const { return Compare(other.GetData(), other.GetLength()); }
    int Compare(const char* text) const;
    bool operator==(const CBlob& other) const { return Compare(other) == 0; }
    bool operator==(const char* text) const;

    bool Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool FormatV(const char* format, va_list args);
    bool InsertFormat(int64_t position, const char* format, ...) __attribute__((format(printf, 3, 4)));
    bool InsertFormatV(int64_t position, const char* format, va_list args);

    bool LoadFromFile(const char* path);
    /// Size -1 reads to the end.
    bool ReadFromFile(FILE* file, int64_t size = -1);
    bool SaveToFile(const char* path) const;
    bool WriteToFile(FILE* file) const;

    bool IsFormat(int format) const;
    static bool IsUtf8Text(const void* data, uint32_t length);
    static bool IsHexText(const void* data, uint32_t length);
    static bool IsHex0xText(const void* data, uint32_t length);
    static bool IsUtf16Text(const void* data, uint32_t length);
    static bool IsUcs4Text(const void* data, uint32_t length);
    /// From the format to bytes or UTF-8.
    bool Decode(int format);
    /// The separator and the line width are those of BytesToHex.
    bool Encode(int format, const char* separator = nullptr, int width = 0);

    // Walk through strings that each end with a zero byte, the list with an empty one or with the contents.
    const char* GetFirstString();
    const char* GetNextString();

    void HexDump() const;

private:
    static const int kLongestFormatted; // in characters

    void Adopt(CByteBlock& next);
    bool InsertRun(const void* data, uint64_t size, int64_t position);
    template <typename Test>
    bool TrimWhile(int side, const Test& test);
    template <typename Converter>
    bool Convert(const Converter& convert);

    CByteBlock m_bytes;
    const char* m_cursor = nullptr; // of the walk through strings
};
