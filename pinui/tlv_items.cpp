#include "pinui/tlv_items.h"

#include <algorithm>
#include <exception>
#include <functional>

namespace {

constexpr uint64_t kHeaderSize = 8;

uint32_t GetUInt32(const uint8_t* bytes)
{
    uint32_t value;
    memcpy(&value, bytes, sizeof value);
    TLV::SwapByteOrder(&value, sizeof value);
    return value;
}

int32_t ToRemaining(uint64_t size) { return static_cast<int32_t>(std::min<uint64_t>(size, INT32_MAX)); }

} // namespace

void TLV::SwapByteOrder(void* bytes, size_t count)
{
    auto* first = static_cast<uint8_t*>(bytes);
    std::reverse(first, first + count);
}

// --- The whole sequence

TLV::TLV(const TLV& other) { Assign(other); }

TLV::TLV(const TLV& first, const TLV& second)
{
    if (Assign(first))
        AppendItems(second);
}

TLV& TLV::operator=(const TLV& other)
{
    Assign(other);
    return *this;
}

TLV& TLV::operator+=(const TLV& other)
{
    AppendItems(other);
    return *this;
}

void TLV::Own(CSecureBytes&& bytes)
{
    m_owned = std::move(bytes);
    m_size = m_owned.size();
    m_data = m_owned.empty() ? nullptr : m_owned.data();
}

void TLV::Clear() { Own({}); }

bool TLV::MakeOwned() { return m_owned.size() == m_size || AppendParts(nullptr, 0, nullptr, 0); }

bool TLV::Assign(const TLV& other)
{
    if (this == &other)
        return true;
    TLV copy;
    const bool copied = copy.AppendItems(other);
    Own(std::move(copy.m_owned));
    return copied;
}

bool TLV::ReadItem(const uint8_t* data, uint64_t size, uint64_t position, item* out)
{
    if (position > size || size - position < kHeaderSize)
        return false;
    const uint8_t* header = data + position;
    *out = {GetUInt32(header), GetUInt32(header + 4), header + kHeaderSize};
    return out->length <= size - position - kHeaderSize;
}

bool TLV::IsWholeItems(const uint8_t* data, uint64_t size)
{
    if (data == nullptr)
        return size == 0;
    item next;
    for (uint64_t position = 0; position < size; position += kHeaderSize + next.length)
        if (!ReadItem(data, size, position, &next))
            return false;
    return true;
}

bool TLV::SetBuffer(const void* buffer, uint64_t length, bool copy)
{
    const auto* data = static_cast<const uint8_t*>(buffer);
    if (!IsWholeItems(data, length))
        return false;

    // A part of the own bytes can't be borrowed: they are about to go.
    const std::less_equal<const uint8_t*> notAfter;
    const bool isOwn = !m_owned.empty() && notAfter(m_data, data) && notAfter(data, m_data + m_size);
    if (copy || isOwn) {
        TLV taken;
        const bool copied = taken.AppendParts(nullptr, 0, data, length);
        Own(std::move(taken.m_owned));
        return copied;
    }
    Clear();
    m_data = length > 0 ? data : nullptr;
    m_size = length;
    return true;
}

// --- Appending

/// Builds the longer sequence beside the old one: the new bytes may be part of it, and a failure leaves it alone.
bool TLV::AppendParts(const void* header, uint64_t headerSize, const void* data, uint64_t size)
try {
    CSecureBytes grown;
    grown.reserve(m_size + headerSize + size);
    const auto append = [&grown](const void* part, uint64_t partSize) {
        const auto* bytes = static_cast<const uint8_t*>(part);
        grown.insert(grown.end(), bytes, bytes + partSize);
    };
    append(m_data, m_size);
    append(header, headerSize);
    append(data, size);
    Own(std::move(grown));
    return true;
} catch (const std::exception&) {
    return false; // no memory
}

bool TLV::Append(uint32_t tag, uint32_t length, const void* data)
{
    if ((length == 0) != (data == nullptr))
        return false;
    uint32_t header[] = {tag, length};
    for (uint32_t& field : header)
        SwapByteOrder(&field, sizeof field);
    return AppendParts(header, sizeof header, data, length);
}

template <typename T>
bool TLV::AppendNumber(uint32_t tag, T value)
{
    SwapByteOrder(&value, sizeof value);
    return Append(tag, sizeof value, &value);
}

bool TLV::AppendByte(uint32_t tag, uint8_t value) { return AppendNumber(tag, value); }
bool TLV::AppendShort(uint32_t tag, uint16_t value) { return AppendNumber(tag, value); }
bool TLV::AppendInt(uint32_t tag, uint32_t value) { return AppendNumber(tag, value); }
bool TLV::AppendLong(uint32_t tag, uint32_t value) { return AppendNumber(tag, value); }
bool TLV::AppendLongLong(uint32_t tag, uint64_t value) { return AppendNumber(tag, value); }

