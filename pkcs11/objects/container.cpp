/*
 * Converts a key container between its member objects and the ASN.1 element in the container's
 * file. Encoding walks the members in a fixed order and puts the key link last, while decoding
 * picks the member by the tag of each child and so accepts any order. CKA_CONTAINER_TYPE is the
 * tag of the whole element and must be set before either direction. The members are plain pointers
 * and must stay alive as long as the container uses them. Above this level, two static functions
 * find and join the containers of one file.
 */
#include "pkcs11/objects/container.h"

#include "pkcs11/api/log_frame.h"
#include "pkcs11/generation.h"
#include "pkcs11/objects/attribute_codec.h"
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/key_object.h"
#include "pkcs11/objects/template.h"

#include <initializer_list>

namespace {

// Context-specific class (0x80) and constructed form (0x20), as EncodeMembers writes them.
bool HasTag(const asn_node* element, CK_ULONG tag)
{
    return asn_node_is(element, 0x80, 0x20, static_cast<uint32_t>(tag));
}

/// Null for keys of algorithms that the card doesn't know.
asn_node_ptr EncodeMember(const CP11Object& member)
{
    // Stays false for a certificate, which has no key type and is encoded in any case. For a key
    // of another algorithm, AppendNode turns the null into an exception, so the whole container
    // fails to encode.
    bool isKey = false;
    const CK_KEY_TYPE type = member.GetULong(CKA_KEY_TYPE, &isKey);
    return isKey && type != CKK_RSA && type != CKK_EC ? nullptr : member.Encode();
}

/// A member that is missing has nothing to read into.
void DecodeMember(const asn_node* element, CP11Object* member, CP11Template* attributes)
{
    if (member == nullptr)
        return;
    if (attributes == nullptr) {
        member->Decode(element);
        return;
    }
    // Reading into a template must not change the member, so its own flag is put back afterwards;
    // GetVisibleCount depends on it.
    const CK_BBOOL hidden = member->GetBool(CKA_HIDDEN);
    member->DecodeToTemplate(element, attributes);
    member->SetBool(CKA_HIDDEN, hidden);
}

} // namespace

CP11Container::CP11Container(CP11PublicKey* publicKey, CP11PrivateKey* privateKey, CP11Certificate* certificate)
    : m_publicKey(publicKey), m_privateKey(privateKey), m_certificate(certificate)
{
    RunLoggingFailure("CP11Container::CP11Container ", [&] {
        AddBool(CKA_CONTAINER_ID, 0xFF, "CKA_CONTAINER_ID");
        AddULong(CKA_CONTAINER_TYPE, 0, "CKA_CONTAINER_TYPE");
        AddString(CKA_CONTAINER_LABEL, nullptr, "CKA_CONTAINER_LABEL");
        AddBool(CKA_CONTAINER_KEY_NUMBER, 0xFF, "CKA_CONTAINER_KEY_NUMBER");
        AddULong(CKA_CONTAINER_KEY_SIZE, 0, "CKA_CONTAINER_KEY_SIZE");
        AddBytes(CKA_CONTAINER_KEY_LINK, nullptr, 0, "CKA_CONTAINER_KEY_LINK");
    });
}

// The index is the class minus CKO_CERTIFICATE: classes 1, 2 and 3 give 0, 1 and 2. Encode and
// Decode use the same index for their templates, so all these arrays must keep this order, which
// differs from that of the constructor's parameters.
std::array<CP11Object*, 3> CP11Container::GetMembers() const { return {m_certificate, m_publicKey, m_privateKey}; }

CK_ULONG CP11Container::GetVisibleCount() const
{
    CK_ULONG count = 0;
    for (const CP11Object* member : GetMembers())
        count += member && !member->GetBool(CKA_HIDDEN);
    return count;
}

template <typename EncodeOne>
asn_node_ptr CP11Container::EncodeMembers(const EncodeOne& encode) const
{
    // For CKCT_EXCHANGE, 21, the identifier byte is 0x80 + 0x20 + 0x15 = 0xB5.
    asn_node_ptr element(asn_node_new(0x80, 0x20, static_cast<uint32_t>(GetULong(CKA_CONTAINER_TYPE))));
    const auto members = GetMembers();
    for (size_t i = 0; i < members.size(); ++i)
        if (members[i] != nullptr)
            AppendNode(element, encode(*members[i], i));
    if (asn_node_ptr link = EncodeKeyLink())
        AppendNode(element, std::move(link));
    return element;
}

