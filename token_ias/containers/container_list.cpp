// The life of the container list, and the containers that wait in memory.

#include "token/card_token.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/objects/object_shelf.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/containers.h"
#include "token_ias/containers/key_checks.h"
#include "token_ias/ias_dialect.h"

namespace {

/// An empty container for this public key, with a new name.
std::unique_ptr<CKeyContainer> MakeWaitingContainer(const CP11Token& token, const CP11Object& key)
{
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE);
    // The modulus length gives the size of an RSA key; for other types verifyImportedKey supplies
    // it.
    const CK_ULONG keyBits = keyType == CKK_RSA ? 8 * GetRun(key, CKA_MODULUS).size : verifyImportedKey(token, key);
    char name[kNewContainerNameSize];
    CMDWrapper::ConstructContainerName(token.GetString(TOKEN_A_SERIAL_NUMBER), name);

    auto container = std::make_unique<CKeyContainer>();
    // A key with a cipher usage gets an exchange container, any other a signature container.
    container->SetULong(CKA_CONTAINER_TYPE, ChooseContainerType(keyType, keyBits, HasCipherUsage(key)));
    container->SetULong(CKA_CONTAINER_KEY_SIZE, keyBits);
    container->SetString(CKA_CONTAINER_LABEL, name);
    // An RSA container gets its public value later, when importTokenContainerKey has put the key
    // on the card.
    if (keyType == CKK_EC) {
        const std::vector<uint8_t> point = GetPublicPoint(key);
        container->SetPublicValue(point.data(), point.size());
    }
    return container;
}

} // namespace

std::vector<MD_CONTAINER_INFO> CContainers::readKeySlots() const
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    uint64_t count = 0;
    // Without a buffer the call yields only the count, which sizes the list for the second call.
    Require(wrapper.GetContainersInfo(nullptr, &count), CKR_DEVICE_ERROR);
    std::vector<MD_CONTAINER_INFO> slots(count);
    Require(wrapper.GetContainersInfo(slots.data(), &count), CKR_DEVICE_ERROR);
    return slots;
}

void CContainers::initContainers()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        for (const MD_CONTAINER_INFO& info : readKeySlots()) {
            if (!info.isValid)
                continue;
            // Null stands for an empty slot or one that failed to read. The default container goes
            // to the front and the others keep the card's order: slots 0, 1 and 2 with 1 as
            // default give 1, 0, 2.
            if (std::unique_ptr<CKeyContainer> container = createContainer(info))
                m_list.insert(info.isDefault ? m_list.begin() : m_list.end(), std::move(container));
        }
    });
}

void CContainers::updateContainer(bool all)
{
    CLogFrame("CP11TokenIAS::updateContainer", "%s", NameObjectFilter(all)).Run([&] {
        if (all)
            for (const auto& container : m_list) // one bad container must not cost the others
                GetFailureOf([&] { readRemainingFiles(*container); });
        // Runs in both cases, and also after a container has failed above, because that failure
        // goes no further.
        showMembers(all);
    });
}

// The caller's key is copied, not taken. The returned reference stays valid while the list grows,
// because the list holds pointers and the container itself does not move.
CKeyContainer& CContainers::createContainer(const CP11Object& key)
{
    const auto work = [&] {
        std::unique_ptr<CKeyContainer> container = MakeWaitingContainer(m_token, key);
        container->ReplacePublicKey(CopyPublicKey(key));
        CP11Object& copy = *container->GetPublicKey();
        m_filler.fillPublicKey(copy);
        // Comes after the filler, so the container's name serves only when the copy still has no
        // label.
        LabelIfUnlabelled(copy, GetText(*container, CKA_CONTAINER_LABEL));
        copy.SetHandle(m_token.nextObjectHandle());
        LogObjectHandle(copy);
        return m_list.emplace_back(std::move(container)).get();
    };
    return *CMethodFrame(kIasDialect, __func__, &key).Run(work, LOG_LEAVE);
}
