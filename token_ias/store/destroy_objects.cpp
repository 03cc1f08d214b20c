// Token objects are destroyed. A key is only hidden, until nothing visible is left in its container.

#include "token/card_token.h"
#include "token/containers/member_attributes.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/object_store.h"

namespace {

bool HasVisibleMember(const CKeyContainer& container, const CKeyContainer* paired)
{
    return container.GetVisibleCount() > 0 || (paired != nullptr && paired->GetVisibleCount() > 0);
}

} // namespace

void CObjectStore::destroyTokenObject(CP11Object& object, EEmptyContainer empty)
{
    const auto work = [&] {
        const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
        if (CCertStore* store = findCertStore(object))
            m_token.RemoveObject(store->removeMsCertStore(object).get());
        else if (objectClass == CKO_CERTIFICATE || objectClass == CKO_PUBLIC_KEY || objectClass == CKO_PRIVATE_KEY)
            destroyContainerMember(object, empty);
        else if (objectClass == CKO_DATA)
            m_dataObjects.destroyDataObject(object);
        m_card.MakeWrapper().ReloadCardInfo();
    };
    CMethodFrame(kIasDialect, __func__, &object).Run(work, LOG_LEAVE);
}

void CObjectStore::destroyContainerMember(CP11Object& object, EEmptyContainer empty)
{
    const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
    CKeyContainer* container = m_containers.findContainer(object.GetHandle(), ELookup::Silent);
    if (container == nullptr) {
        Require(objectClass == CKO_PUBLIC_KEY, CKR_OBJECT_HANDLE_INVALID);
        LogPrint(LOG_WARNING, "Key(%p) does not have container!\n", static_cast<void*>(&object));
    }
    logContainerType(container ? container->GetType() : kNoContainerType);
    LogPrint(LOG_INFO, "Container number : %d\n", container ? container->GetIndex() : kNoContainerIndex);
    if (container == nullptr)
        return hideDetachedKey(object);

    CKeyContainer* paired = m_containers.findPairedContainer(*container);
    m_containers.requireSameKeyOnCard(*container);
    if (objectClass == CKO_CERTIFICATE)
        m_token.RemoveObject(m_containers.deleteContainerCertificate(*container).get());
    else
        hideKey(object, *container, paired);

    if (empty == EEmptyContainer::Keep || HasVisibleMember(*container, paired))
        return;
    m_containers.destroyTokenContainer(*container);
    if (paired != nullptr)
        m_containers.removeContainer(*paired);
}

void CObjectStore::hideKey(CP11Object& key, CKeyContainer& container, const CKeyContainer* paired)
{
    key.SetBool(CKA_HIDDEN, CK_TRUE);
    // The last key stays visible on the card until its container goes. After an interruption in between, nobody could
    // destroy a hidden one, and its slot would be lost.
    if (HasVisibleMember(container, paired))
        RunReported([&] { m_containers.writeContainerExtData(container); },
                    [&](CK_RV) { key.SetBool(CKA_HIDDEN, CK_FALSE); });
    m_token.RemoveObject(&key);
    // Applications go on to destroy the public key by its handle, when the container may be gone already.
    if (&key == container.GetPrivateKey() && container.GetPublicKey() != nullptr)
        m_detachedKeys.Add(container.DetachPublicKey());
}

/// While a certificate keeps its container on the card, the key would come back with the next first session.
void CObjectStore::hideDetachedKey(CP11Object& publicKey)
{
    for (const auto& container : m_containers.GetList()) {
        if (!container->HasDetached(publicKey))
            continue;
        m_containers.requireSameKeyOnCard(*container);
        container->ReplacePublicKey(CopyPublicKey(publicKey));
        container->GetPublicKey()->SetBool(CKA_HIDDEN, CK_TRUE);
        RunReported([&] { m_containers.writeContainerExtData(*container); },
                    [&](CK_RV) { container->ReplacePublicKey(nullptr); });
    }
    m_token.RemoveObject(&publicKey); // the detached keys still own it
}

void CObjectStore::destroyTokenDataObjects()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        for (CP11Object* object : m_dataObjects.GetObjects()) {
            if (!object->GetBool(CKA_TOKEN))
                continue;
            const auto address = reinterpret_cast<uintptr_t>(object);
            const CK_OBJECT_HANDLE handle = object->GetHandle();
            destroyTokenObject(*object);
            LogObjectEvent(reinterpret_cast<const void*>(address), handle, "destoyed");
        }
    });
}

void CObjectStore::destroyTokenMSCertStoreObjects()
{
    for (CCertStore* store : getCertStores())
        store->destroyTokenMSCertStoreObjects();
}
