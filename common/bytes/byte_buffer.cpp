#include "common/bytes/byte_buffer.h"

#include "common/bytes/hex_text.h"

#include <cstring>

namespace {

/// Pointer and size must be given together.
bool IsHalfARun(const void* data, uint64_t size) { return (data == nullptr) != (size == 0); }

} // namespace

void CBuffer::Clear()
{
    m_bytes.Clear();
    m_position = 0;
}

bool CBuffer::Set(const void* data, uint64_t size, bool copy)
{
    if (IsHalfARun(data, size))
        return false;
    m_position = 0;
    if (data != nullptr && (copy ? m_bytes.Assign({{data, size}}) : m_bytes.Borrow(data, size)))
        return true;
    m_bytes.Clear();
    return false;
}

uint8_t* CBuffer::Alloc(uint64_t size)
{
    Clear();
    return Resize(size);
}

uint8_t* CBuffer::Resize(uint64_t size)
{
    const uint64_t former = GetLength();
    if (size == former)
        return GetData();
    if (size == 0) {
        Clear();
        return nullptr;
    }
    if (!m_bytes.Resize(size))
        return nullptr;
    m_position = 0;
    return size > former ? GetData() + former : GetData();
}

bool CBuffer::Append(const void* data, uint64_t size, bool reverse)
{
    if (IsHalfARun(data, size))
        return false;
    if (size == 0)
        return true;
    const uint64_t former = GetLength();
    if (!m_bytes.Append({{data, size}}))
        return false;
    if (reverse)
        ReverseRange(former, size);
    return true;
}

bool CBuffer::AppendHex(const char* hexText, bool reverse)
{
    if (hexText == nullptr)
        return false;
    const size_t length = strlen(hexText);
    const int64_t size = HexToBytes(hexText, length, nullptr, 0);
    if (size < 0)
        Rewind();
    if (size <= 0)
        return false;
    CBuffer bytes; // the text may lie in this buffer
    if (bytes.Alloc(static_cast<uint64_t>(size)) == nullptr)
        return false;
    HexToBytes(hexText, length, bytes.GetData(), bytes.GetLength());
    return Append(bytes.GetData(), bytes.GetLength(), reverse);
}

bool CBuffer::WriteAt(uint64_t offset, const void* data, uint64_t size, bool reverse)
{
    if (data == nullptr || size == 0 || offset > GetLength() || size > GetLength() - offset)
        return false;
    memmove(GetData() + offset, data, size);
    if (reverse)
        ReverseRange(offset, size);
    return true;
}

bool CBuffer::Read(void* destination, uint64_t size, bool reverse)
{
    const uint8_t* source = nullptr;
    if (destination == nullptr || !ReadPointer(&source, size))
        return false;
    if (size > 0)
        memmove(destination, source, size);
    if (reverse)
        ReverseBytes(destination, size);
    return true;
}

bool CBuffer::ReadPointer(const uint8_t** data, uint64_t size)
{
    if (data == nullptr || size > GetLength() - m_position)
        return false;
    *data = GetData() + m_position;
    m_position += size;
    return true;
}

void CBuffer::ReverseRange(uint64_t offset, uint64_t size)
{
    if (offset <= GetLength() && size <= GetLength() - offset)
        ReverseBytes(GetData() + offset, size);
}

bool CBuffer::ToHexText()
{
    CBuffer text;
    if (GetLength() == 0 || text.Alloc(2 * GetLength()) == nullptr)
        return false;
    BytesToHex(GetData(), GetLength(), reinterpret_cast<char*>(text.GetData()));
    m_bytes.Swap(text.m_bytes);
    m_position = 0;
    return true;
}