asn_node_ptr CP11Container::Encode() const
{
    return RunLoggingFailure("CP11Container::Encode ", [&] {
        return EncodeMembers([](const CP11Object& member, size_t) { return EncodeMember(member); });
    });
}

asn_node_ptr CP11Container::EncodeTemplates(const CP11Template* certificate, const CP11Template* publicKey,
                                            const CP11Template* privateKey) const
{
    const CP11Template* templates[] = {certificate, publicKey, privateKey};
    return RunLoggingFailure("CP11Container::CP11Container ", [&] {
        return EncodeMembers([&](const CP11Object& member, size_t i) { return member.Encode(templates[i]); });
    });
}

// A null element means nothing is stored and changes nothing. Parts are read one after another, so
// when a later part is refused the earlier ones have already been taken over.
void CP11Container::Decode(const asn_node* element, CP11Template* certificate, CP11Template* publicKey,
                           CP11Template* privateKey)
{
    if (element == nullptr)
        return;
    if (!HasTag(element, GetULong(CKA_CONTAINER_TYPE)))
        throw CP11Exception(CKR_DATA_INVALID);
    const auto members = GetMembers();
    CP11Template* templates[] = {certificate, publicKey, privateKey};
    for (const asn_node* part = asn_node_child(element); part; part = asn_node_next(part)) {
        // 31 is the SET that EncodeKeyLink writes. In a generation that stores no links it falls
        // through to the exception, since its tag is not context-specific.
        if (kPkcs11Generation.storesKeyLinks && asn_node_is_hex(part, "31"))
            DecodeKeyLink(part);
        else if (HasTag(part, part->tag) && part->tag >= CKO_CERTIFICATE && part->tag <= CKO_PRIVATE_KEY)
            DecodeMember(part, members[part->tag - CKO_CERTIFICATE], templates[part->tag - CKO_CERTIFICATE]);
        else
            throw CP11Exception(CKR_DATA_INVALID);
    }
}

asn_node_ptr CP11Container::EncodeKeyLink() const
{
    CK_ULONG size = 0;
    const uint8_t* link = GetBytes(CKA_CONTAINER_KEY_LINK, &size);
    if (size == 0)
        return nullptr;
    const CK_ATTRIBUTE attribute = {CKA_CONTAINER_KEY_LINK, const_cast<uint8_t*>(link), size};
    return CP11Template(&attribute, 1).Encode();
}

void CP11Container::DecodeKeyLink(const asn_node* set)
{
    CP11Template attributes;
    attributes.Decode(set);
    CK_ULONG size = 0;
    const uint8_t* link = attributes.GetBytes(CKA_CONTAINER_KEY_LINK, &size);
    // A set without a link leaves the present one as it is. The constructor added the attribute,
    // so it can be found.
    if (size > 0 && !FindAttribute(CKA_CONTAINER_KEY_LINK)->SetBinary(link, size))
        throw CP11Exception(CKR_HOST_MEMORY);
}

const asn_node* CP11Container::FindEncodedPart(const asn_node* sequence, uint32_t tag)
{
    if (sequence == nullptr)
        return nullptr;
    if (!asn_node_is_hex(sequence, "30"))
        throw CP11Exception(CKR_DATA_INVALID);
    const asn_node* first = asn_node_child(sequence);
    const asn_node* second = asn_node_next(first);
    // Only the first two children are looked at. With just a container of tag 21 in the file,
    // asking for 22 gives null.
    return HasTag(first, tag) ? first : HasTag(second, tag) ? second : nullptr;
}

asn_node_ptr CP11Container::MergeEncodedContainer(asn_node_ptr first, asn_node_ptr second)
{
    // With nothing to store there is no element at all, rather than an empty SEQUENCE.
    if (first == nullptr && second == nullptr)
        return nullptr;
    return RunLoggingFailure("CP11Container::MergeEncodedContainer ", [&] {
        asn_node_ptr sequence(asn_node_new_hex("30"));
        for (asn_node_ptr* part : {&first, &second})
            if (*part != nullptr)
                AppendNode(sequence, std::move(*part));
        return sequence;
    });
}
