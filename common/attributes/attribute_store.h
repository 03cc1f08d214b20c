/// An ordered set of typed attributes, found by their number.
#pragma once

#include "common/attributes/attribute.h"
#include "common/list.h"

#include <memory>

/// Owns its attributes. A setter changes the attribute that is there, whatever its type was, or adds one at the end.
class CAttributeStore
{
public:
    CAttributeStore() = default;
    CAttributeStore(const CAttributeStore& other);
    virtual ~CAttributeStore();
    CAttributeStore& operator=(const CAttributeStore&) = delete; // Assign reports failure

    virtual bool SetBool(uint64_t id, bool value, const char* name = nullptr);
    virtual bool SetByte(uint64_t id, uint8_t value, const char* name = nullptr);
    virtual bool SetInt(uint64_t id, int32_t value, const char* name = nullptr);
    virtual bool SetUInt(uint64_t id, uint32_t value, const char* name = nullptr);
    virtual bool SetLong(uint64_t id, int64_t value, const char* name = nullptr);
    virtual bool SetULong(uint64_t id, uint64_t value, const char* name = nullptr);
    virtual bool SetString(uint64_t id, const char* text, const char* name = nullptr);
    virtual bool SetBinary(uint64_t id, const void* data, uint64_t size, const char* name = nullptr);

    /// Start with an index of all ones; null at the end.
    virtual CAttribute* GetNext(uint32_t& index) const;
    virtual CAttribute* Find(uint64_t id) const;
    virtual CAttribute* FindByName(const char* name) const;
    /// Removes every attribute with the number.
    virtual bool Remove(uint64_t id);

    /// Takes over the attribute, also when there is one with its number.
    [[nodiscard]] bool Append(std::unique_ptr<CAttribute> attribute) { return Add(attribute.release()) != nullptr; }
    /// Hands the first attribute with the number to the caller.
    std::unique_ptr<CAttribute> Detach(uint64_t id)
    {
        CAttribute* attribute = Find(id);
        m_attributes.Remove(attribute);
        return std::unique_ptr<CAttribute>(attribute);
    }

    // For range-based loops; don't add or remove inside one.
    CTList<CAttribute*>::iterator begin() const { return m_attributes.begin(); }
    CTList<CAttribute*>::iterator end() const { return m_attributes.end(); }

    bool GetBool(uint64_t id, bool* ok = nullptr) const;
    uint8_t GetByte(uint64_t id, bool* ok = nullptr) const;
    int32_t GetInt(uint64_t id, bool* ok = nullptr) const;
    uint32_t GetUInt(uint64_t id, bool* ok = nullptr) const;
    int64_t GetLong(uint64_t id, bool* ok = nullptr) const;
    uint64_t GetULong(uint64_t id, bool* ok = nullptr) const;
    const char* GetString(uint64_t id, bool* ok = nullptr) const;
    /// Of an attribute of any type; the size is written only when there is one.
    const uint8_t* GetBinary(uint64_t id, uint64_t* size, bool* found = nullptr) const;

    uint32_t GetCount() const { return m_attributes.GetCount(); }
    void RemoveAll();
    bool Assign(const CAttributeStore* other);

    /// Compares types and values; neither numbers nor names count.
    bool IsEqual(const CAttributeStore* other) const;

    // Without an array or buffer: the size that is needed.
    bool GetIds(uint64_t* ids, uint32_t* count) const;
    bool GetNames(char* buffer, uint64_t* size) const;

    /// Lists names and values in a file, or on standard output without a path.
    void Dump(int width, const char* path) const;

private:
    CAttribute* FindOrAdd(uint64_t id);
    CAttribute* Add(CAttribute* attribute);

    CTList<CAttribute*> m_attributes;
};
