// Token objects are destroyed. A key is only hidden, until nothing visible is left in its container.

#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/object_store.h"

void CObjectStore::destroyTokenObject(CP11Object& object)
{
    const auto work = [&] {
        const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
        if (CCertStore* store = findCertStore(object))
            m_token.RemoveObject(store->removeMsCertStore(object).get());
        else if (objectClass == CKO_CERTIFICATE || objectClass == CKO_PUBLIC_KEY || objectClass == CKO_PRIVATE_KEY)
            destroyContainerMember(object);
        else if (objectClass == CKO_DATA)
            m_dataObjects.destroyDataObject(object);
        m_card.MakeWrapper().ReloadCardInfo();
    };
    CMethodFrame(kIasDialect, __func__, &object).Run(work, LOG_LEAVE);
}

void CObjectStore::destroyContainerMember(CP11Object& object)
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
        return destroyDetachedKey(object);

    CKeyContainer* paired = m_containers.findPairedContainer(*container);
    m_containers.requireUnchanged(*container);
    if (objectClass == CKO_CERTIFICATE) {
        const CK_ULONG visibleCount =
            container->GetVisibleCount() + (paired != nullptr ? paired->GetVisibleCount() : 0);
        if (visibleCount == 1) // it goes with its container, after the key
            return destroyContainers(*container, paired);
        m_token.RemoveObject(m_containers.deleteContainerCertificate(*container).get());
        return;
    }
    m_containers.hideKey(object, *container, [&] { return HasVisibleMember(*container, paired); });
    if (objectClass == CKO_PRIVATE_KEY)
        m_containers.detachPublicKey(*container);

    if (!HasVisibleMember(*container, paired))
        destroyContainers(*container, paired);
}

void CObjectStore::destroyDetachedKey(CP11Object& publicKey)
{
    // The container has outlived its private key by a failure. With this key hidden too, nobody could ever remove it.
    if (CKeyContainer* container = m_containers.findFormerContainer(publicKey)) {
        CKeyContainer* paired = m_containers.findPairedContainer(*container);
        if (!HasVisibleMember(*container, paired)) {
            m_containers.requireUnchanged(*container);
            destroyContainers(*container, paired);
        }
    }
    m_containers.hideDetachedKey(publicKey);
}

void CObjectStore::destroyContainers(CKeyContainer& container, CKeyContainer* paired)
{
    m_containers.destroyTokenContainer(container);
    if (paired != nullptr)
        m_containers.removeContainer(*paired);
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
        m_dataObjects.destroyRemainingFiles();
    });
}

void CObjectStore::destroyTokenMSCertStoreObjects()
{
    for (CCertStore* store : getCertStores())
        store->destroyTokenMSCertStoreObjects();
}
