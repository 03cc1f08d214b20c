/// A token's list of key containers, with the searches and the changes of members that are the same on every card.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/certificates/x509.h"
#include "pkcs11/api/log_frame.h"
#include "token/containers/key_container.h"
#include "token/objects/object_shelf.h"

#include <functional>
#include <map>

class CObjectFiller;
class CP11CardToken;

/// What a search does when no container fits.
enum class ELookup
{
    Silent,    // it returns null
    Exception, // it throws CKR_OBJECT_HANDLE_INVALID
};

/// The same choice as the log names it.
constexpr const char* NameLookup(ELookup mode) { return mode == ELookup::Exception ? "EXCEPTION" : "SILENT"; }

// What a container must lack to be found.
constexpr CK_ULONG kNoVisiblePublicKey = 0x1000;
constexpr CK_ULONG kNoVisiblePrivateKey = 0x2000;
constexpr CK_ULONG kNoCertificate = 0x4000;

enum class EContainerPlace
{
    Any,
    Card,
    Memory,
};

/// A search for a container by the attributes of one of its members.
struct member_search
{
    const CP11Template& attributes;
    const char* name; // of the container; null for any
    CK_ULONG lacks;
    EContainerPlace place;
};

/// Failures are thrown as CP11Exception. Whoever calls an operation that changes the card holds the card, and has
/// authenticated it.
class CContainerList
{
public:
    using list = std::vector<std::unique_ptr<CKeyContainer>>;

    /// The card's default container comes first.
    const list& GetList() const { return m_list; }

    /// Deletes all containers with their members, and the detached keys.
    void releaseContainers();
    /// Takes the container out of the list and its members out of the token's object list. The card stays as it is.
    std::unique_ptr<CKeyContainer> removeContainer(CKeyContainer& container);

    // --- searches; the first container that fits is the result

    /// By the handle of any member, hidden or not.
    CKeyContainer* findContainer(CK_OBJECT_HANDLE handle, ELookup mode) const;
    CKeyContainer* findContainer(uint8_t index, CK_ULONG type, ELookup mode) const;
    /// Null when there is none.
    CKeyContainer* findContainer(const member_search& wanted) const;
    /// The card's container with the certificate's key, by preference one without a certificate; null when there is
    /// none. With a name only containers of that name count. `kind` may be null.
    CKeyContainer* findContainerForCertificate(const CP11Object& certificate, const char* name,
                                               asn_x509_kind* kind) const;

    // --- certificates (container_certificate.cpp)

    /// CKR_DEVICE_MEMORY when the card has no room for this certificate in the place of the one that its key has.
    void requireRoomForCertificate(const CP11Object& certificate, const char* name) const;
    /// Gives the container a completed copy of this certificate, in the place of the one that it has, and returns the
    /// copy with its handle. After a failure the old one is still there, whatever the card has refused. The log tells
    /// at this level when the container becomes the default one.
    CP11Object& storeCertificate(CKeyContainer& container, const CP11Object& certificate, uint64_t logLevel);

    // --- changes of members; after a failure they are as they were

    /// CKR_OBJECT_HANDLE_INVALID when another program has destroyed or replaced the container's key.
    virtual void requireSameKeyOnCard(const CKeyContainer& container) const = 0;
    /// Gives the object the numbers of the container's public key that the card tells now.
    virtual void readPublicKey(const CKeyContainer& container, CP11Object& publicKey) const = 0;
    /// The same also when another program has changed the container's file or its certificate. Comes before every
    /// change of a container that the operation did not make itself.
    void requireUnchanged(CKeyContainer& container);
    /// For work that the card does with the container's private key. When it fails because that key is no longer there,
    /// the failure is CKR_OBJECT_HANDLE_INVALID as well.
    template <typename Work>
    auto runWithKey(const CKeyContainer& container, const Work& work) const -> decltype(work())
    {
        return RunReported(work, [&](CK_RV code) {
            if (code == CKR_DEVICE_ERROR || code == CKR_DATA_LEN_RANGE)
                requireSameKeyOnCard(container);
        });
    }

