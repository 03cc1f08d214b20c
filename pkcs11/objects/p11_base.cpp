/*
 * Gives typed access to a store of attributes that are looked up by their type. A setter finds the
 * attribute, writes its value in place and records the outcome in its modified flag, which
 * ClearModified resets for all of them; a missing attribute is reported as false. The Add methods
 * instead append new attributes and throw on failure, since the constructors that use them have no
 * result to return.
 */
#include "pkcs11/objects/p11_base.h"

#include "pkcs11/api/p11_exception.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

// Lets a setter write, flag and report in one expression: the flag takes the outcome of this
// write, and the same value is the setter's result.
bool MarkModified(CAttribute* attribute, bool stored)
{
    attribute->SetModified(stored);
    return stored;
}

/// Appends an attribute that `set` fills.
template <typename Set>
void Add(CAttributeStore& attributes, const Set& set)
{
    // Filled before it is appended, so the store never holds a half-made attribute. If filling
    // fails, the unique_ptr frees it as the exception leaves.
    auto attribute = std::make_unique<CAttribute>();
    if (!set(*attribute) || !attributes.Append(std::move(attribute)))
        throw CP11Exception(CKR_HOST_MEMORY);
}

} // namespace

bool HasValue(const CAttribute& attribute, const void* data, CK_ULONG size)
{
    // The order of the tests matters: equal sizes come first, then two empty values match even if
    // `data` is null, and memcmp is reached only with a pointer and a size above 0.
    return attribute.GetSize() == size && (size == 0 || (data && memcmp(attribute.GetValue(), data, size) == 0));
}

CP11Base::CP11Base(const CP11Base& other)
{
    if (!m_attributes.Assign(&other.m_attributes))
        throw CP11Exception(CKR_HOST_MEMORY);
}

bool CP11Base::SetBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value)
{
    CAttribute* attribute = FindAttribute(type);
    return attribute && MarkModified(attribute, attribute->SetByte(value));
}

bool CP11Base::SetULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value)
{
    CAttribute* attribute = FindAttribute(type);
    return attribute && MarkModified(attribute, attribute->SetULong(value));
}

bool CP11Base::SetString(CK_ATTRIBUTE_TYPE type, const char* text, int64_t length)
{
    CAttribute* attribute = FindAttribute(type);
    return attribute && MarkModified(attribute, attribute->SetString(text, length));
}

bool CP11Base::SetBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length)
{
    CAttribute* attribute = FindAttribute(type);
    return attribute && MarkModified(attribute, attribute->SetBinary(data, length));
}

CK_BBOOL CP11Base::GetBool(CK_ATTRIBUTE_TYPE type, bool* found) const { return m_attributes.GetByte(type, found); }
CK_ULONG CP11Base::GetULong(CK_ATTRIBUTE_TYPE type, bool* found) const { return m_attributes.GetULong(type, found); }
const char* CP11Base::GetString(CK_ATTRIBUTE_TYPE type, bool* found) const
{
    return m_attributes.GetString(type, found);
}

const uint8_t* CP11Base::GetBytes(CK_ATTRIBUTE_TYPE type, CK_ULONG* length, bool* found) const
{
    // Gives GetBinary a place for the size even when the caller wants none, and 0 to report if
    // nothing is written there.
    CK_ULONG size = 0;
    const uint8_t* value = m_attributes.GetBinary(type, &size, found);
    if (length != nullptr)
        *length = size;
    return value;
}

void CP11Base::ClearModified()
{
    for (CAttribute* attribute : m_attributes)
        attribute->SetModified(false);
}

bool CP11Base::GetAttributeTypes(CK_ATTRIBUTE_TYPE* types, CK_ULONG* count) const
{
    if (count == nullptr)
        return false;
    // The store counts in 32 bits. A plain cast would turn room for 0x100000000 types into room
    // for 0; the limit keeps it at the largest number that fits. The count is written back whether
    // or not the list was complete, so the caller learns the size to provide.
    auto room = static_cast<uint32_t>(std::min<CK_ULONG>(*count, UINT32_MAX));
    const bool complete = m_attributes.GetIds(types, &room);
    *count = room;
    return complete;
}

bool CP11Base::GetAttributeNames(char* buffer, CK_ULONG* length) const { return m_attributes.GetNames(buffer, length); }

CK_ULONG CP11Base::GetAttributesSize(const CK_ATTRIBUTE_TYPE* types, CK_ULONG count) const
{
    // A null list is accepted only with count 0, and the sum is then 0.
    if ((types == nullptr) != (count == 0))
        throw CP11Exception(CKR_ATTRIBUTE_TYPE_INVALID);
    CK_ULONG total = 0;
    // A type that is missing adds nothing, and one listed twice counts twice: lengths of 128 and 3
    // and an unknown type give 131.
    for (CK_ULONG i = 0; i < count; ++i)
        if (const CAttribute* attribute = FindAttribute(types[i]))
            total += attribute->GetSize();
    return total;
}

void CP11Base::AddBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value, const char* name)
{
    Add(m_attributes, [&](CAttribute& attribute) { return attribute.SetByte(type, value, name); });
}

void CP11Base::AddULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value, const char* name)
{
    Add(m_attributes, [&](CAttribute& attribute) { return attribute.SetULong(type, value, name); });
}

void CP11Base::AddString(CK_ATTRIBUTE_TYPE type, const char* text, const char* name)
{
    Add(m_attributes, [&](CAttribute& attribute) { return attribute.SetString(type, text, name); });
}

void CP11Base::AddBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length, const char* name)
{
    Add(m_attributes, [&](CAttribute& attribute) { return attribute.SetBinary(type, data, length, name); });
}
