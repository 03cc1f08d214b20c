/*
 * Changes the members of a token's key containers so that the containers, the card's files and the
 * token's object list agree. Where a public key is attached or a detached one is hidden,
 * requireUnchanged first compares the card with what was last known; then the member is changed in
 * memory, writeMembers stores it, and a failed write puts the earlier state back. The token's
 * object list follows only after the write. A public key that leaves its container goes to
 * m_detachedKeys, which owns it until showMembers or releaseContainers lets go of it.
 */
#include "token/containers/container_list.h"

#include "pkcs11/objects/template.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"

#include <algorithm>

CContainerList::CContainerList(CP11CardToken& token, const CObjectFiller& filler)
    : m_token(token), m_filler(filler), m_detachedKeys(token)
{}

void CContainerList::showMembers(bool all)
{
    m_detachedKeys.Release();
    LogPrint(LOG_DEBUG, "Containers count : %d\n", static_cast<int>(m_list.size()));
    for (const auto& container : m_list)
        for (CP11Object* member : container->GetMembers())
            ShowObjectLogged(m_token, *member, all);
}

void CContainerList::requireUnchanged(CKeyContainer& container)
{
    // A container that is not on the card has no files there to compare.
    if (!container.IsOnCard())
        return;
    requireSameKeyOnCard(container);
    CKnownContent& known = m_knownFiles[container.GetIndex()];
    // What they hold would give way to what the token has made up in its place.
    Require(known.IsKnown() && container.GetKnownCertificate().IsKnown(), CKR_DEVICE_ERROR,
            "Files of container %d were not read.\n", container.GetIndex());
    // Only a failure loses the file of a container that still has its key, and then there is nothing to be undone.
    const CSecureBytes file = readFile(container);
    Require(!container.IsSuperseded() && (file.empty() || known.IsSame(file)) &&
                container.GetKnownCertificate().IsSame(readCertificateFile(container)),
            CKR_OBJECT_HANDLE_INVALID, "Files of container %d were changed by another application.\n",
            container.GetIndex());
}

void CContainerList::expectLeftCertificate(CKeyContainer& container) const
{
    // The bytes found now become the known certificate content, so that a later requireUnchanged
    // does not take a leftover for a change by another application.
    const CSecureBytes left = readCertificateFile(container);
    container.GetKnownCertificate().Expect({left.data(), left.size()});
}

CKeyContainer& CContainerList::addNewContainer(std::unique_ptr<CKeyContainer> container)
{
    // The marking comes before the append, or the new container would mark itself. The old entries
    // stay in the list, but the search by index passes over them and requireUnchanged refuses
    // them.
    for (const auto& old : m_list)
        if (old->GetIndex() == container->GetIndex())
            old->MarkSuperseded();
    return *m_list.emplace_back(std::move(container));
}

void CContainerList::releaseContainers()
{
    CMethodFrame(m_token.GetDialect(), __func__).Run([&] {
        for (const auto& container : m_list) {
            ReleaseObject(m_token, container->ReplaceCertificate(nullptr));
            ReleaseObject(m_token, container->ReplacePrivateKey(nullptr));
            ReleaseObject(m_token, container->ReplacePublicKey(nullptr));
            LogPrint(LOG_INFO, "Container(%p) name[ %s ] released\n", static_cast<void*>(container.get()),
                     GetText(*container, CKA_CONTAINER_LABEL));
        }
        // The list is cleared last, since the loop still reads each container's label for the log
        // after its members are gone.
        m_list.clear();
    });
    m_detachedKeys.Release();
}

std::unique_ptr<CKeyContainer> CContainerList::removeContainer(CKeyContainer& container)
{
    std::unique_ptr<CKeyContainer> removed;
    CMethodFrame(m_token.GetDialect(), __func__, &container).Run([&] {
        const auto place =
            std::find_if(m_list.begin(), m_list.end(), [&](const auto& held) { return held.get() == &container; });
        if (place != m_list.end()) {
            // Moving the container out before the erase keeps it alive, so the loop below can
            // still use the reference. For a container that is not in the list the result is null,
            // but its members leave the object list all the same.
            removed = std::move(*place);
            m_list.erase(place);
        }
        for (CP11Object* member : container.GetMembers())
            m_token.RemoveObject(member);
    });
    return removed;
}

CP11Object& CContainerList::attachPublicKey(const CP11Object& key, CKeyContainer& container)
{
    requireUnchanged(container);
    const CP11Object* hidden = container.GetPublicKey();
    const CP11Template attributes(&key);
    // When the hidden key has all the attributes of the given one, it is the hidden key that is
    // copied, and it needs no filling. Otherwise the given key is copied and completed with the
    // help of the private key.
    const bool isSame = hidden != nullptr && hidden->MatchTemplate(&attributes);
    std::unique_ptr<CP11PublicKey> visible = CopyPublicKey(isSame ? *hidden : key);
    visible->SetBool(CKA_HIDDEN, CK_FALSE);
    if (!isSame)
        m_filler.fillPublicKey(*visible, container.GetPrivateKey());

    std::unique_ptr<CP11PublicKey> previous = container.ReplacePublicKey(std::move(visible));
    RunReported([&] { writeMembers(container); }, [&](CK_RV) { container.ReplacePublicKey(std::move(previous)); });
    CP11Object& stored = *container.GetPublicKey();
    // Without an earlier public key there is no handle to take over, so the copy gets a new one.
    // Otherwise the earlier key lives until the method returns, and its handle can still be read
    // after it has left the object list.
    if (previous == nullptr)
        return GiveNextHandle(m_token, stored);

    m_token.RemoveObject(previous.get());
    stored.SetHandle(previous->GetHandle());
    if (isSame)
        LogPrint(LOG_INFO, "Object(%p) handle ( 0x%.8lx ) set as VISIBLE.\n", static_cast<void*>(&stored),
                 stored.GetHandle());
    else
        LogObjectHandle(stored);
    return stored;
}

void CContainerList::hideKey(CP11Object& key, CKeyContainer& container, const std::function<bool()>& containerStays)
{
    // The flag is set before the write because writeMembers stores the members' attributes. When
    // the container does not stay, nothing is written, and the card's file still shows the key as
    // visible.
    key.SetBool(CKA_HIDDEN, CK_TRUE);
    if (containerStays())
        RunReported([&] { writeMembers(container); }, [&](CK_RV) { key.SetBool(CKA_HIDDEN, CK_FALSE); });
    m_token.RemoveObject(&key);
}

void CContainerList::detachPublicKey(CKeyContainer& container)
{
    if (container.GetPublicKey() != nullptr && IsVisible(*container.GetPublicKey(), true))
        m_detachedKeys.Add(container.DetachPublicKey());
}

CKeyContainer* CContainerList::findFormerContainer(const CP11Object& detachedKey) const
{
    return findFirst(ELookup::Silent,
                     [&](const CKeyContainer& container) { return container.HasDetached(detachedKey); });
}

void CContainerList::hideDetachedKey(CP11Object& publicKey)
{
    if (CKeyContainer* container = findFormerContainer(publicKey)) {
        requireUnchanged(*container);
        // The container gets a copy, as the original belongs to the detached keys. It had no
        // public key before, so null is the state to return to when the write fails; the original
        // then also stays in the object list.
        container->ReplacePublicKey(CopyPublicKey(publicKey));
        container->GetPublicKey()->SetBool(CKA_HIDDEN, CK_TRUE);
        RunReported([&] { writeMembers(*container); }, [&](CK_RV) { container->ReplacePublicKey(nullptr); });
    }
    m_token.RemoveObject(&publicKey); // the detached keys still own it
}
