// Token objects are destroyed. A key is only hidden, until nothing visible is left in the card's container.

#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/store/object_store.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/require.h"

namespace eid {

void CObjectStore::destroyObject(CP11Object& object)
{
    CMethodFrame(kEidDialect, __func__, &object).FailsWith(kEidDashFailure).Run([&] {
        const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
        if (objectClass == CKO_DATA)
            m_dataObjects.destroyDataObject(object);
        else if (isRoot(object))
            m_token.RemoveObject(m_roots.removeMsRootsCertificate(object).get());
        else if (objectClass != CKO_CERTIFICATE && objectClass != CKO_PUBLIC_KEY && objectClass != CKO_PRIVATE_KEY)
            return;
        else if (CKeyContainer* container = m_containers.findContainer(object.GetHandle(), ELookup::Silent))
            destroyMember(object, *container);
        else
            destroyDetachedKey(object);
    });
}

void CObjectStore::destroyDetachedKey(CP11Object& key)
{
    Require(key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY, CKR_OBJECT_HANDLE_INVALID);
    LogPrint(LOG_WARNING, "Key(%p) does not have container!\n", static_cast<void*>(&key));
    LogContainerType(CK_UNAVAILABLE_INFORMATION, "??");
    LogPrint(LOG_INFO, "Container number : %d\n", kIndexOfNoPlace);
    // The container has outlived its private key by a failure. With this key hidden too, nobody could ever remove it.
    if (CKeyContainer* container = m_containers.findFormerContainer(key)) {
        const CKeyContainer* sibling = m_containers.findSibling(*container);
        if (!HasVisibleMember(*container, sibling) && !holdsMoreThanObjects(*container, sibling)) {
            m_containers.requireUnchanged(*container);
            m_containers.destroyContainer(*container);
        }
    }
    m_containers.hideDetachedKey(key);
}

void CObjectStore::destroyMember(CP11Object& member, CKeyContainer& container)
{
    LogContainerType(container.GetType());
    LogPrint(LOG_INFO, "Container number : %d\n", container.GetIndex());
    const CKeyContainer* sibling = m_containers.findSibling(container);
    const CK_OBJECT_CLASS objectClass = member.GetULong(CKA_CLASS);
    if (objectClass != CKO_CERTIFICATE)
        requireRemovable(member);
    m_containers.requireUnchanged(container);

    const bool isKept = holdsMoreThanObjects(container, sibling);
    const auto stays = [&] { return isKept || HasVisibleMember(container, sibling); };
    if (objectClass != CKO_CERTIFICATE)
        m_containers.hideKey(member, container, stays);
    else if (isKept || container.GetVisibleCount() + (sibling != nullptr ? sibling->GetVisibleCount() : 0) > 1)
        destroyCertificate(container);
    else // it is the last, and goes with the hidden keys
        return m_containers.destroyContainer(container);
    if (objectClass == CKO_PRIVATE_KEY)
        m_containers.detachPublicKey(container);
    if (!stays())
        m_containers.destroyContainer(container);
}

void CObjectStore::destroyCertificate(CKeyContainer& container)
{
    if (m_containers.deleteContainerCertificate(container))
        return;
    requireRemovable(*container.GetCertificate());
    throw CP11Exception(CKR_DEVICE_ERROR);
}

bool CObjectStore::holdsMoreThanObjects(const CKeyContainer& container, const CKeyContainer* sibling) const
{
    return container.HasUnreadCertificate() || (sibling != nullptr && sibling->HasUnreadCertificate()) ||
           m_containers.hasUnknownSibling(container);
}

void CObjectStore::requireRemovable(const CP11Object& member) const
{
    if (!isNonRemovableObject(member))
        return;
    LogPrint(LOG_WARNING, "Object non removable!\n");
    throw CP11Exception(CKR_KEY_FUNCTION_NOT_PERMITTED);
}

bool CObjectStore::isNonRemovableObject(const CP11Object& member) const
{
    return CMethodFrame(kEidDialect, __func__, &member).NamesResultBy(TrueFalseCapitals).Run([&] {
        return m_containers.isNonRemovableContainer(
            *m_containers.findContainer(member.GetHandle(), ELookup::Exception));
    });
}

} // namespace eid
