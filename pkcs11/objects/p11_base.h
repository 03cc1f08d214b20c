/// The common base of all that has PKCS#11 attributes: slots, tokens, sessions, templates, objects and containers.
#pragma once

#include "common/attributes/attribute_store.h"
#include "pkcs11/api/cryptoki.h"

/// Applications pass on CK_UNAVAILABLE_INFORMATION as the length of a value that they did not get.
constexpr bool IsLengthImpossible(CK_ULONG length) { return length > INT64_MAX; }

/// Whether the value has this size and these bytes, whatever the type.
bool HasValue(const CAttribute& attribute, const void* data, CK_ULONG size);

/// Holds exactly the attributes that its constructors add; the setters change their values and never add one.
class CP11Base
{
public:
    CP11Base() = default;
    CP11Base(const CP11Base& other);
    virtual ~CP11Base() = default;
    CP11Base& operator=(const CP11Base&) = delete;

    // False, and nothing changed, when there is no such attribute.
    virtual bool SetBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value);
    virtual bool SetULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value);
    /// Length -1 means the text's own.
    virtual bool SetString(CK_ATTRIBUTE_TYPE type, const char* text, int64_t length = -1);
    virtual bool SetBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length);

    // 0 or null, and `found` false, when there is none or it holds something else.
    CK_BBOOL GetBool(CK_ATTRIBUTE_TYPE type, bool* found = nullptr) const;
    CK_ULONG GetULong(CK_ATTRIBUTE_TYPE type, bool* found = nullptr) const;
    const char* GetString(CK_ATTRIBUTE_TYPE type, bool* found = nullptr) const;
    /// The value of an attribute of any kind.
    const uint8_t* GetBytes(CK_ATTRIBUTE_TYPE type, CK_ULONG* length = nullptr, bool* found = nullptr) const;

    CAttribute* FindAttribute(CK_ATTRIBUTE_TYPE type) const { return m_attributes.Find(type); }
    std::unique_ptr<CAttribute> DetachAttribute(CK_ATTRIBUTE_TYPE type) { return m_attributes.Detach(type); }
    void ReleaseAttributes() { m_attributes.RemoveAll(); }
    void ClearModified();

    /// For range-based loops.
    const CAttributeStore& GetAttributes() const { return m_attributes; }

    // Without an array or buffer: the size that is needed. Too small a one: false, and that size.
    bool GetAttributeTypes(CK_ATTRIBUTE_TYPE* types, CK_ULONG* count) const;
    /// Each name with its NUL, and one more NUL at the end.
    bool GetAttributeNames(char* buffer, CK_ULONG* length) const;
    /// The sum of the value lengths of those listed types that are there.
    CK_ULONG GetAttributesSize(const CK_ATTRIBUTE_TYPE* types, CK_ULONG count) const;

protected:
    // For constructors; CKR_HOST_MEMORY when the attribute can't be made.
    void AddBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value, const char* name);
    void AddULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value, const char* name);
    void AddString(CK_ATTRIBUTE_TYPE type, const char* text, const char* name);
    void AddBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length, const char* name);

    CAttributeStore m_attributes;
};
