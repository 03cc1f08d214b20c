#include "pkcs11/objects/attribute_codec.h"

#include "pkcs11/api/const_tables.h"
#include "pkcs11/api/p11_exception.h"

namespace {

asn_node_ptr MakeNode(const char* identifier, const void* content = nullptr, uint64_t length = 0)
{
    return asn_node_ptr(asn_node_new_hex(identifier, content, length));
}

/// Only the low 32 bits count, as a signed number: that is how all stored numbers are.
asn_node_ptr EncodeNumber(CK_ULONG value) { return asn_node_ptr(asn_node_new_value_hex("02", &value, sizeof value)); }

CK_ULONG DecodeNumber(const asn_node* element)
{
    int32_t value = 0;
    if (asn_node_get_value(element, &value, asn_decode_int) <= 0)
        throw CP11Exception(CKR_DATA_INVALID);
    return static_cast<uint32_t>(value);
}

asn_node_ptr EncodeNumbers(const uint8_t* data, uint64_t size)
{
    if (size > 0 && size < sizeof(CK_ULONG))
        throw CP11Exception(CKR_DATA_INVALID);
    asn_node_ptr set = MakeNode("31");
    for (; size >= sizeof(CK_ULONG); data += sizeof(CK_ULONG), size -= sizeof(CK_ULONG)) {
        CK_ULONG value;
        memcpy(&value, data, sizeof value);
        AppendNode(set, EncodeNumber(value));
    }
    return set;
}

asn_node_ptr EncodeValue(const CAttribute& attribute)
{
    const EP11Kind kind = GetCkaValueKind(attribute.GetId());
    if (IsNumberKind(kind))
        return EncodeNumber(attribute.GetULong());
    if (IsArrayKind(kind))
        return EncodeNumbers(attribute.GetValue(), attribute.GetSize());
    if (kind == P11_KIND_BOOL) {
        const uint8_t value = attribute.GetByte();
        return asn_node_ptr(asn_node_new_value_hex("01", &value, 1));
    }
    return MakeNode("04", attribute.GetSize() > 0 ? attribute.GetValue() : nullptr, attribute.GetSize());
}

void Append(CSecureBytes& bytes, CK_ULONG value)
{
    const auto* first = reinterpret_cast<const uint8_t*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
}

/// Of the value element only the form counts, not its identifier.
CSecureBytes DecodeValue(CK_ATTRIBUTE_TYPE type, const asn_node* element)
{
    const EP11Kind kind = GetCkaValueKind(type);
    CSecureBytes value;
    if (IsArrayKind(kind)) {
        if (!asn_node_is_hex(element, "31"))
            throw CP11Exception(CKR_DATA_INVALID);
        for (const asn_node* item = asn_node_child(element); item; item = asn_node_next(item)) {
            if (!asn_node_is_hex(item, "02"))
                throw CP11Exception(CKR_DATA_INVALID);
            Append(value, DecodeNumber(item));
        }
        return value;
    }
    if (element == nullptr || element->constructed)
        throw CP11Exception(CKR_DATA_INVALID);
    if (IsNumberKind(kind)) {
        CK_ULONG number = DecodeNumber(element);
        if (type == CKA_KEY_GEN_MECHANISM && number == 0xFFFFFFFF)
            number = CK_UNAVAILABLE_INFORMATION; // The card keeps only the low 32 bits of it.
        Append(value, number);
    } else if (kind == P11_KIND_BOOL) {
        if (element->length == 0)
            throw CP11Exception(CKR_DATA_INVALID);
        value.push_back(element->content[0] != 0);
    } else if (element->length > 0) {
        value.assign(element->content, element->content + element->length);
    }
    return value;
}

} // namespace

void AppendNode(const asn_node_ptr& parent, asn_node_ptr child)
{
    if (asn_node_insert(parent.get(), child.get()) < 0)
        throw CP11Exception(CKR_HOST_MEMORY);
    child.release();
}

asn_node_ptr EncodeAttribute(const CAttribute& attribute)
{
    asn_node_ptr sequence = MakeNode("30");
    AppendNode(sequence, EncodeNumber(attribute.GetId()));
    AppendNode(sequence, EncodeValue(attribute));
    return sequence;
}

CK_ATTRIBUTE_TYPE DecodeAttributeType(const asn_node* attribute)
{
    if (!asn_node_is_hex(attribute, "30") || !asn_node_child_is_hex(attribute, "02") ||
        attribute->child->length > static_cast<int32_t>(sizeof(CK_ATTRIBUTE_TYPE)))
        throw CP11Exception(CKR_DATA_INVALID);
    return DecodeNumber(asn_node_child(attribute));
}

CDecodedAttribute::CDecodedAttribute(const asn_node* attribute)
{
    const CK_ATTRIBUTE_TYPE type = DecodeAttributeType(attribute);
    m_value = DecodeValue(type, asn_node_next(asn_node_child(attribute)));
    m_attribute = {type, m_value.empty() ? nullptr : m_value.data(), m_value.size()};
}
