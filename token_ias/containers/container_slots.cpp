// Containers on the card: reserving one, removing one, and noticing that another program has been at one.

#include "token/card_token.h"
#include "token/containers/member_attributes.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/card_public_key.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/variant/container_rules.h"

#include <cstdio>
#include <cstring>

namespace {

MD_CONTAINER_INFO MakeRequest(CK_ULONG type, CK_ULONG keyBits, bool generate)
{
    const container_type* row = FindContainerType(type);
    Require(row != nullptr, CKR_DATA_INVALID);
    checkContainerKeySize(type, keyBits);

    const bool isRsa = row->keyType == CKK_RSA;
    MD_CONTAINER_INFO request;
    request.keyType = isRsa ? kKeyKindRsa : kKeyKindEcc;
    request.keyBits = isRsa ? keyBits : row->curveBits;
    request.maySign = !row->isExchange;
    request.mayDecipher = row->isExchange;
    request.mayGenerate = generate;
    request.mayImport = !generate;
    return request;
}

void GiveNewName(const CP11Token& token, MD_CONTAINER_INFO& slot)
{
    char name[kNewContainerNameSize];
    CMDWrapper::ConstructContainerName(token.GetString(TOKEN_A_SERIAL_NUMBER), name);
    memcpy(slot.name, name, sizeof name);
}

std::unique_ptr<CKeyContainer> Describe(CK_ULONG type, const MD_CONTAINER_INFO& slot)
{
    auto container = std::make_unique<CKeyContainer>();
    container->SetBool(CKA_CONTAINER_ID, slot.containerIndex);
    container->SetULong(CKA_CONTAINER_TYPE,
                        slot.mayDecipher && !IsExchangeType(type) ? getPairedContainerType(type) : type);
    container->SetULong(CKA_CONTAINER_KEY_SIZE, slot.keyBits);
    container->SetString(CKA_CONTAINER_LABEL, slot.name);
    container->SetBool(CKA_CONTAINER_KEY_NUMBER, slot.keyReference);
    return container;
}

} // namespace

CKeyContainer& CContainers::createTokenContainer(CK_ULONG type, CK_ULONG keyBits, bool generate)
{
    const auto work = [&] {
        MD_CONTAINER_INFO slot = MakeRequest(type, keyBits, generate);
        CMDWrapper wrapper = m_card.MakeWrapper();
        if (!wrapper.GetFreeContainer(&slot))
            throw CP11Exception(wrapper.GetLastError() == kScardNoKeyContainer ? CKR_DEVICE_MEMORY : CKR_DEVICE_ERROR);
        adjustSlotUsage(type, slot);
        GiveNewName(m_token, slot);

        std::unique_ptr<CKeyContainer> container = Describe(type, slot);
        expectLeftCertificate(*container);
        Require(wrapper.CMapCreateContainer(&slot), CKR_DEVICE_ERROR);
        (void)m_card.ReadCacheFile(kAllCacheCounters);
        return &addNewContainer(std::move(container));
    };
    return *CMethodFrame(kIasDialect, __func__, type, keyBits, CK_ULONG{generate}).Run(work, LOG_LEAVE);
}

void CContainers::restoreMapRecord(CKeyContainer& container)
{
    for (MD_CONTAINER_INFO& slot : readKeySlots()) {
        if (!slot.isValid || slot.containerIndex != container.GetIndex())
            continue;
        LogPrint(LOG_WARNING, "Container %d has no record in the container map.\n", slot.containerIndex);
        snprintf(slot.name, sizeof slot.name, "%s", GetText(container, CKA_CONTAINER_LABEL));
        if (slot.name[0] == 0)
            GiveNewName(m_token, slot);
        Require(m_card.MakeWrapper().CMapCreateContainer(&slot), CKR_DEVICE_ERROR);
        (void)m_card.ReadCacheFile(kAllCacheCounters);
        container.SetString(CKA_CONTAINER_LABEL, slot.name);
    }
}

void CContainers::destroyTokenContainer(CKeyContainer& container)
{
    const auto work = [&] {
        if (container.IsOnCard()) {
            if (container.GetCertificate() != nullptr) // a hidden one, which the next key here would inherit
                m_token.RemoveObject(deleteContainerCertificate(container).get());
            CMDWrapper wrapper = m_card.MakeWrapper();
            Require(wrapper.DestroyContainer(container.GetIndex()) || wrapper.GetLastError() == kScardFileNotFound,
                    CKR_DEVICE_ERROR);
            Require(wrapper.CMapDestroyContainer(container.GetIndex()), CKR_DEVICE_ERROR);
            (void)m_card.ReadCacheFile(kAllCacheCounters);
        }
        removeContainer(container);
    };
    CMethodFrame(kIasDialect, __func__, &container).Run(work, LOG_LEAVE);
}

void CContainers::requireSameKeyOnCard(const CKeyContainer& container) const
{
    if (!container.IsOnCard() || container.GetPrivateKey() == nullptr)
        return;
    CMDWrapper wrapper = m_card.MakePlainWrapper(); // reads the key map anew
    const auto key =
        ReadCardPublicKey(wrapper, container.GetIndex(), container.GetPrivateKey()->GetULong(CKA_KEY_TYPE));
    // These two errors tell of a container without a key, and of one with a key of the other algorithm.
    const unsigned long error = wrapper.GetLastError();
    Require(key || error == kScardNoKeyContainer || error == kScardInvalidParameter, CKR_DEVICE_ERROR);
    Require(key && key->keyReference == container.GetBool(CKA_CONTAINER_KEY_NUMBER) &&
                container.HasPublicValue(key->value),
            CKR_OBJECT_HANDLE_INVALID, "Container %d was changed by another application.\n", container.GetIndex());
}
