/// The base of every PKCS#11 object, on the card or in a session.
#pragma once

#include "crypto/asn/asn_node.h"
#include "pkcs11/objects/p11_base.h"
#include "pkcs11/objects/write_rules.h"

class CP11Template;

// Attributes of our own; they are never stored.
constexpr CK_ATTRIBUTE_TYPE CKA_HIDDEN = 0x80000001;
constexpr CK_ATTRIBUTE_TYPE CKA_USER_ID = 0x80000002;
constexpr CK_ATTRIBUTE_TYPE CKA_USER_FLAGS = 0x80000003;

/// A class of objects is a layer: a table of its attributes with their rules, added to those of its base. All refusals
/// are thrown as CP11Exception.
class CP11Object : public CP11Base
{
public:
    CP11Object();

    CK_OBJECT_HANDLE GetHandle() const { return m_handle; }
    void SetHandle(CK_OBJECT_HANDLE handle) { m_handle = handle; }
    /// Whether it is a data object, a certificate or a key.
    bool IsStorageObject() const { return FindAttribute(CKA_TOKEN) != nullptr; }

    /// Every write goes through here. Null with length 0 is the empty value.
    virtual void SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode);

    // Writes in the mode P11_SET_CREATE; true, or an exception.
    bool SetBool(CK_ATTRIBUTE_TYPE type, CK_BBOOL value) override;
    bool SetULong(CK_ATTRIBUTE_TYPE type, CK_ULONG value) override;
    bool SetString(CK_ATTRIBUTE_TYPE type, const char* text, int64_t length = -1) override;
    bool SetBytes(CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length) override;

    /// Whether the attributes agree, once a template was applied in the modes create, copy or generate.
    virtual void Validate(EP11SetMode mode);

    /// What C_GetObjectSize reports.
    CK_ULONG GetSize() const;
    /// Answers C_GetAttributeValue for one attribute.
    void GetAttributeValue(CK_ATTRIBUTE* attribute) const;

    // Whether the object has all these attributes with these values.
    bool MatchTemplate(const CP11Template* attributes) const;
    bool MatchAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count) const;
    bool MatchAttribute(const CK_ATTRIBUTE* attribute) const;
    /// The older generation's name for it.
    bool CompareAttribute(const CK_ATTRIBUTE* attribute) const { return MatchAttribute(attribute); }

    void DumpAttributes() const;

    /// The object as it is stored on the card: no vendor attributes, and of a token object nothing that the card has
    /// elsewhere.
    asn_node_ptr Encode() const;
    /// The same element with the attributes of a template, or without any.
    asn_node_ptr Encode(const CP11Template* attributes) const;
    /// Takes over the values of a stored object of the same class; attributes that it lacks stay.
    void Decode(const asn_node* element);
    /// Leaves the object alone but for CKA_HIDDEN.
    void DecodeToTemplate(const asn_node* element, CP11Template* attributes);

    /// The size of the DER, which is written when there is a buffer.
    static CK_ULONG WriteEncoded(const asn_node* element, uint8_t* buffer = nullptr);
    static asn_node_ptr ParseEncoded(const void* data, CK_ULONG length);

protected:
    /// For the constructors of the classes.
    void AddLayer(const CP11Layer& layer);

    // For Validate: log and throw unless the attribute is as it has to be.
    void RequireValid(bool valid, CK_ATTRIBUTE_TYPE type, CK_RV code = CKR_TEMPLATE_INCONSISTENT) const;
    void RequireValue(CK_ATTRIBUTE_TYPE type, bool present = true) const;

    static const CP11Layer kLayer;

private:
    const CP11AttributeRule* FindRule(CK_ATTRIBUTE_TYPE type) const;
    bool Store(CAttribute& target, EP11Form form, const CK_ATTRIBUTE& attribute) const;
    bool IsSensitive(CK_ATTRIBUTE_TYPE type) const;
    bool IsOnCard(CK_ATTRIBUTE_TYPE type) const;
    const CAttribute& GetHeld(const CK_ATTRIBUTE* attribute) const;
    bool MatchValue(const CAttribute* held, CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG size) const;
    void DumpValue(const CAttribute& attribute) const;
    asn_node_ptr EncodeHeader() const;
    const asn_node* DecodeHeader(const asn_node* element);

    const CP11Layer* m_layer = nullptr;
    CK_OBJECT_HANDLE m_handle = 0;
};
