// Containers on the card: reserving one, removing one, and noticing that another program has been at one.

#include "token/card_token.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/card_public_key.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/variant/container_rules.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

struct card_file
{
    const char* directory;
    card_file_name name;
};

// Turns a container type into the wish list for GetFreeContainer. Signing and deciphering exclude
// each other here, as do generating and importing: CKCT_ECDHE_256 with generate false asks for an
// EC slot of 256 bits that may decipher and import, but neither sign nor generate.
MD_CONTAINER_INFO MakeRequest(CK_ULONG type, CK_ULONG keyBits, bool generate)
{
    const container_type* row = FindContainerType(type);
    Require(row != nullptr, CKR_DATA_INVALID);
    checkContainerKeySize(type, keyBits);

    const bool isRsa = row->keyType == CKK_RSA;
    MD_CONTAINER_INFO request;
    request.keyType = isRsa ? kKeyKindRsa : kKeyKindEcc;
    // The table has 0 as the size of RSA containers, so theirs must come from the caller. For a
    // curve the table's own size is used.
    request.keyBits = isRsa ? keyBits : row->curveBits;
    request.maySign = !row->isExchange;
    request.mayDecipher = row->isExchange;
    request.mayGenerate = generate;
    request.mayImport = !generate;
    return request;
}

// Copies the whole array, not just the text, so slot.name must have room for kNewContainerNameSize
// bytes.
void GiveNewName(const CP11Token& token, MD_CONTAINER_INFO& slot)
{
    char name[kNewContainerNameSize];
    CMDWrapper::ConstructContainerName(token.GetString(TOKEN_A_SERIAL_NUMBER), name);
    memcpy(slot.name, name, sizeof name);
}

// Builds the list's view of a slot that has been chosen and named. The slot has the last word on
// the type: if CKCT_ECDSA_256 was asked for but the slot may decipher, the container is recorded
// as CKCT_ECDHE_256. A type that is already an exchange type stays as it is.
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

/// All that the index has on the card beside a key. The next key there would inherit it.
std::vector<card_file> ListFiles(CMDWrapper& wrapper, uint8_t index)
{
    card_file files[] = {{kMscpDirectory, {}}, {kMscpDirectory, {}}, {kP11Directory, {}}};
    CMDWrapper::ConstructCertificateFileName(index, true, files[0].name);
    CMDWrapper::ConstructCertificateFileName(index, false, files[1].name);
    CMDWrapper::ConstructContainerFileName(index, files[2].name);
    std::vector<card_file> listed;
    // Files that do not exist are left out, because DeleteFiles takes a deletion that fails for a
    // device error.
    std::copy_if(std::begin(files), std::end(files), std::back_inserter(listed),
                 [&](const card_file& file) { return wrapper.ExistFile(file.directory, file.name); });
    return listed;
}

void DeleteFiles(CMDWrapper& wrapper, const std::vector<card_file>& files)
{
    for (const card_file& file : files)
        Require(wrapper.DeleteFile(file.directory, file.name), CKR_DEVICE_ERROR);
}

} // namespace

// Finds a free slot, names it, clears what an earlier container left under its index, and enters
// it in the container map. The container joins the list last, so a failure on the card leaves the
// list as it was.
CKeyContainer& CContainers::createTokenContainer(CK_ULONG type, CK_ULONG keyBits, bool generate)
{
    const auto work = [&] {
        MD_CONTAINER_INFO slot = MakeRequest(type, keyBits, generate);
        CMDWrapper wrapper = m_card.MakeWrapper();
        // Having no free slot is an answer of its own, CKR_DEVICE_MEMORY. Whatever else goes wrong
        // counts as a failure of the card.
        if (!wrapper.GetFreeContainer(&slot))
            throw CP11Exception(wrapper.GetLastError() == kScardNoKeyContainer ? CKR_DEVICE_MEMORY : CKR_DEVICE_ERROR);
        // Usage and name must be settled before Describe and CMapCreateContainer, which both take
        // them from the slot.
        adjustSlotUsage(type, slot);
        GiveNewName(m_token, slot);

        if (const auto remaining = ListFiles(wrapper, slot.containerIndex); !remaining.empty()) {
            // The counter is raised only when there is something to delete, and before the first
            // file goes.
            raiseFilesCounter();
            DeleteFiles(wrapper, remaining);
        }
        // Built before the map is written: should this throw, the card has no record of a
        // container that the list lacks.
        std::unique_ptr<CKeyContainer> container = Describe(type, slot);
        Require(wrapper.CMapCreateContainer(&slot), CKR_DEVICE_ERROR);
        (void)m_card.ReadCacheFile(kAllCacheCounters);
        return &addNewContainer(std::move(container));
    };
    return *CMethodFrame(kIasDialect, __func__, type, keyBits, CK_ULONG{generate}).Run(work, LOG_LEAVE);
}

