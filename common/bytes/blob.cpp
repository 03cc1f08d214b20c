#include "common/bytes/blob.h"

#include <cstring>
#include <cwchar>

namespace {

/// Units of a text before its zero.
uint64_t CountUnits(const uint16_t* text)
{
    uint64_t count = 0;
    while (text[count] != 0)
        ++count;
    return count;
}

} // namespace

CBlob& CBlob::operator=(const CBlob& other)
{
    if (&other != this)
        Set(other);
    return *this;
}

CBlob& CBlob::operator=(const char* text)
{
    if (text != nullptr)
        SetString(text);
    return *this;
}

CBlob& CBlob::operator+=(const CBlob& other)
{
    Insert(other);
    return *this;
}

CBlob& CBlob::operator+=(const char* text)
{
    InsertString(text);
    return *this;
}

/// Takes the place of the contents, which go.
void CBlob::Adopt(CByteBlock& next)
{
    m_bytes.Swap(next);
    m_cursor = nullptr;
}

void CBlob::FreeData()
{
    m_bytes.Clear();
    m_cursor = nullptr;
}

bool CBlob::Set(const CBlob& other)
{
    if (&other == this)
        return MakeOwned();
    if (other.GetLength() > 0)
        return SetData(other.GetData(), other.GetLength(), true);
    FreeData();
    return true;
}

bool CBlob::SetData(const void* data, uint32_t length, bool copy)
{
    if (data != nullptr ? length == 0 : !copy)
        return false;
    if (length == 0) {
        FreeData();
        return true;
    }
    if (!(copy ? m_bytes.Assign({{data, length}}) : m_bytes.Borrow(data, length)))
        return false;
    m_cursor = nullptr;
    return true;
}

bool CBlob::SetString(const char* text)
{
    CByteBlock next;
    if (text != nullptr && (strlen(text) > UINT32_MAX || !next.Assign({{text, strlen(text)}})))
        return false;
    Adopt(next);
    return true;
}

bool CBlob::SetWideString(const uint16_t* text)
{
    CByteBlock next;
    const uint64_t size = text != nullptr ? CountUnits(text) * sizeof *text : 0;
    if (text != nullptr && (size > UINT32_MAX || !next.Assign({{text, size}})))
        return false;
    Adopt(next);
    return true;
}

uint8_t* CBlob::Alloc(uint32_t size) { return SetData(nullptr, size, true) ? GetData() : nullptr; }

bool CBlob::MakeOwned()
{
    if (!m_bytes.IsBorrowed())
        return true;
    m_cursor = nullptr;
    return m_bytes.Resize(m_bytes.GetLength());
}

const char* CBlob::GetString()
{
    const uint32_t length = GetLength();
    if (length == 0)
        return nullptr;
    // Only behind borrowed bytes there is no zero.
    if (GetData()[length - 1] != 0 && !MakeOwned())
        return nullptr;
    return reinterpret_cast<const char*>(GetData());
}

const char* CBlob::GetText() { return IsFormat(BLOB_FORMAT_UTF8) ? GetString() : nullptr; }

bool CBlob::InsertRun(const void* data, uint64_t size, int64_t position)
{
    const uint64_t length = GetLength();
    if (position < -1 || position > GetLength() || size > UINT32_MAX - length)
        return false;
    if (!m_bytes.Insert(position == -1 ? length : static_cast<uint64_t>(position), {{data, size}}))
        return false;
    m_cursor = nullptr;
    return true;
}

uint8_t* CBlob::InsertSpace(uint32_t size, int64_t position)
{
    const uint64_t gap = position == -1 ? GetLength() : static_cast<uint64_t>(position);
    return size > 0 && InsertRun(nullptr, size, position) ? GetData() + gap : nullptr;
}

bool CBlob::InsertData(const void* data, uint32_t size, int64_t position)
{
    if (size == 0)
        return data == nullptr;
    return data != nullptr && InsertRun(data, size, position);
}

bool CBlob::Insert(const CBlob& other, int64_t position)
{
    return other.GetLength() == 0 || InsertRun(other.GetData(), other.GetLength(), position);
}

bool CBlob::InsertString(const char* text, int64_t position)
{
    return text != nullptr && (*text == 0 || InsertRun(text, strlen(text), position));
}

bool CBlob::InsertWideString(const uint16_t* text, int64_t position)
{
    return text != nullptr && (*text == 0 || InsertRun(text, CountUnits(text) * sizeof *text, position));
}

bool CBlob::InsertWideText(const wchar_t* text, int64_t position)
{
    return text != nullptr && (*text == 0 || InsertRun(text, wcslen(text) * sizeof *text, position));
}

uint8_t* CBlob::Resize(uint32_t size)
{
    if (size == GetLength())
        return GetData();
    if (size == 0) {
        FreeData();
        return nullptr;
    }
    if (!m_bytes.Resize(size))
        return nullptr;
    m_cursor = nullptr;
    return GetData();
}

int CBlob::Compare(const void* data, uint32_t length) const
{
    const uint8_t* const own = GetData();
    if ((own == nullptr) != (data == nullptr))
        return own == nullptr ? -1 : 1;
    if (GetLength() != length)
        return GetLength() < length ? -1 : 1;
    return own != nullptr && length > 0 ? memcmp(own, data, length) : 0;
}

int CBlob::Compare(const char* text) const
{
    return Compare(text, text != nullptr ? static_cast<uint32_t>(strlen(text)) : 0);
}

bool CBlob::operator==(const char* text) const
{
    if (text == nullptr || GetData() == nullptr)
        return text == nullptr && GetData() == nullptr;
    const size_t length = strnlen(reinterpret_cast<const char*>(GetData()), GetLength());
    return strlen(text) == length && memcmp(GetData(), text, length) == 0;
}

const char* CBlob::GetFirstString()
{
    m_cursor = GetString();
    return m_cursor != nullptr && *m_cursor != 0 ? m_cursor : nullptr;
}

const char* CBlob::GetNextString()
{
    if (m_cursor == nullptr || *m_cursor == 0)
        return nullptr;
    m_cursor += strlen(m_cursor) + 1;
    if (m_cursor >= reinterpret_cast<const char*>(GetData()) + GetLength())
        m_cursor = nullptr;
    return m_cursor != nullptr && *m_cursor != 0 ? m_cursor : nullptr;
}
