/// The objects that the card holds, as the token mirrors them from its first session to its last.
#pragma once

#include "token/token_store.h"
#include "token_ias/containers/containers.h"
#include "token_ias/store/certificate_store.h"
#include "token_ias/store/data_objects.h"

#include <array>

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

    // For the initialisation of the token; the caller holds the card and has authenticated it.
    void destroyTokenDataObjects();
    /// Of all three stores.
    void destroyTokenMSCertStoreObjects();

    // --- containers

    CP11Container& FindContainer(CK_OBJECT_HANDLE handle) override;
    const CContainers& GetContainers() const { return m_containers; }

private:
    /// Runs a change of the card's objects while the card is held and, if the change needs that, authenticated.
    template <typename Change>
    void changeCard(bool authenticate, const Change& change);

    void initHwFeatures();
    void updateHwFeatures(bool all);
    void releaseHwFeatures();

    std::array<CCertStore*, 3> getCertStores() { return {&m_roots, &m_authorities, &m_clients}; }
    /// The store that has this object; null when none does.
    CCertStore* findCertStore(const CP11Object& object);

    void pushTokenObject(const CP11Object& object, CK_OBJECT_HANDLE* handle, const char* containerName,
                         EStoreReason reason);
    /// A new one takes the place of that which its container has. After a failure that is still there.
    void pushTokenCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle, const char* containerName,
                              EStoreReason reason);
    /// The store for a certificate whose key is not on the card; CKR_DEVICE_ERROR when none takes it.
    CCertStore& chooseCertStore(const CP11Object& certificate, asn_x509_kind kind);

    void destroyTokenObject(CP11Object& object);
    void destroyContainerMember(CP11Object& object);
    void destroyDetachedKey(CP11Object& publicKey);
    /// Both entries of one container of the card; `paired` may be null.
    void destroyContainers(CKeyContainer& container, CKeyContainer* paired);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    CTokenAuthenticator& m_login;

    CObjectShelf m_hwFeatures;
    CContainers m_containers;
    CDataObjects m_dataObjects;
    CCertStore m_roots;
    CCertStore m_authorities;
    CCertStore m_clients;
};