// Looks for the key slot with the container's index and writes its record from the label that the
// list still has. If no valid slot has that index, nothing is changed.
void CContainers::restoreMapRecord(CKeyContainer& container)
{
    for (MD_CONTAINER_INFO& slot : readKeySlots()) {
        if (!slot.isValid || slot.containerIndex != container.GetIndex())
            continue;
        LogPrint(LOG_WARNING, "Container %d has no record in the container map.\n", slot.containerIndex);
        // A label too long for the record is cut to fit and still ends with a zero. An empty one
        // gets a new name below.
        snprintf(slot.name, sizeof slot.name, "%s", GetText(container, CKA_CONTAINER_LABEL));
        if (slot.name[0] == 0)
            GiveNewName(m_token, slot);
        Require(m_card.MakeWrapper().CMapCreateContainer(&slot), CKR_DEVICE_ERROR);
        (void)m_card.ReadCacheFile(kAllCacheCounters);
        // Takes the name back from the slot, since it may have been cut or newly made, so that the
        // label agrees with the map.
        container.SetString(CKA_CONTAINER_LABEL, slot.name);
    }
}

// The card is dealt with first and the list last. If a step on the card throws, the container
// stays in the list. Afterwards the reference must not be used, as the container is gone.
void CContainers::destroyTokenContainer(CKeyContainer& container)
{
    const auto erase = [&] {
        CMDWrapper wrapper = m_card.MakeWrapper();
        // The key goes first: after an interruption nobody could name one that has lost its certificate.
        const bool isErased = wrapper.DestroyContainer(container.GetIndex());
        // A full card has no room for a new list of files yet, but has it without the certificate.
        Require(isErased || wrapper.GetLastError() == kScardFileNotFound ||
                    wrapper.GetLastError() == kScardWriteTooMany,
                CKR_DEVICE_ERROR);
        DeleteFiles(wrapper, ListFiles(wrapper, container.GetIndex()));
        // The map record goes after the files. If one of them can't be deleted, the exception
        // leaves the record, and with it the index under which the rest is found.
        Require(wrapper.CMapDestroyContainer(container.GetIndex()), CKR_DEVICE_ERROR);
        (void)m_card.ReadCacheFile(kAllCacheCounters);
    };
    const auto work = [&] {
        if (container.IsOnCard()) {
            raiseFilesCounter();
            container.ExpectNoKey();
            // Replacing the certificate with nothing takes the erasing of the key, files and
            // record along as its step on the card.
            container.GetKnownCertificate().Replace({nullptr, 0}, erase);
        }
        // For a container in memory this is all there is to do.
        removeContainer(container);
    };
    CMethodFrame(kIasDialect, __func__, &container).Run(work, LOG_LEAVE);
}

// Guards against using a slot whose key has been exchanged meanwhile. Containers in memory, and
// those without a private key object, have nothing to compare and pass.
void CContainers::requireSameKeyOnCard(const CKeyContainer& container) const
{
    if (!container.IsOnCard() || container.GetPrivateKey() == nullptr)
        return;
    CMDWrapper wrapper = m_card.MakePlainWrapper(); // reads the key map anew
    const auto key =
        ReadCardPublicKey(wrapper, container.GetIndex(), container.GetPrivateKey()->GetULong(CKA_KEY_TYPE));
    // These two errors tell of a container without a key, and of one with a key of the other algorithm.
    const unsigned long error = wrapper.GetLastError();
    // A container that may lack its key passes if the card reports none, either as an empty value
    // or as kScardNoKeyContainer.
    if (container.MayHaveNoKey() && (key ? key->value.empty() : error == kScardNoKeyContainer))
        return;
    // Sorts the failures: the two errors named above mean a changed container and go on to the
    // next check, where the missing key fails it. Others mean that the card could not be read.
    Require(key || error == kScardNoKeyContainer || error == kScardInvalidParameter, CKR_DEVICE_ERROR);
    // Both the key reference and the public value must agree. The test of key comes first, since
    // the others look into it.
    Require(key && key->keyReference == container.GetBool(CKA_CONTAINER_KEY_NUMBER) &&
                container.HasPublicValue(key->value),
            CKR_OBJECT_HANDLE_INVALID, "Container %d was changed by another application.\n", container.GetIndex());
}

// The object must already have its CKA_KEY_TYPE, which selects the algorithm that is read from the
// card.
void CContainers::readPublicKey(const CKeyContainer& container, CP11Object& publicKey) const
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    const auto key = ReadCardPublicKey(wrapper, container.GetIndex(), publicKey.GetULong(CKA_KEY_TYPE));
    Require(key.has_value(), CKR_DEVICE_ERROR);
    ApplyCardPublicKey(*key, publicKey);
}
