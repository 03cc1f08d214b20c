/// The token's list of key containers: those of the card, and those in which a public key waits in memory.
#pragma once

#include "md/key_records.h"
#include "token/containers/container_list.h"
#include "token_ias/containers/container_types.h"

class CBuffer;
class CCardAccess;

/// Failures are thrown as CP11Exception. Whoever calls an operation that changes the card holds the card, and has
/// authenticated it.
class CContainers final : public CContainerList
{
public:
    CContainers(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler)
        : CContainerList(token, filler), m_card(card)
    {}

    // --- the list

    /// Reads the card's containers. One that can't be read is left out.
    void initContainers();
    /// Appends the visible members to the token's object list. With all of them it first reads what is still unread,
    /// for which the card must be authenticated.
    void updateContainer(bool all);

    // --- searches; the first container that fits is the result

    using CContainerList::findContainer;
    /// The container that has the other half of this public or private key, and lacks this half: for a private key one
    /// that waits in memory.
    CKeyContainer* findContainer(const CP11Object& key, ELookup mode) const;
    /// The container with the same index and the paired type; null when there is none.
    CKeyContainer* findPairedContainer(const CKeyContainer& container) const;

    // --- containers in memory

    /// Keeps a copy of a public key, with a new handle, until its private key arrives.
    CKeyContainer& createContainer(const CP11Object& key);

    // --- containers on the card

    /// Reserves a container and a key slot; CKR_DEVICE_MEMORY when none is free. A signature container becomes an
    /// exchange container when its slot can decipher.
    CKeyContainer& createTokenContainer(CK_ULONG type, CK_ULONG keyBits, bool generate);
    /// Removes the container from the card, if it is there, and deletes it with its members.
    void destroyTokenContainer(CKeyContainer& container);
    void requireSameKeyOnCard(const CKeyContainer& container) const override;
    void readPublicKey(const CKeyContainer& container, CP11Object& publicKey) const override;

    // Each puts the key into a reserved container, whose members the objects become.
    void importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PrivateKey> rsaKey);
    void importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> ecPublicKey,
                                 std::unique_ptr<CP11PrivateKey> ecPrivateKey);
    /// Also completes the two objects from the key that the card has made.
    void generateTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> publicKey,
                                   std::unique_ptr<CP11PrivateKey> privateKey);

    /// Writes the members' attributes into the container's file. Does nothing for a container in memory.
    void writeContainerExtData(CKeyContainer& container);
    /// Deletes the certificate's file and hands its object back, which is still in the token's object list.
    [[nodiscard]] std::unique_ptr<CP11Certificate> deleteContainerCertificate(CKeyContainer& container);

private:
    void writeMembers(CKeyContainer& container) override { writeContainerExtData(container); }
    CSecureBytes readFile(const CKeyContainer& container) const override;
    CSecureBytes readCertificateFile(const CKeyContainer& container) const override;
    void raiseFilesCounter() override;
    void requireReplaceable(const CKeyContainer& container, const CP11Object& certificate) const override;
    std::function<void()> markAsDefault(CKeyContainer& container) override;
    void writeCertificateFile(CKeyContainer& container) override;
    bool addEcKey(CP11Template& attributes, const std::vector<uint8_t>& point) const override;

    std::vector<MD_CONTAINER_INFO> readKeySlots() const;
    /// Null when the card's container can't be read.
    std::unique_ptr<CKeyContainer> createContainer(const MD_CONTAINER_INFO& info);
    void readContainerExtData(CKeyContainer& container);
    /// From the container's file, as far as it has a say.
    void readMemberAttributes(CKeyContainer& container, bool needsSignaturePin);
    /// What could not be read before the login, or because the card has failed. Usually nothing remains.
    void readRemainingFiles(CKeyContainer& container);
    /// Enters the container in the container map again, under a new name if it has lost its own.
    void restoreMapRecord(CKeyContainer& container);

    CCardAccess& m_card;
};
