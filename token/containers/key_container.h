/// A container of the token's list, which owns its certificate and its two keys.
#pragma once

#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/key_object.h"
#include "token/stores/known_content.h"

#include <memory>
#include <vector>

/// The CKA_CONTAINER_ID of a container that has no place on the card.
constexpr uint8_t kIndexOfNoPlace = 0xFF;

class CKeyContainer final : public CP11Container
{
public:
    CKeyContainer() = default;
    CKeyContainer(const CKeyContainer&) = delete;

    // Each returns the member that it replaces. Null takes a member out.
    std::unique_ptr<CP11Certificate> ReplaceCertificate(std::unique_ptr<CP11Certificate> certificate);
    std::unique_ptr<CP11PublicKey> ReplacePublicKey(std::unique_ptr<CP11PublicKey> key);
    std::unique_ptr<CP11PrivateKey> ReplacePrivateKey(std::unique_ptr<CP11PrivateKey> key);

    /// Takes the public key out, and remembers it: the card still has it in this container.
    [[nodiscard]] std::unique_ptr<CP11PublicKey> DetachPublicKey();
    /// Whether this key was detached, and no other has come in its place.
    [[nodiscard]] bool HasDetached(const CP11Object& publicKey) const;
    /// The container with the members that its file has, which are those of this one and a detached key.
    [[nodiscard]] CP11Container GetStoredForm() const;

    /// Those that it has, in the order in which sessions find them: certificate, private key, public key.
    [[nodiscard]] std::vector<CP11Object*> GetMembers() const;

    uint8_t GetIndex() const { return GetBool(CKA_CONTAINER_ID); }
    CK_ULONG GetType() const { return GetULong(CKA_CONTAINER_TYPE); }
    uint8_t GetKeyNumber() const { return GetBool(CKA_CONTAINER_KEY_NUMBER); }
    /// False for a container in which a public key waits in memory for its private key.
    bool IsOnCard() const { return GetIndex() != kIndexOfNoPlace; }

    /// The modulus or the point, by which the token knows that the card still has the same key in this container.
    void SetPublicValue(const uint8_t* value, size_t length);
    /// The card's answer; it has no bytes when the card has no key here.
    [[nodiscard]] bool HasPublicValue(const std::vector<uint8_t>& value) const;
    /// Comes before the deletion of the key. If that fails, the key may be gone, and that is the token's own doing.
    void ExpectNoKey() { m_mayHaveNoKey = true; }
    bool MayHaveNoKey() const { return m_mayHaveNoKey; }

    /// The card has given its index to a new container, so another program must have destroyed this one.
    void MarkSuperseded() { m_isSuperseded = true; }
    bool IsSuperseded() const { return m_isSuperseded; }

    /// The card has a certificate for this container of which no object could be made: on the eiD card because it is
    /// damaged, on the IAS card because it can only be read after a login.
    void SetUnreadCertificate(bool hasOne) { m_hasUnreadCertificate = hasOne; }
    bool HasUnreadCertificate() const { return m_hasUnreadCertificate; }

    /// The file of the certificate, whether an object could be made of it or not.
    CKnownContent& GetKnownCertificate() { return m_knownCertificate; }

private:
    // They would pass the owners by.
    using CP11Container::SetCertificate;
    using CP11Container::SetPrivateKey;
    using CP11Container::SetPublicKey;

    std::unique_ptr<CP11Certificate> m_ownCertificate;
    std::unique_ptr<CP11PublicKey> m_ownPublicKey;
    std::unique_ptr<CP11PrivateKey> m_ownPrivateKey;
    std::vector<uint8_t> m_publicValue; // without leading zeros
    bool m_mayHaveNoKey = false;
    std::unique_ptr<CP11PublicKey> m_detachedKey; // a copy
    bool m_isSuperseded = false;
    bool m_hasUnreadCertificate = false;
    CKnownContent m_knownCertificate;
};
