/// The token's list of key containers. A container of the card holds up to two RSA keys, one for signatures and one for
/// key exchange; the list has an entry for each, and the two are siblings.
#pragma once

#include "base/cardlib/containers/container_usage.h"
#include "common/bytes/secure_bytes.h"
#include "token/containers/container_list.h"

namespace eid {

class CCardAccess;

/// What the card is told of a new key.
struct key_request
{
    uint8_t flags; // what the key may be used for; 0 for everything
    CK_ULONG bits;
    CByteRun publicExponent; // with one the card generates the key; without one it waits for importContainerKey
};

/// GetList, the searches and releaseContainers are the base's. A key on the card is named by the container's GetIndex
/// and GetKeyNumber.
class CContainers final : public CContainerList
{
public:
    CContainers(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler)
        : CContainerList(token, filler), m_card(card)
    {}

    // --- the list

    /// Reads the card's containers. A damaged file costs only what it holds.
    void initContainers();
    /// Appends the visible members to the token's object list.
    void updateContainerObjects(bool all);

    /// The entry for the other key of the same card container; null when there is none.
    CKeyContainer* findSibling(const CKeyContainer& container) const;
    /// Whether it is the container of the device certificate.
    [[nodiscard]] bool isNonRemovableContainer(const CKeyContainer& container) const;

    // --- containers on the card

    /// An empty container with a free index, which is neither on the card nor in the list yet. CKR_KEY_SIZE_RANGE for a
    /// size that the card doesn't offer, CKR_DEVICE_MEMORY when it has no room.
    [[nodiscard]] std::unique_ptr<CKeyContainer> newContainer(CK_ULONG keyBits) const;
    /// Creates the key and the map record of a new container that has its type, name and key number, and appends the
    /// container to the list. After a failure the card has neither.
    CKeyContainer& createContainer(std::unique_ptr<CKeyContainer> container, const key_request& request);
    /// Loads an RSA key into a container that waits for it, whose member the object becomes.
    void importContainerKey(CKeyContainer& container, std::unique_ptr<CP11PrivateKey> key);
    /// Removes the card's container with both its keys, and deletes the container, its sibling and their members.
    void destroyContainer(CKeyContainer& container);

    void requireSameKeyOnCard(const CKeyContainer& container) const override;
    void readPublicKey(const CKeyContainer& container, CP11Object& publicKey) const override;
    /// Whether the card's container has another key than the list knows in the place of this one's sibling.
    [[nodiscard]] bool hasUnknownSibling(const CKeyContainer& container) const;

    // --- their files

    /// Writes the members' attributes into the container's file. The sibling's stay as they are stored.
    void writeContainerFile(CKeyContainer& container);
    /// Deletes the certificate's file and its object. False, and the container as it was, when the card keeps the file.
    [[nodiscard]] bool deleteContainerCertificate(CKeyContainer& container);

private:
    void writeMembers(CKeyContainer& container) override { writeContainerFile(container); }
    CSecureBytes readFile(const CKeyContainer& container) const override;
    CSecureBytes readCertificateFile(const CKeyContainer& container) const override;
    void raiseFilesCounter() override;
    /// Also CKR_KEY_FUNCTION_NOT_PERMITTED for the device certificate.
    void requireReplaceable(const CKeyContainer& container, const CP11Object& certificate) const override;
    std::function<void()> markAsDefault(CKeyContainer& container) override;
    void writeCertificateFile(CKeyContainer& container) override;
    bool addEcKey(CP11Template&, const std::vector<uint8_t>&) const override { return false; }

    /// Null when the record has neither a key nor a certificate of this type.
    std::unique_ptr<CKeyContainer> fillContainer(const BKMD_CONTAINER_INFO& info, CK_ULONG type);
    void readContainerFile(CKeyContainer& container);
    /// The new content of its file, which has this one now.
    CSecureBytes encodeContainerFile(const CKeyContainer& container, const CCardBuffer& stored) const;
    void deleteKeys(const CKeyContainer& container);

    CCardAccess& m_card;
};

} // namespace eid
