/// Attributes as they stand in card files, in objects, templates and containers alike:
/// SEQUENCE { INTEGER type, value }, the value by the kind of its type. Failures are thrown as CP11Exception.
#pragma once

#include "common/attributes/attribute.h"
#include "common/bytes/secure_bytes.h"
#include "crypto/asn/asn_node.h"
#include "pkcs11/api/cryptoki.h"

/// Appends the last child; CKR_HOST_MEMORY also for a child that could not be made.
void AppendNode(const asn_node_ptr& parent, asn_node_ptr child);

asn_node_ptr EncodeAttribute(const CAttribute& attribute);

/// The type of a stored attribute; its value is the next element, which may be missing.
CK_ATTRIBUTE_TYPE DecodeAttributeType(const asn_node* attribute);

/// A stored attribute as an application would pass it.
class CDecodedAttribute
{
public:
    explicit CDecodedAttribute(const asn_node* attribute);

    CDecodedAttribute(const CDecodedAttribute&) = delete;
    CDecodedAttribute& operator=(const CDecodedAttribute&) = delete;

    const CK_ATTRIBUTE& Get() const { return m_attribute; }

private:
    CSecureBytes m_value;
    CK_ATTRIBUTE m_attribute;
};
