/// The objects that the card holds, as the token mirrors them from its first session to its last.
#pragma once

#include "base/token_eid/containers/containers.h"
#include "base/token_eid/store/data_objects.h"
#include "base/token_eid/store/root_store.h"
#include "token/token_store.h"

namespace eid {

class CTokenAuthenticator;

/// Owns all token objects; the token's object list only refers to them. An object keeps its handle over login and
/// logout. Failures are thrown as CP11Exception.
class CObjectStore final : public CTokenStore
{
public:
    /// `login` holds the PIN with which changes are made. The constructor uses none of its arguments yet.
    CObjectStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, CTokenAuthenticator& login);

    CObjectStore(const CObjectStore&) = delete;
    CObjectStore& operator=(const CObjectStore&) = delete;

    // --- life

    /// Reads all objects from the card, which the caller holds. After a failure the store is as after Clear.
    void Build();
    /// Rebuilds the token's object list: with all objects after a login, or with the public ones. Private data objects
    /// are read in the first case, for which the card must be authenticated, and forget their content in the second.
    /// It takes its own lock when it needs the card.
    void updateObjects(bool all);
    /// Deletes the store's objects, and takes them out of the token's object list. No card command; an empty store
    /// may be released.
    void Release();
    /// Releases the store, empties the token's object list and lets handles begin anew. No session may be open.
    void Clear();

    // --- changes; see CTokenStore

    void Store(CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle) override;
    void Rewrite(CP11Object& object) override;
    void Destroy(CP11Object& object) override;
    void GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll, CK_OBJECT_HANDLE* publicHandle,
                      CK_OBJECT_HANDLE* privateHandle) override;

    // --- containers

    CP11Container& FindContainer(CK_OBJECT_HANDLE handle) override;
    const CContainers& GetContainers() const { return m_containers; }

private:
    /// Runs a change of the card's objects while the card is held and authenticated.
    template <typename Change>
    void changeCard(const Change& change);
    /// Follows a new object.
    void showChange(bool all);

    void initHWFeatures();
    void updateHWFeatures(bool all);
    void releaseHWFeatures();

    bool isRoot(const CP11Object& object) const;

    void pushObject(const CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle);
    /// A new one takes the place of that which its container has. After a failure that is still there.
    void pushCertificate(const CP11Object& certificate, const char* containerName, EStoreReason reason,
                         CK_OBJECT_HANDLE* handle);

    void destroyObject(CP11Object& object);
    void destroyDetachedKey(CP11Object& key);
    void destroyMember(CP11Object& member, CKeyContainer& container);
    void destroyCertificate(CKeyContainer& container);
    /// Whether the card's container has a certificate or a key that the token has no object for.
    bool holdsMoreThanObjects(const CKeyContainer& container, const CKeyContainer* sibling) const;
    /// CKR_KEY_FUNCTION_NOT_PERMITTED for a member of the device certificate's container.
    void requireRemovable(const CP11Object& member) const;
    bool isNonRemovableObject(const CP11Object& member) const;

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    CTokenAuthenticator& m_login;

    CObjectShelf m_hwFeatures;
    CContainers m_containers;
    CDataObjects m_dataObjects;
    CRootStore m_roots;
};

} // namespace eid
