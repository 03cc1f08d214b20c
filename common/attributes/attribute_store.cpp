#include "common/attributes/attribute_store.h"

#include <cstring>
#include <string>

CAttributeStore::CAttributeStore(const CAttributeStore& other) { Assign(&other); }

CAttributeStore::~CAttributeStore() { RemoveAll(); }

CAttribute* CAttributeStore::FindOrAdd(uint64_t id)
{
    if (CAttribute* attribute = Find(id))
        return attribute;
    return Add(new (std::nothrow) CAttribute);
}

CAttribute* CAttributeStore::Add(CAttribute* attribute)
{
    if (attribute == nullptr || m_attributes.PushBack(attribute))
        return attribute;
    delete attribute;
    return nullptr;
}

bool CAttributeStore::SetBool(uint64_t id, bool value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetBool(id, value, name);
}

bool CAttributeStore::SetByte(uint64_t id, uint8_t value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetByte(id, value, name);
}

bool CAttributeStore::SetInt(uint64_t id, int32_t value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetInt(id, value, name);
}

bool CAttributeStore::SetUInt(uint64_t id, uint32_t value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetUInt(id, value, name);
}

bool CAttributeStore::SetLong(uint64_t id, int64_t value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetLong(id, value, name);
}

bool CAttributeStore::SetULong(uint64_t id, uint64_t value, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetULong(id, value, name);
}

bool CAttributeStore::SetString(uint64_t id, const char* text, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetString(id, text, name);
}

bool CAttributeStore::SetBinary(uint64_t id, const void* data, uint64_t size, const char* name)
{
    CAttribute* attribute = FindOrAdd(id);
    return attribute != nullptr && attribute->SetBinary(id, data, size, name);
}

CAttribute* CAttributeStore::GetNext(uint32_t& index) const
{
    const uint32_t wanted = index + 1;
    if (wanted >= GetCount())
        return nullptr;
    auto it = m_attributes.Begin();
    for (uint32_t i = 0; i < wanted; ++i)
        ++it;
    index = wanted;
    return *it;
}

CAttribute* CAttributeStore::Find(uint64_t id) const
{
    for (CAttribute* attribute : m_attributes)
        if (attribute->GetId() == id)
            return attribute;
    return nullptr;
}

CAttribute* CAttributeStore::FindByName(const char* name) const
{
    for (CAttribute* attribute : m_attributes) {
        const char* own = attribute->GetName();
        if (own == name || (own != nullptr && name != nullptr && strcmp(own, name) == 0))
            return attribute;
    }
    return nullptr;
}

bool CAttributeStore::Remove(uint64_t id)
{
    bool found = false;
    for (auto next = m_attributes.Begin(); next != m_attributes.End();) {
        auto it = next;
        ++next;
        if ((*it)->GetId() != id)
            continue;
        delete *it;
        m_attributes.Erase(it);
        found = true;
    }
    return found;
}

void CAttributeStore::RemoveAll()
{
    for (CAttribute* attribute : m_attributes)
        delete attribute;
    m_attributes.RemoveAll();
}

bool CAttributeStore::Assign(const CAttributeStore* other)
{
    if (other == this)
        return true;
    RemoveAll();
    if (other == nullptr)
        return true;
    for (const CAttribute* attribute : other->m_attributes)
        if (Add(new (std::nothrow) CAttribute(*attribute)) == nullptr)
            return false;
    return true;
}

namespace {

/// What a typed getter returns, or nothing of it when there is no attribute.
template <typename T>
T GetTyped(const CAttribute* attribute, T (CAttribute::*getter)(bool*) const, bool* ok)
{
    if (attribute != nullptr)
        return (attribute->*getter)(ok);
    if (ok != nullptr)
        *ok = false;
    return T{};
}

} // namespace

bool CAttributeStore::GetBool(uint64_t id, bool* ok) const { return GetTyped(Find(id), &CAttribute::GetBool, ok); }
uint8_t CAttributeStore::GetByte(uint64_t id, bool* ok) const { return GetTyped(Find(id), &CAttribute::GetByte, ok); }
int32_t CAttributeStore::GetInt(uint64_t id, bool* ok) const { return GetTyped(Find(id), &CAttribute::GetInt, ok); }
uint32_t CAttributeStore::GetUInt(uint64_t id, bool* ok) const { return GetTyped(Find(id), &CAttribute::GetUInt, ok); }
int64_t CAttributeStore::GetLong(uint64_t id, bool* ok) const { return GetTyped(Find(id), &CAttribute::GetLong, ok); }
uint64_t CAttributeStore::GetULong(uint64_t id, bool* ok) const
{
    return GetTyped(Find(id), &CAttribute::GetULong, ok);
}
const char* CAttributeStore::GetString(uint64_t id, bool* ok) const
{
    return GetTyped(Find(id), &CAttribute::GetString, ok);
}

const uint8_t* CAttributeStore::GetBinary(uint64_t id, uint64_t* size, bool* found) const
{
    const CAttribute* attribute = Find(id);
    if (found != nullptr)
        *found = attribute != nullptr;
    if (attribute == nullptr)
        return nullptr;
    if (size != nullptr)
        *size = attribute->GetSize();
    return attribute->GetValue();
}

bool CAttributeStore::IsEqual(const CAttributeStore* other) const
{
    if (other == nullptr || other->GetCount() != GetCount())
        return false;
    auto hasPartner = [other](const CAttribute* attribute) {
        for (const CAttribute* partner : other->m_attributes)
            if (partner->GetType() == attribute->GetType() && partner->IsEqual(*attribute))
                return true;
        return false;
    };
    for (const CAttribute* attribute : m_attributes)
        if (!hasPartner(attribute))
            return false;
    return true;
}

bool CAttributeStore::GetIds(uint64_t* ids, uint32_t* count) const
{
    if (count == nullptr)
        return false;
    const bool fits = ids != nullptr && *count >= GetCount();
    *count = GetCount();
    if (!fits)
        return ids == nullptr;
    for (const CAttribute* attribute : m_attributes)
        *ids++ = attribute->GetId();
    return true;
}

bool CAttributeStore::GetNames(char* buffer, uint64_t* size) const
{
    if (size == nullptr)
        return false;
    std::string names;
    for (const CAttribute* attribute : m_attributes)
        if (attribute->GetName() != nullptr && *attribute->GetName() != 0)
            names.append(attribute->GetName()).push_back(0);
    names.append(names.empty() ? 2 : 1, 0);

    const bool fits = buffer != nullptr && *size >= names.size();
    *size = names.size();
    if (fits)
        memcpy(buffer, names.data(), names.size());
    return fits || buffer == nullptr;
}
