/// Objects as they stand in card files: [class] { BOOLEAN visible, SET of attributes }.
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/attribute_codec.h"
#include "pkcs11/objects/object.h"
#include "pkcs11/objects/template.h"

asn_node_ptr CP11Object::EncodeHeader() const
{
    // GetBool gives 0 for an attribute that is absent, so an object without CKA_HIDDEN is written
    // as visible.
    const uint8_t visible = !GetBool(CKA_HIDDEN);
    // The class travels as the tag number and not as an attribute: a private key, CKO_PRIVATE_KEY
    // = 3, gets the identifier byte 0x80 + 0x20 + 3 = 0xA3.
    asn_node_ptr element(asn_node_new(0x80, 0x20, static_cast<uint32_t>(GetULong(CKA_CLASS))));
    AppendNode(element, asn_node_ptr(asn_node_new_value_hex("01", &visible, sizeof visible)));
    return element;
}

asn_node_ptr CP11Object::Encode() const
{
    if (!m_layer->encodes)
        throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED);
    const bool onToken = GetBool(CKA_TOKEN);
    return RunLoggingFailure("CP11Object::Encode ", [&] {
        asn_node_ptr element = EncodeHeader();
        asn_node_ptr set(asn_node_new_hex("31"));
        for (const CAttribute* attribute : m_attributes) {
            const CK_ATTRIBUTE_TYPE type = attribute->GetId();
            // The class is already in the tag, and CKA_HIDDEN, which has the vendor bit, in the
            // BOOLEAN. What IsOnCard names is dropped for token objects only; a session object has
            // no other place for it and keeps it.
            if (type == CKA_CLASS || (type & CKA_VENDOR_DEFINED) || (onToken && IsOnCard(type)))
                continue;
            AppendNode(set, EncodeAttribute(*attribute));
        }
        AppendNode(element, std::move(set));
        return element;
    });
}

asn_node_ptr CP11Object::Encode(const CP11Template* attributes) const
{
    return RunLoggingFailure("CP11Object::Encode ", [&] {
        asn_node_ptr element = EncodeHeader();
        // Without a template the element ends after the BOOLEAN; DecodeHeader returns null for
        // such an element, and both decoders then leave the attributes alone.
        if (attributes != nullptr)
            AppendNode(element, attributes->Encode());
        return element;
    });
}

/// Checks class and visibility, which the object takes over. Returns the SET, or null when there is none.
const asn_node* CP11Object::DecodeHeader(const asn_node* element)
{
    const asn_node* visible = asn_node_child(element);
    // The tag must carry the class that this object already has, so the caller has to construct
    // the right kind of object first. An empty BOOLEAN is refused because its first content byte
    // is read next.
    if (!asn_node_is(element, 0x80, 0x20, static_cast<uint32_t>(GetULong(CKA_CLASS))) ||
        !asn_node_is_hex(visible, "01") || visible->length == 0)
        throw CP11Exception(CKR_DATA_INVALID);
    SetBool(CKA_HIDDEN, visible->content[0] == 0);
    return asn_node_next(visible);
}

void CP11Object::Decode(const asn_node* element)
{
    const asn_node* set = DecodeHeader(element);
    if (set == nullptr)
        return;
    RunLoggingFailure("CP11Object::Decode ", [&] {
        if (!asn_node_is_hex(set, "31"))
            throw CP11Exception(CKR_DATA_INVALID);
        // Nothing is written unless the object has all these attributes.
        for (const asn_node* item = asn_node_child(set); item; item = asn_node_next(item)) {
            // The first pass only checks. An item must name an attribute that the object has, and
            // must have a second child, the value, after its type.
            if (FindAttribute(DecodeAttributeType(item)) == nullptr)
                throw CP11Exception(CKR_ATTRIBUTE_TYPE_INVALID);
            if (asn_node_next(asn_node_child(item)) == nullptr)
                throw CP11Exception(CKR_DATA_INVALID);
        }
        // SetAttribute is virtual, so a subclass can derive more from a stored value, as
        // CP11RSAPublicKey does with the modulus size. The temporary CDecodedAttribute lives until
        // the call returns, which keeps the reference from Get() valid for that long.
        for (const asn_node* item = asn_node_child(set); item; item = asn_node_next(item))
            SetAttribute(&CDecodedAttribute(item).Get(), P11_SET_INTERNAL);
    });
}

void CP11Object::DecodeToTemplate(const asn_node* element, CP11Template* attributes)
{
    if (const asn_node* set = DecodeHeader(element))
        attributes->Decode(set);
}

CK_ULONG CP11Object::WriteEncoded(const asn_node* element, uint8_t* buffer)
{
    if (element == nullptr)
        throw CP11Exception(CKR_DATA_INVALID);
    return asn_encode(element, false, buffer);
}

asn_node_ptr CP11Object::ParseEncoded(const void* data, CK_ULONG length)
{
    asn_node_ptr element(asn_parse(data, length));
    if (element == nullptr) {
        // The bytes may hold a key.
        LogPrint(LOG_ERROR, "Bad ASN.1 encoded data (%p,0x%.8lx)\n", data, length);
        throw CP11Exception(CKR_DATA_INVALID);
    }
    return element;
}