    /// Shows a copy of this key in a container whose own public key is hidden or missing, and returns that copy. It
    /// takes over the handle of a hidden key.
    CP11Object& attachPublicKey(const CP11Object& key, CKeyContainer& container);
    /// Hides a member that was destroyed. The last key stays visible on the card until its container goes: after an
    /// interruption in between, nobody could destroy a hidden one, and its slot would be lost.
    void hideKey(CP11Object& key, CKeyContainer& container, const std::function<bool()>& containerStays);
    /// Takes the public key out of a container whose private key was destroyed. Applications go on to destroy it by its
    /// handle, when the container may be gone already; so it is shown until the token's object list is next rebuilt.
    /// A hidden one stays a member: the container's next file would not have it, and so bring it back.
    void detachPublicKey(CKeyContainer& container);
    /// The container that a public key was taken out of; null when it is gone or has another one.
    CKeyContainer* findFormerContainer(const CP11Object& detachedKey) const;
    /// While a certificate keeps its container on the card, the key would come back with the next first session.
    void hideDetachedKey(CP11Object& publicKey);

protected:
    CContainerList(CP11CardToken& token, const CObjectFiller& filler);
    ~CContainerList() = default;

    /// Writes the members' attributes into the container's file.
    virtual void writeMembers(CKeyContainer& container) = 0;
    // Nothing for a missing or damaged file; CKR_DEVICE_ERROR when the card does not tell.
    virtual CSecureBytes readFile(const CKeyContainer& container) const = 0;
    virtual CSecureBytes readCertificateFile(const CKeyContainer& container) const = 0;
    virtual void raiseFilesCounter() = 0;
    /// CKR_DEVICE_MEMORY when the card has no room for this certificate in the place of the container's own.
    virtual void requireReplaceable(const CKeyContainer& container, const CP11Object& certificate) const = 0;
    /// Makes it the card's default container, and returns what undoes that.
    virtual std::function<void()> markAsDefault(CKeyContainer& container) = 0;
    /// Writes the value of the container's certificate. As far as the card has room for both, an interruption leaves
    /// the old value or the new one.
    virtual void writeCertificateFile(CKeyContainer& container) = 0;
    /// Adds what the objects of an EC key with this point have; false on a card without such keys.
    virtual bool addEcKey(CP11Template& attributes, const std::vector<uint8_t>& point) const = 0;

    /// Appends the visible members to the token's object list, and lets go of the detached keys.
    void showMembers(bool all);
    /// For a container that is about to be made: an earlier one with its index may have left a certificate there.
    void expectLeftCertificate(CKeyContainer& container) const;
    /// Appends a container that the card has just made. Any other with its index must have been destroyed by now.
    CKeyContainer& addNewContainer(std::unique_ptr<CKeyContainer> container);
    CKeyContainer* findFirst(ELookup mode, const std::function<bool(const CKeyContainer&)>& fits) const;

    CP11CardToken& m_token;
    const CObjectFiller& m_filler;
    list m_list;
    std::map<uint8_t, CKnownContent> m_knownFiles; // by the container's index: its entries in the list share the file

private:
    /// False when no object of the token can have the certificate's key.
    bool addKeyOf(const asn_x509& certificate, CP11Template& attributes) const;
    CKeyContainer* findByKeyOf(const asn_x509& certificate, const char* name) const;
    /// Returns the old certificate, which is still in the token's object list.
    std::unique_ptr<CP11Certificate> replaceCertificate(CKeyContainer& container,
                                                        std::unique_ptr<CP11Certificate> certificate, bool makeDefault);

    CObjectShelf m_detachedKeys;
};

// For the templates of searches. A later value of a type replaces the earlier one.
void AddToSearch(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CByteRun value);
void AddToSearch(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CK_ULONG value);
void AddRsaKeyToSearch(CP11Template& attributes, CByteRun modulus, CByteRun exponent);
