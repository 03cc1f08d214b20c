/// The attributes that an application or a card file lists, typed and in their order.
#pragma once

#include "crypto/asn/asn_node.h"
#include "pkcs11/objects/p11_base.h"

/// Unlike an object, a template has whatever attributes it was built from.
class CP11Template : public CP11Base
{
public:
    CP11Template() = default;
    CP11Template(const CK_ATTRIBUTE* attributes, CK_ULONG count) { Copy(attributes, count); }
    CP11Template(const CK_ATTRIBUTE_TYPE* types, CK_ULONG count) { Copy(types, count); }
    explicit CP11Template(const CP11Base* other) { Copy(other); }

    // Each replaces the content. Null and 0 empty the template; only one of them is CKR_ARGUMENTS_BAD.
    void Copy(const CK_ATTRIBUTE* attributes, CK_ULONG count);
    /// Declares attributes; the setters then give them values.
    void Copy(const CK_ATTRIBUTE_TYPE* types, CK_ULONG count);
    void Copy(const CP11Base* other);

    /// Adds attributes and changes those that differ; true when anything did.
    bool Merge(const CK_ATTRIBUTE* attributes, CK_ULONG count);
    void Clear() { ReleaseAttributes(); }

    /// A SET of all attributes, as it stands in card files.
    asn_node_ptr Encode() const;
    void Decode(const asn_node* set);

    static CK_BBOOL GetBoolValue(const CK_ATTRIBUTE* attribute, bool* found = nullptr);
    static CK_ULONG GetULongValue(const CK_ATTRIBUTE* attribute, bool* found = nullptr);

private:
    void Append(std::unique_ptr<CAttribute> attribute);
};
