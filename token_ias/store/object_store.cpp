/*
 * Mirrors the card's objects in the token and carries changes back to the card. Build reads the
 * containers, the data objects and the three certificate stores, and updateObjects refills the
 * token's object list from those same parts without building them anew. The public changes all go
 * through changeCard, which holds the card and the login while the change runs, and each calls
 * FollowMemoryChange after its work on the card. Store and GeneratePair end by rebuilding the
 * list, so that a new object shows up in it. Clear undoes Build, including the handles that were
 * given out.
 */
#include "token_ias/store/object_store.h"

#include "token/card_token.h"
#include "token/token_information.h"
#include "token/vendor/hw_feature_object.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/store/key_writer.h"
#include "token_ias/variant/admin_key_end.h"

// The three certificate stores are one class, told apart by the name of their card files and by
// their category: authorities for the first two, other entities for the third. chooseCertStore
// follows the same split.
CObjectStore::CObjectStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler,
                           CTokenAuthenticator& login)
    : m_token(token), m_card(card), m_filler(filler), m_login(login), m_hwFeatures(token),
      m_containers(token, card, filler), m_dataObjects(token, card),
      m_roots(token, card, filler, kRootStoreFile, kCategoryAuthority),
      m_authorities(token, card, filler, "msca", kCategoryAuthority),
      m_clients(token, card, filler, "mscli", kCategoryOtherEntity)
{}

// --- life

void CObjectStore::Build()
{
    const auto work = [&] {
        m_card.MakeWrapper().RecallPublicData();
        initHwFeatures();
        m_containers.initContainers();
        m_dataObjects.initDataObjects();
        for (CCertStore* store : getCertStores())
            store->initMsCertStoreCertificates();
    };
    // A failure can come when some parts are already filled. Clear drops them, so that a later
    // Build does not add a second set of objects to the first.
    RunReported(work, [&](CK_RV) { Clear(); });
}

void CObjectStore::updateObjects(bool all)
{
    CLogFrame("CP11TokenIAS::updateObjects", "%s", NameObjectFilter(all)).Run([&] {
        // Only the references go; the objects stay with the parts, which enter them again below.
        // Without this step a second update would list them twice.
        m_token.GetObjects().RemoveAll();
        updateHwFeatures(all);
        m_containers.updateContainer(all);
        m_dataObjects.updateDataObjects(all);
        for (CCertStore* store : getCertStores())
            store->updateMsCertStoreCertificates(all);
        // The list was emptied as a whole, so the session objects have to be brought back too,
        // after those of the card.
        m_token.updateSessionObjects(all);
    });
}

void CObjectStore::Release()
{
    releaseHwFeatures();
    m_containers.releaseContainers();
    m_dataObjects.releaseDataObjects();
    for (CCertStore* store : getCertStores())
        store->releaseMsCertStoreCertificates();
}

void CObjectStore::Clear()
{
    // Release takes out the store's own objects, and RemoveAll whatever else is listed. The
    // handles start over last, since a reused number must not meet an object that still bears it.
    Release();
    m_token.GetObjects().RemoveAll();
    m_token.resetObjectHandles();
}

void CObjectStore::initHwFeatures()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        // No card command is needed: the object is built from a constant. It gets its handle here,
        // once, and updateHwFeatures shows it again under that same handle.
        CP11Object& object = m_hwFeatures.Add(std::make_unique<CHWFeatureObject>(kAllKeyKinds));
        object.SetHandle(m_token.nextObjectHandle());
        LogObjectEvent(&object, object.GetHandle(), "read");
    });
}

void CObjectStore::updateHwFeatures(bool all)
{
    CLogFrame("CP11TokenIAS::updateHwFeatures", "%s", NameObjectFilter(all)).Run([&] {
        for (CP11Object* object : m_hwFeatures.GetObjects())
            ShowObjectLogged(m_token, *object, all);
    });
}

void CObjectStore::releaseHwFeatures()
{
    CMethodFrame(kIasDialect, __func__).Run([&] { m_hwFeatures.Release(); });
}

// --- changes

