/// One typed value with a number and an optional name.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

enum EAttributeType : uint32_t
{
    ATTR_TYPE_NONE = 0,
    ATTR_TYPE_BYTE = 1,
    ATTR_TYPE_ULONG = 2,
    ATTR_TYPE_STRING = 3,
    ATTR_TYPE_BINARY = 4,
    ATTR_TYPE_BOOL = 5,
    ATTR_TYPE_INT = 6,
    ATTR_TYPE_UINT = 7,
    ATTR_TYPE_LONG = 8,
};

/// Keeps copies of value and name. Setting a value also sets its type; old values are wiped, because some are PINs.
class CAttribute
{
public:
    CAttribute() = default;
    CAttribute(const CAttribute& other);
    virtual ~CAttribute();
    CAttribute& operator=(const CAttribute& other);

    // One for each type. The value's own type decides: give a literal one, as in uint64_t{5}.
    CAttribute(uint64_t id, bool value, const char* name) { SetBool(id, value, name); }
    CAttribute(uint64_t id, uint8_t value, const char* name) { SetByte(id, value, name); }
    CAttribute(uint64_t id, int32_t value, const char* name) { SetInt(id, value, name); }
    CAttribute(uint64_t id, uint32_t value, const char* name) { SetUInt(id, value, name); }
    CAttribute(uint64_t id, int64_t value, const char* name) { SetLong(id, value, name); }
    CAttribute(uint64_t id, uint64_t value, const char* name) { SetULong(id, value, name); }
    CAttribute(uint64_t id, const char* text, const char* name) { SetString(id, text, name); }
    CAttribute(uint64_t id, const void* data, uint64_t size, const char* name) { SetBinary(id, data, size, name); }

    // Number, value and name at once; a null name means none.
    bool SetBool(uint64_t id, bool value, const char* name);
    bool SetByte(uint64_t id, uint8_t value, const char* name);
    bool SetInt(uint64_t id, int32_t value, const char* name);
    bool SetUInt(uint64_t id, uint32_t value, const char* name);
    bool SetLong(uint64_t id, int64_t value, const char* name);
    bool SetULong(uint64_t id, uint64_t value, const char* name);
    bool SetString(uint64_t id, const char* text, const char* name);
    bool SetBinary(uint64_t id, const void* data, uint64_t size, const char* name);

    uint32_t GetType() const { return m_type; }
    uint64_t GetId() const { return m_id; }
    void SetId(uint64_t id) { m_id = id; }
    const char* GetName() const { return m_name; }
    bool SetName(const char* name);
    const uint8_t* GetValue() const { return m_value; }
    uint64_t GetSize() const { return m_size; }

    bool SetBool(bool value);
    bool SetByte(uint8_t value);
    bool SetInt(int32_t value);
    bool SetUInt(uint32_t value);
    bool SetLong(int64_t value);
    bool SetULong(uint64_t value);
    /// Null data with a size stores zero bytes; data with size 0 is refused.
    bool SetBinary(const void* data, uint64_t size);
    /// Length -1 means the text's own; the size never counts the terminating NUL.
    bool SetString(const char* text, int64_t length = -1);

    // 0 or null, and `ok` false, when the attribute is of another type.
    bool GetBool(bool* ok = nullptr) const;
    uint8_t GetByte(bool* ok = nullptr) const;
    int32_t GetInt(bool* ok = nullptr) const;
    uint32_t GetUInt(bool* ok = nullptr) const;
    int64_t GetLong(bool* ok = nullptr) const;
    uint64_t GetULong(bool* ok = nullptr) const;
    const char* GetString(bool* ok = nullptr) const;

    /// Three-way: shorter values come first, equal sizes compare by bytes.
    int Compare(const void* data, uint64_t size) const;
    int Compare(const CAttribute& other) const { return Compare(other.m_value, other.m_size); }
    int Compare(const char* text) const;
    template <typename T, std::enable_if_t<std::is_integral_v<T>, int> = 0>
    int Compare(T value) const
    {
        return Compare(&value, sizeof value);
    }
    bool IsEqual(const CAttribute& other) const { return Compare(other) == 0; }

    void SetModified(bool modified) { m_modified = modified; }
    bool IsModified() const { return m_modified; }

private:
    bool Label(uint64_t id, const char* name, bool stored);
    void CopyFrom(const CAttribute& other);
    bool Store(const void* data, uint64_t size, uint32_t type);
    void Replace(uint8_t* value, uint64_t size, uint32_t type);

    uint32_t m_type = ATTR_TYPE_NONE;
    uint64_t m_id = 0;
    char* m_name = nullptr;
    uint8_t* m_value = nullptr;
    uint64_t m_size = 0;
    bool m_modified = false;
};
