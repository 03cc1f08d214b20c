/// The parameters of a PIN dialog: setting, reading and copying them.
#include "pinui/ui_pin_manager_core.h"

#include "common/log/log.h"

/// Stores a value under the lock. The parameter must be of the given type.
template <typename Set>
bool CUIPinManagerCore::StoreParam(uint64_t id, EAttributeType type, const Set& set)
{
    const ui_pin_param* param = FindUIPinParam(id);
    uint64_t error = kErrorInvalidParameter;
    if (param != nullptr && param->type == type) {
        CTMutexLocker lock(m_lock);
        error = set(param->name) ? 0 : m_params.Find(id) != nullptr ? kErrorCanNotComplete : kErrorNotEnoughMemory;
    }
    LogLeave("CUIPinManager::SetParam( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

bool CUIPinManagerCore::SetParam(uint64_t id, uint64_t value)
{
    LogEnter("CUIPinManager::SetParam(0x%.8lx,0x%.8lx)\n", id, value);
    return StoreParam(id, ATTR_TYPE_ULONG, [&](const char* name) { return m_params.SetULong(id, value, name); });
}

bool CUIPinManagerCore::SetParam(uint64_t id, const char* text)
{
    LogEnter("CUIPinManager::SetParam(0x%.8lx,%p)\n", id, text);
    // An empty text is kept as none: the protocol can't carry one, and a card may well have no label.
    const char* value = text != nullptr && *text != 0 ? text : nullptr;
    return StoreParam(id, ATTR_TYPE_STRING, [&](const char* name) { return m_params.SetString(id, value, name); });
}

bool CUIPinManagerCore::SetParam(uint64_t id, const void* data, uint64_t size)
{
    LogEnter("CUIPinManager::SetParam(0x%.8lx,%p,0x%.8lx)\n", id, data, size);
    const void* value = size > 0 ? data : nullptr;
    return StoreParam(id, ATTR_TYPE_BINARY,
                      [&](const char* name) { return m_params.SetBinary(id, value, size, name); });
}

bool CUIPinManagerCore::StoreAttribute(const CAttribute& attribute)
{
    const uint64_t id = attribute.GetId();
    switch (attribute.GetType()) {
    case ATTR_TYPE_BYTE:
        return CUIPinManagerCore::SetParam(id, uint64_t{attribute.GetByte()});
    case ATTR_TYPE_ULONG:
        return CUIPinManagerCore::SetParam(id, attribute.GetULong());
    case ATTR_TYPE_LONG:
        return CUIPinManagerCore::SetParam(id, static_cast<uint64_t>(attribute.GetLong()));
    case ATTR_TYPE_STRING:
        return CUIPinManagerCore::SetParam(id, attribute.GetString());
    default:
        return CUIPinManagerCore::SetParam(id, attribute.GetValue(), attribute.GetSize());
    }
}

bool CUIPinManagerCore::StoreString(uint64_t id, const char* name, const char* text)
{
    CTMutexLocker lock(m_lock);
    return Report(m_params.SetString(id, text, name) ? 0
                  : m_params.Find(id) != nullptr     ? kErrorCanNotComplete
                                                     : kErrorNotEnoughMemory);
}

bool CUIPinManagerCore::RemoveParam(uint64_t id)
{
    CTMutexLocker lock(m_lock);
    return Report(m_params.Remove(id) ? 0 : kErrorNotFound);
}

void CUIPinManagerCore::Clear()
{
    CTMutexLocker lock(m_lock);
    m_params.RemoveAll();
}

CAttribute* CUIPinManagerCore::FindParam(uint64_t id) const
{
    CTMutexLocker lock(m_lock);
    return m_params.Find(id);
}

uint64_t CUIPinManagerCore::GetParamLong(uint64_t id, bool* found) const
{
    CTMutexLocker lock(m_lock);
    return m_params.GetULong(id, found);
}

const char* CUIPinManagerCore::GetParamString(uint64_t id, bool* found) const
{
    CTMutexLocker lock(m_lock);
    return m_params.GetString(id, found);
}

const uint8_t* CUIPinManagerCore::GetParamBinary(uint64_t id, uint64_t* size, bool* found) const
{
    CTMutexLocker lock(m_lock);
    if (size != nullptr)
        *size = 0;
    return m_params.GetBinary(id, size, found);
}

const char* CUIPinManagerCore::GetParamName(uint64_t id) const
{
    CTMutexLocker lock(m_lock);
    const CAttribute* param = m_params.Find(id);
    return param != nullptr ? param->GetName() : nullptr;
}

bool CUIPinManagerCore::CopyParam(uint64_t id, CAttributeStore& list) const
{
    CTMutexLocker lock(m_lock);
    const CAttribute* param = m_params.Find(id);
    if (param == nullptr)
        return false;
    switch (param->GetType()) {
    case ATTR_TYPE_ULONG:
        return list.SetULong(id, param->GetULong());
    case ATTR_TYPE_STRING:
        return list.SetString(id, param->GetString());
    default:
        return list.SetBinary(id, param->GetValue(), param->GetSize());
    }
}

bool CUIPinManagerCore::GetParamList(CAttributeStore& list) const
{
    CTMutexLocker lock(m_lock);
    return list.Assign(&m_params);
}