template <typename Change>
void CObjectStore::changeCard(bool authenticate, const Change& change)
{
    // The lock comes before the worker because locals end in reverse order: the worker then
    // finishes while the card is still held, also when the change throws.
    const CChannelLocker lock = m_card.Lock();
    const CAuthenticatorWorker worker(m_login, authenticate);
    change();
}

void CObjectStore::Store(CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle)
{
    changeCard(true, [&] {
        // The room is checked before anything is pushed, so that a refusal leaves the card as it
        // was. Only a newly created certificate needs this.
        if (reason == EStoreReason::Create && object.GetULong(CKA_CLASS) == CKO_CERTIFICATE)
            m_containers.requireRoomForCertificate(object, containerName);
        pushTokenObject(object, handle, containerName, reason);
        FollowMemoryChange(m_token, m_card);
        // Private objects can be read here, as changeCard has authenticated the card.
        updateObjects(true);
    });
}

void CObjectStore::Rewrite(CP11Object& object)
{
    changeCard(true, [&] {
        // A certificate may lie in a store or in a container. For the second kind, as for keys,
        // findCertStore gives null, and the last branch writes the container's data. A hardware
        // feature matches no branch, so nothing is written for it.
        const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
        if (objectClass == CKO_DATA) {
            m_dataObjects.writeTokenDataObject(object, false);
        } else if (CCertStore* store = findCertStore(object)) {
            store->pushTokenMsRootCertificate(object, nullptr);
        } else if (objectClass != CKO_HW_FEATURE) {
            // ELookup::Exception lets an unknown handle end in an exception, which is why the
            // result is dereferenced without a test.
            CKeyContainer& container = *m_containers.findContainer(object.GetHandle(), ELookup::Exception);
            m_containers.requireUnchanged(container);
            m_containers.writeContainerExtData(container);
        }
        FollowMemoryChange(m_token, m_card);
    });
}

void CObjectStore::Destroy(CP11Object& object)
{
    changeCard(isPinNeededForDeletion(m_card), [&] {
        destroyTokenObject(object);
        FollowMemoryChange(m_token, m_card);
    });
}

void CObjectStore::GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll,
                                CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle)
{
    changeCard(true, [&] {
        CKeyWriter(m_token, m_card, m_filler, m_containers)
            .genTokenKeyPair(publicKey, privateKey, publicHandle, privateHandle);
        FollowMemoryChange(m_token, m_card);
        updateObjects(showAll);
    });
}

// `handle` must not be null. It is set to CK_INVALID_HANDLE before the class is examined, so after
// an exception the caller does not find an old value there.
void CObjectStore::pushTokenObject(const CP11Object& object, CK_OBJECT_HANDLE* handle, const char* containerName,
                                   EStoreReason reason)
{
    CMethodFrame(kIasDialect, __func__, &object, handle, containerName).FailsWith(kDashFailure).Run([&] {
        CKeyWriter keys(m_token, m_card, m_filler, m_containers);
        *handle = CK_INVALID_HANDLE;
        switch (object.GetULong(CKA_CLASS)) {
        case CKO_DATA:
            return m_dataObjects.pushTokenDataObject(object, handle, containerName);
        case CKO_CERTIFICATE:
            return pushTokenCertificate(object, handle, containerName, reason);
        case CKO_PUBLIC_KEY:
            return keys.pushTokenPublicKey(object, handle, containerName);
        case CKO_PRIVATE_KEY:
            return keys.pushTokenPrivateKey(object, handle, containerName);
        default:
            // Any other class, CKO_SECRET_KEY for example, is refused before a card command is
            // sent for it.
            throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED);
        }
    });
}

// --- searches

CP11Container& CObjectStore::FindContainer(CK_OBJECT_HANDLE handle)
{
    return *m_containers.findContainer(handle, ELookup::Exception);
}

CCertStore* CObjectStore::findCertStore(const CP11Object& object)
{
    if (object.GetULong(CKA_CLASS) == CKO_CERTIFICATE)
        for (CCertStore* store : getCertStores())
            if (store->findMsCertStore(object))
                return store;
    return nullptr;
}
