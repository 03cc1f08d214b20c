#include "base/token_eid/store/object_store.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/login/authenticator_worker.h"
#include "base/token_eid/store/key_writer.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/require.h"
#include "token/token_information.h"
#include "token/vendor/hw_feature_object.h"

namespace eid {
namespace {

constexpr size_t kKeyKinds = CKA_CP11_KEYMEMINFO_RSA2048 - CKA_CP11_KEYMEMINFO_RSA1024 + 1;

} // namespace

CObjectStore::CObjectStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler,
                           CTokenAuthenticator& login)
    : m_token(token), m_card(card), m_filler(filler), m_login(login), m_hwFeatures(token),
      m_containers(token, card, filler), m_dataObjects(token, card), m_roots(token, card, filler)
{}

// --- life

void CObjectStore::Build()
{
    const auto work = [&] {
        initHWFeatures();
        m_card.RecallAnswers();
        m_containers.initContainers();
        m_dataObjects.initDataObjects();
        m_roots.initCertCARoots();
    };
    RunReported(work, [&](CK_RV) { Clear(); });
}

void CObjectStore::updateObjects(bool all)
{
    CLogFrame("CP11Token_eiD::updateObjects", "%s", NameRefresh(all)).FailsWith(kEidDashFailure).Run([&] {
        m_token.GetObjects().RemoveAll();
        updateHWFeatures(all);
        m_containers.updateContainerObjects(all);
        m_dataObjects.updateDataObjects(all);
        m_roots.updateCertCARoots(all);
        m_token.updateSessionObjects(all);
    });
}

void CObjectStore::Release()
{
    releaseHWFeatures();
    m_containers.releaseContainers();
    m_dataObjects.releaseDataObjects();
    m_roots.releaseCertCARoots();
}

void CObjectStore::Clear()
{
    Release();
    m_token.GetObjects().RemoveAll();
    m_token.resetObjectHandles();
}

void CObjectStore::initHWFeatures()
{
    CMethodFrame(kEidDialect, __func__).FailsWith(kEidDashFailure).Run([&] {
        CP11Object& object = m_hwFeatures.Add(std::make_unique<CHWFeatureObject>(kKeyKinds));
        object.SetHandle(m_token.nextObjectHandle());
        LogObjectEvent(&object, object.GetHandle(), "read");
    });
}

void CObjectStore::updateHWFeatures(bool all)
{
    CLogFrame("CP11Token_eiD::updateHWFeatures", "%s", NameRefresh(all)).Run([&] {
        for (CP11Object* object : m_hwFeatures.GetObjects())
            ShowObjectLogged(m_token, *object, true);
    });
}

void CObjectStore::releaseHWFeatures()
{
    CMethodFrame(kEidDialect, __func__).Run([&] { m_hwFeatures.Release(); });
}

// --- changes

template <typename Change>
void CObjectStore::changeCard(const Change& change)
{
    const CCardLock lock = m_card.Lock();
    const CAuthenticatorWorker worker(m_login, true);
    change();
}

void CObjectStore::Store(CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle)
{
    changeCard([&] {
        if (reason == EStoreReason::Create && object.GetULong(CKA_CLASS) == CKO_CERTIFICATE)
            m_containers.requireRoomForCertificate(object, containerName);
        pushObject(object, containerName, reason, handle);
        showChange(true);
    });
}

void CObjectStore::Rewrite(CP11Object& object)
{
    changeCard([&] {
        const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
        if (objectClass == CKO_DATA) {
            m_dataObjects.writeDataObject(object, false);
        } else if (isRoot(object)) {
            m_roots.pushMsRootsCertificate(object, nullptr);
        } else if (objectClass != CKO_HW_FEATURE) {
            CKeyContainer& container = *m_containers.findContainer(object.GetHandle(), ELookup::Exception);
            m_containers.requireUnchanged(container);
            m_containers.writeContainerFile(container);
        }
        FollowMemoryChange(m_token, m_card);
    });
}

void CObjectStore::Destroy(CP11Object& object)
{
    changeCard([&] {
        destroyObject(object);
        FollowMemoryChange(m_token, m_card);
    });
}

void CObjectStore::GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll,
                                CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle)
{
    changeCard([&] {
        CKeyWriter(m_token, m_card, m_filler, m_containers)
            .generateKeyPair(publicKey, privateKey, publicHandle, privateHandle);
        showChange(showAll);
    });
}

void CObjectStore::showChange(bool all)
{
    FollowMemoryChange(m_token, m_card);
    updateObjects(all);
}

void CObjectStore::pushObject(const CP11Object& object, const char* containerName, EStoreReason reason,
                              CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &object, containerName, handle).FailsWith(kEidDashFailure).Run([&] {
        CKeyWriter keys(m_token, m_card, m_filler, m_containers);
        *handle = CK_INVALID_HANDLE;
        switch (object.GetULong(CKA_CLASS)) {
        case CKO_PRIVATE_KEY:
            return keys.pushPrivateKey(object, handle);
        case CKO_PUBLIC_KEY:
            return keys.pushPublicKey(object, containerName, handle);
        case CKO_DATA:
            return m_dataObjects.pushDataObject(object, handle);
        case CKO_CERTIFICATE:
            return pushCertificate(object, containerName, reason, handle);
        default:
            throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED);
        }
    });
}

// --- certificates

void CObjectStore::pushCertificate(const CP11Object& certificate, const char* containerName, EStoreReason reason,
                                   CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &certificate, containerName, handle).FailsWith(kEidDashFailure).Run([&] {
        asn_x509_kind kind = X509_END_ENTITY;
        CKeyContainer* container = m_containers.findContainerForCertificate(certificate, containerName, &kind);
        if (container == nullptr && IsRootKind(kind))
            return m_roots.pushMsRootsCertificate(certificate, handle);
        Require(container != nullptr, CKR_DEVICE_ERROR, "Container not found.\n");
        Require(reason == EStoreReason::Create || container->GetCertificate() == nullptr, CKR_DEVICE_ERROR,
                "Container's certificate allready exists.\n");

        LogContainerType(container->GetType());
        LogPrint(LOG_INFO, "Container number : %d\n", container->GetIndex());
        *handle = m_containers.storeCertificate(*container, certificate, LOG_DEBUG).GetHandle();
    });
}

// --- searches

CP11Container& CObjectStore::FindContainer(CK_OBJECT_HANDLE handle)
{
    return *m_containers.findContainer(handle, ELookup::Exception);
}

bool CObjectStore::isRoot(const CP11Object& object) const
{
    return object.GetULong(CKA_CLASS) == CKO_CERTIFICATE && m_roots.isMsRootsMember(object);
}

} // namespace eid