bool TLV::AppendTLV(uint32_t tag, const TLV& nested)
{
    return nested.m_size <= UINT32_MAX && Append(tag, static_cast<uint32_t>(nested.m_size), nested.m_data);
}

bool TLV::AppendItems(const TLV& other)
{
    return other.m_size == 0 || AppendParts(nullptr, 0, other.m_data, other.m_size);
}

bool TLV::AppendEncoded(const void* data, uint64_t length)
{
    return IsWholeItems(static_cast<const uint8_t*>(data), length) && AppendParts(nullptr, 0, data, length);
}

// The new item is made first: its value may be part of what is cleared.
bool TLV::Set(uint32_t tag, uint32_t length, const void* data)
{
    TLV made;
    const bool done = made.Append(tag, length, data);
    Own(std::move(made.m_owned));
    return done;
}

bool TLV::SetTLV(uint32_t tag, const TLV& nested)
{
    TLV made;
    const bool done = made.AppendTLV(tag, nested);
    Own(std::move(made.m_owned));
    return done;
}

// --- Reading

int32_t TLV::ReadAt(int64_t position, uint32_t* tag, uint32_t* length, const uint8_t** value)
{
    if (tag != nullptr)
        *tag = 0;
    if (length != nullptr)
        *length = 0;
    if (value != nullptr)
        *value = nullptr;
    item next;
    if (tag == nullptr || length == nullptr || value == nullptr || position < 0 ||
        !ReadItem(m_data, m_size, static_cast<uint64_t>(position), &next))
        return -1;

    *tag = next.tag;
    *length = next.length;
    *value = next.length > 0 ? next.value : nullptr;
    m_position = position + static_cast<int64_t>(kHeaderSize + next.length);
    return GetRemaining();
}

int32_t TLV::GetFirst(uint32_t* tag, uint32_t* length, const uint8_t** value) { return ReadAt(0, tag, length, value); }

int32_t TLV::GetNext(uint32_t* tag, uint32_t* length, const uint8_t** value)
{
    return ReadAt(m_position, tag, length, value);
}

template <typename T>
int32_t TLV::ReadNumber(bool first, uint32_t* tag, T* value)
{
    if (value == nullptr)
        return -1;
    uint32_t length;
    const uint8_t* data;
    const int32_t remaining = ReadAt(first ? 0 : m_position, tag, &length, &data);
    if (remaining < 0 || length != sizeof *value)
        return -1;
    memcpy(value, data, sizeof *value);
    SwapByteOrder(value, sizeof *value);
    return remaining;
}

int32_t TLV::GetFirstByte(uint32_t* tag, uint8_t* value) { return ReadNumber(true, tag, value); }
int32_t TLV::GetFirstShort(uint32_t* tag, uint16_t* value) { return ReadNumber(true, tag, value); }
int32_t TLV::GetFirstInt(uint32_t* tag, uint32_t* value) { return ReadNumber(true, tag, value); }
int32_t TLV::GetFirstLong(uint32_t* tag, uint32_t* value) { return ReadNumber(true, tag, value); }
int32_t TLV::GetFirstLongLong(uint32_t* tag, uint64_t* value) { return ReadNumber(true, tag, value); }
int32_t TLV::GetNextByte(uint32_t* tag, uint8_t* value) { return ReadNumber(false, tag, value); }
int32_t TLV::GetNextShort(uint32_t* tag, uint16_t* value) { return ReadNumber(false, tag, value); }
int32_t TLV::GetNextInt(uint32_t* tag, uint32_t* value) { return ReadNumber(false, tag, value); }
int32_t TLV::GetNextLong(uint32_t* tag, uint32_t* value) { return ReadNumber(false, tag, value); }
int32_t TLV::GetNextLongLong(uint32_t* tag, uint64_t* value) { return ReadNumber(false, tag, value); }

bool TLV::Find(uint32_t tag, uint32_t* length, const uint8_t** value, int32_t index) const
{
    item next;
    for (uint64_t position = 0; ReadItem(m_data, m_size, position, &next); position += kHeaderSize + next.length) {
        if (next.tag != tag || index-- > 0)
            continue;
        if (length != nullptr)
            *length = next.length;
        if (value != nullptr)
            *value = next.value;
        return true;
    }
    return false;
}

int32_t TLV::IsFirstTag(uint32_t tag)
{
    if (m_size == 0)
        return -1;
    m_position = 0;
    return IsNextTag(tag);
}

int32_t TLV::IsNextTag(uint32_t tag) const
{
    item next;
    if (m_position < 0 || !ReadItem(m_data, m_size, static_cast<uint64_t>(m_position), &next))
        return -1;
    return next.tag == tag ? 1 : 0;
}

int32_t TLV::GetRemaining() const
{
    const auto position = static_cast<uint64_t>(m_position);
    return m_position < 0 || position > m_size ? -1 : ToRemaining(m_size - position);
}

const uint8_t* TLV::GetCurrent() const { return GetRemaining() > 0 ? m_data + m_position : nullptr; }
