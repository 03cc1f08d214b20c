#include "common/attributes/attribute.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>

namespace {

/// A copy with a NUL behind it; null data gives zero bytes. Null when there is no memory.
uint8_t* Duplicate(const void* data, uint64_t size)
{
    if (size == ~uint64_t{0})
        return nullptr;
    auto* copy = new (std::nothrow) uint8_t[size + 1];
    if (copy == nullptr)
        return nullptr;
    if (data != nullptr)
        memcpy(copy, data, size);
    else
        memset(copy, 0, size);
    copy[size] = 0;
    return copy;
}

template <typename T>
T GetNumber(const CAttribute& attribute, uint32_t type, bool* ok)
{
    T value{};
    bool fits = attribute.GetType() == type && attribute.GetValue() != nullptr && attribute.GetSize() == sizeof value;
    if (fits)
        memcpy(&value, attribute.GetValue(), sizeof value);
    if (ok != nullptr)
        *ok = fits;
    return value;
}

} // namespace

CAttribute::CAttribute(const CAttribute& other) { CopyFrom(other); }

CAttribute::~CAttribute()
{
    Replace(nullptr, 0, ATTR_TYPE_NONE);
    delete[] m_name;
}

CAttribute& CAttribute::operator=(const CAttribute& other)
{
    if (this != &other)
        CopyFrom(other);
    return *this;
}

void CAttribute::CopyFrom(const CAttribute& other)
{
    m_id = other.m_id;
    if (other.m_type == ATTR_TYPE_STRING)
        SetString(other.GetString());
    else
        SetBinary(other.m_value, other.m_size);
    SetName(other.m_name);
    m_type = other.m_type;
    m_modified = other.m_modified;
}

bool CAttribute::Label(uint64_t id, const char* name, bool stored)
{
    m_id = id;
    return SetName(name) && stored;
}

bool CAttribute::SetBool(uint64_t id, bool value, const char* name) { return Label(id, name, SetBool(value)); }
bool CAttribute::SetByte(uint64_t id, uint8_t value, const char* name) { return Label(id, name, SetByte(value)); }
bool CAttribute::SetInt(uint64_t id, int32_t value, const char* name) { return Label(id, name, SetInt(value)); }
bool CAttribute::SetUInt(uint64_t id, uint32_t value, const char* name) { return Label(id, name, SetUInt(value)); }
bool CAttribute::SetLong(uint64_t id, int64_t value, const char* name) { return Label(id, name, SetLong(value)); }
bool CAttribute::SetULong(uint64_t id, uint64_t value, const char* name) { return Label(id, name, SetULong(value)); }
bool CAttribute::SetString(uint64_t id, const char* text, const char* name) { return Label(id, name, SetString(text)); }
bool CAttribute::SetBinary(uint64_t id, const void* data, uint64_t size, const char* name)
{
    return Label(id, name, SetBinary(data, size));
}

bool CAttribute::SetName(const char* name)
{
    // Copied before the old one goes: the caller may pass the attribute's own name.
    auto* copy = name ? reinterpret_cast<char*>(Duplicate(name, strlen(name))) : nullptr;
    delete[] m_name;
    m_name = copy;
    return copy != nullptr || name == nullptr;
}

bool CAttribute::SetBool(bool value) { return Store(&value, sizeof value, ATTR_TYPE_BOOL); }
bool CAttribute::SetByte(uint8_t value) { return Store(&value, sizeof value, ATTR_TYPE_BYTE); }
bool CAttribute::SetInt(int32_t value) { return Store(&value, sizeof value, ATTR_TYPE_INT); }
bool CAttribute::SetUInt(uint32_t value) { return Store(&value, sizeof value, ATTR_TYPE_UINT); }
bool CAttribute::SetLong(int64_t value) { return Store(&value, sizeof value, ATTR_TYPE_LONG); }
bool CAttribute::SetULong(uint64_t value) { return Store(&value, sizeof value, ATTR_TYPE_ULONG); }

bool CAttribute::SetBinary(const void* data, uint64_t size)
{
    if (data != nullptr && size == 0)
        return false;
    if (size == 0) {
        Replace(nullptr, 0, ATTR_TYPE_BINARY);
        return true;
    }
    return Store(data, size, ATTR_TYPE_BINARY);
}

bool CAttribute::SetString(const char* text, int64_t length)
{
    if (text == nullptr) {
        Replace(nullptr, 0, ATTR_TYPE_STRING);
        return true;
    }
    return Store(text, length < 0 ? strlen(text) : static_cast<uint64_t>(length), ATTR_TYPE_STRING);
}

/// The data may lie in the old value.
bool CAttribute::Store(const void* data, uint64_t size, uint32_t type)
{
    uint8_t* copy = Duplicate(data, size);
    Replace(copy, copy ? size : 0, type);
    return copy != nullptr;
}

void CAttribute::Replace(uint8_t* value, uint64_t size, uint32_t type)
{
    SecureWipe(m_value, m_size);
    delete[] m_value;
    m_value = value;
    m_size = size;
    m_type = type;
}

bool CAttribute::GetBool(bool* ok) const { return GetNumber<uint8_t>(*this, ATTR_TYPE_BOOL, ok) != 0; }
uint8_t CAttribute::GetByte(bool* ok) const { return GetNumber<uint8_t>(*this, ATTR_TYPE_BYTE, ok); }
int32_t CAttribute::GetInt(bool* ok) const { return GetNumber<int32_t>(*this, ATTR_TYPE_INT, ok); }
uint32_t CAttribute::GetUInt(bool* ok) const { return GetNumber<uint32_t>(*this, ATTR_TYPE_UINT, ok); }
int64_t CAttribute::GetLong(bool* ok) const { return GetNumber<int64_t>(*this, ATTR_TYPE_LONG, ok); }
uint64_t CAttribute::GetULong(bool* ok) const { return GetNumber<uint64_t>(*this, ATTR_TYPE_ULONG, ok); }

const char* CAttribute::GetString(bool* ok) const
{
    bool isString = m_type == ATTR_TYPE_STRING;
    if (ok != nullptr)
        *ok = isString;
    return isString ? reinterpret_cast<const char*>(m_value) : nullptr;
}

int CAttribute::Compare(const void* data, uint64_t size) const
{
    if (m_value == nullptr && data != nullptr)
        return -1;
    if (m_value != nullptr && data == nullptr)
        return 1;
    if (m_size != size)
        return m_size > size ? 1 : -1;
    return size > 0 ? memcmp(m_value, data, size) : 0;
}

int CAttribute::Compare(const char* text) const { return Compare(text, text ? strlen(text) : 0); }
