/// The token's list of key containers: those of the card, and those in which half a key pair waits in memory.
#pragma once

#include "crypto/certificates/x509.h"
#include "md/key_records.h"
#include "token/containers/key_container.h"
#include "token_ias/containers/container_types.h"

class CCardAccess;
class CObjectFiller;
class CP11CardToken;

/// What a search does when no container fits.
enum class ELookup
{
    Silent,    // it returns null
    Exception, // it throws CKR_OBJECT_HANDLE_INVALID
};

/// Failures are thrown as CP11Exception. Whoever calls an operation that changes the card holds the card, and has
/// authenticated it.
class CContainers
{
public:
    using list = std::vector<std::unique_ptr<CKeyContainer>>;

    CContainers(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler)
        : m_token(token), m_card(card), m_filler(filler)
    {}

    // --- the list

    /// The card's default container comes first.
    const list& GetList() const { return m_list; }

    /// Reads the card's containers. One that can't be read is left out.
    void initContainers();
    /// Appends the visible members to the token's object list.
    void updateContainer(bool all);
    void releaseContainers();
    /// Takes the container out of the list and its members out of the token's object list. The card stays as it is.
    std::unique_ptr<CKeyContainer> removeContainer(CKeyContainer& container);

    // --- searches; the first container that fits is the result

    /// By the handle of any member, hidden or not.
    CKeyContainer* findContainer(CK_OBJECT_HANDLE handle, ELookup mode) const;
    CKeyContainer* findContainer(uint8_t index, CK_ULONG type, ELookup mode) const;
    /// The container that has the other half of this public or private key, and lacks this half. For a private key it
    /// is always one that waits in memory.
    CKeyContainer* findContainer(const CP11Object& key, ELookup mode) const;
    /// The container with the same index and the paired type; null when there is none.
    CKeyContainer* findPairedContainer(const CKeyContainer& container) const;
    /// The card's container with the certificate's key, by preference one without a certificate; null when there is
    /// none. With a name only containers of that name count. `kind` may be null.
    CKeyContainer* findContainerForCertificate(const CP11Object& certificate, const char* name,
                                               asn_x509_kind* kind) const;

    // --- containers in memory

    /// Keeps a copy of an RSA public key or an EC key half, with a new handle, until the other half arrives.
    CKeyContainer& createContainer(const CP11Object& key);

    // --- containers on the card

    /// Reserves a container and a key slot; CKR_DEVICE_MEMORY when none is free. A signature container becomes an
    /// exchange container when its slot can decipher.
    CKeyContainer& createTokenContainer(CK_ULONG type, CK_ULONG keyBits, bool generate);
    /// Removes the container from the card, if it is there, and deletes it with its members.
    void destroyTokenContainer(CKeyContainer& container);
    /// CKR_OBJECT_HANDLE_INVALID when another program has destroyed or replaced the container's key. Comes before
    /// every change of a container that the operation did not make itself.
    void requireSameKeyOnCard(const CKeyContainer& container) const;

    // Each puts the key into a reserved container, whose members the objects become.
    void importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PrivateKey> rsaKey);
    void importTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> ecPublicKey,
                                 std::unique_ptr<CP11PrivateKey> ecPrivateKey);
    /// Also completes the two objects from the key that the card has made.
    void generateTokenContainerKey(CKeyContainer& container, std::unique_ptr<CP11PublicKey> publicKey,
                                   std::unique_ptr<CP11PrivateKey> privateKey);

    /// Writes the members' attributes into the container's file. Does nothing for a container in memory.
    void writeContainerExtData(CKeyContainer& container);
    /// Writes the certificate of a container that has none, whose member it becomes. After a failure it still has none.
    void writeContainerCertificate(CKeyContainer& container, std::unique_ptr<CP11Certificate> certificate,
                                   bool makeDefault);
    /// Deletes the certificate's file and hands its object back, which is still in the token's object list.
    [[nodiscard]] std::unique_ptr<CP11Certificate> deleteContainerCertificate(CKeyContainer& container);

private:
    std::vector<MD_CONTAINER_INFO> readKeySlots() const;
    /// Null when the card's container can't be read.
    std::unique_ptr<CKeyContainer> createContainer(const MD_CONTAINER_INFO& info);
    void readContainerExtData(CKeyContainer& container);
    void markAsDefault(CKeyContainer& container);
    /// Enters the container in the container map again, under a new name if it has lost its own.
    void restoreMapRecord(CKeyContainer& container);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    list m_list;
};
