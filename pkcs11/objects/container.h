/// The objects of one key container of the card, and their form in the container's file.
#pragma once

#include "crypto/asn/asn_node.h"
#include "pkcs11/objects/p11_base.h"

#include <array>

class CP11Certificate;
class CP11Object;
class CP11PrivateKey;
class CP11PublicKey;
class CP11Template;

enum EP11ContainerAttribute : CK_ATTRIBUTE_TYPE
{
    CKA_CONTAINER_ID = 0x80000001,         // byte, 0xFF at first: its number on the card
    CKA_CONTAINER_TYPE = 0x80000002,       // number: the tag of its stored element
    CKA_CONTAINER_LABEL = 0x80000003,      // text
    CKA_CONTAINER_KEY_NUMBER = 0x80000004, // byte, 0xFF at first
    CKA_CONTAINER_KEY_SIZE = 0x80000005,   // number
    CKA_CONTAINER_KEY_LINK = 0x80000006,   // bytes that the token keeps with it
};

// The values of CKA_CONTAINER_TYPE for RSA keys, on every card.
constexpr CK_ULONG CKCT_EXCHANGE = 21;
constexpr CK_ULONG CKCT_SIGNATURE = 22;

/// Any member may be missing. The container owns none of them.
class CP11Container : public CP11Base
{
public:
    explicit CP11Container(CP11PublicKey* publicKey = nullptr, CP11PrivateKey* privateKey = nullptr,
                           CP11Certificate* certificate = nullptr);

    CP11PublicKey* GetPublicKey() const { return m_publicKey; }
    CP11PrivateKey* GetPrivateKey() const { return m_privateKey; }
    CP11Certificate* GetCertificate() const { return m_certificate; }
    void SetPublicKey(CP11PublicKey* key) { m_publicKey = key; }
    void SetPrivateKey(CP11PrivateKey* key) { m_privateKey = key; }
    void SetCertificate(CP11Certificate* certificate) { m_certificate = certificate; }

    /// How many members are not hidden.
    CK_ULONG GetVisibleCount() const;

    asn_node_ptr Encode() const;
    /// Writes each member with the attributes of its template.
    asn_node_ptr EncodeTemplates(const CP11Template* certificate, const CP11Template* publicKey,
                                 const CP11Template* privateKey) const;
    /// Reads a stored container into the members, or into templates where they are given; the members then stay.
    void Decode(const asn_node* element, CP11Template* certificate = nullptr, CP11Template* publicKey = nullptr,
                CP11Template* privateKey = nullptr);

    /// Null when the link is empty.
    asn_node_ptr EncodeKeyLink() const;
    void DecodeKeyLink(const asn_node* set);

    // A container's file is a SEQUENCE of up to two containers.
    static const asn_node* FindEncodedPart(const asn_node* sequence, uint32_t tag);
    static asn_node_ptr MergeEncodedContainer(asn_node_ptr first, asn_node_ptr second);

private:
    /// Certificate, public key, private key: the order of the stored form, and of their classes.
    std::array<CP11Object*, 3> GetMembers() const;
    template <typename EncodeOne>
    asn_node_ptr EncodeMembers(const EncodeOne& encode) const;

    CP11PublicKey* m_publicKey;
    CP11PrivateKey* m_privateKey;
    CP11Certificate* m_certificate;
};
