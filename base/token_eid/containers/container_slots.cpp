// Containers on the card: finding room for one, making it, removing it, and noticing that another program was at it.

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/card/card_crypto.h"
#include "base/token_eid/containers/card_map.h"
#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/containers/container_name.h"
#include "base/token_eid/containers/containers.h"
#include "base/token_eid/eid_dialect.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "token/containers/new_keys.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"

#include <algorithm>

namespace eid {
namespace {

constexpr uint8_t kEveryKeyUse = kKeyMaySign | kKeyMayDecrypt | BK_MD_KEY_FLAG_EXCHANGE;
constexpr CK_ULONG kContainersAndFiles = BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS | BK_MD_OPERATION_CHANGE_CACHE_FILES;
constexpr char kChangeRecord[] = "BKMD_CmapFile_ChangeContainerDataByIndex";

/// An interruption between the deletion of a key and the write of the map leaves a record that names a key in vain.
bool IsInUse(const BKMD_CONTAINER_INFO& info)
{
    const bool namesKey = info.record.signatureKeyBits != 0 || info.record.exchangeKeyBits != 0;
    const bool holdsSomething = !info.signatureKey.modulus.IsEmpty() || !info.exchangeKey.modulus.IsEmpty() ||
                                !info.signatureCertificate.IsEmpty() || !info.exchangeCertificate.IsEmpty();
    return info.valid && (holdsSomething || !namesKey);
}

bool HasRoomFor(CK_ULONG keyBits, uint64_t slots, const BKMD_CONTAINERS_INFO& records)
{
    const uint64_t used = std::count_if(records.begin(), records.end(), [&](const BKMD_CONTAINER_INFO& info) {
        return IsInUse(info) && (info.record.signatureKeyBits == keyBits || info.record.exchangeKeyBits == keyBits);
    });
    return used < slots;
}

/// False when the place has a key. One that still waits for its import is deleted: containers are made and filled while
/// the card is held, so nobody will end that import any more.
bool Vacate(CCardAccess& card, uint8_t index)
{
    bool hasWaitingKey = false;
    for (const uint8_t keyNumber : {BK_MD_KEY_NUMBER_SIGNATURE, BK_MD_KEY_NUMBER_EXCHANGE}) {
        const auto modulus = ReadModulus(card, index, keyNumber);
        if (modulus && !modulus->empty())
            return false;
        hasWaitingKey |= modulus.has_value();
    }
    if (!hasWaitingKey)
        return true;
    card.RaiseCounters(kContainersAndFiles, CKR_DEVICE_MEMORY);
    return BKMD_DeleteContainer(card.GetContext(), index) == 0;
}

/// Another program can leave a key without a record. The card would refuse a new key in its place, and the token
/// deletes no key that it knows nothing of.
uint8_t FindFreeIndex(CCardAccess& card, const BKMD_CONTAINERS_INFO& records)
{
    for (uint8_t index = 0; index < std::min<uint64_t>(card.GetInfo().containerCount, BK_MD_INDEX_NONE); ++index) {
        if (index < records.GetCount() && IsInUse(records[index]))
            continue;
        if (Vacate(card, index))
            return index;
        LogPrint(LOG_WARNING, "Container %d has a key but no record in the container map.\n", index);
    }
    throw CP11Exception(CKR_DEVICE_MEMORY);
}

BKMD_KEY_PARAMS DescribeKey(CCardAccess& card, const CKeyContainer& container, const key_request& request)
{
    BKMD_KEY_PARAMS params;
    params.containerIndex = container.GetIndex();
    params.keyNumber = container.GetKeyNumber();
    params.keyFlags = request.flags != 0 ? request.flags : kEveryKeyUse;
    params.keyBits = request.bits;
    LogPrint(LOG_INFO, "Container flags : 0x%.8x\n", params.keyFlags);
    LogPrint(LOG_INFO, "Container key size : 0x%.8lx\n", request.bits);
    LogPrint(LOG_INFO, "Container index : 0x%.8x\n", params.containerIndex);
    LogContainerType(container.GetType());

    const CByteRun exponent = request.publicExponent;
    Require(exponent.size <= sizeof params.publicExponent, CKR_ATTRIBUTE_VALUE_INVALID);
    std::copy_n(static_cast<const uint8_t*>(exponent.data), exponent.size,
                std::end(params.publicExponent) - exponent.size);
    params.hasPublicExponent = exponent.size > 0;
    params.forImport = !params.hasPublicExponent;

    params.access1 = BK_MD_ROLE_USER;
    params.access2 = BK_MD_ROLE_USER | BK_MD_ROLE_ADMIN;
    if (card.FindAdminRole() != BK_MD_ROLE_ADMIN)
        params.access2 |= card.findRoleAdmin(BK_MD_PIN_TYPE_OWNER_PIN, false);
    return params;
}

/// Enters the size of the container's key into its record.
BKMD_RESULT ApplyKeyBits(CMapChange& map, const CKeyContainer& container, CK_ULONG keyBits)
{
    const container_kind& kind = GetKind(container.GetType());
    container_map_record record;
    record.*kind.keyBits = static_cast<uint16_t>(keyBits);
    return map.Apply(container.GetIndex(), &record, kind.setsKeyBits);
}

/// Whether the card has in this place the key that the entry stands for; without an entry, no key.
bool IsKeyKnown(CCardAccess& card, uint8_t index, const container_kind& kind, const CKeyContainer* entry)
{
    const auto modulus = ReadModulus(card, index, kind.keyNumber);
    return entry != nullptr ? entry->HasPublicValue(modulus.value_or(std::vector<uint8_t>())) : !modulus;
}

} // namespace

std::unique_ptr<CKeyContainer> CContainers::newContainer(CK_ULONG keyBits) const
{
    auto container = std::make_unique<CKeyContainer>();
    CMethodFrame(kEidDialect, __func__, keyBits).Run([&]() -> const void* {
        m_card.ReadInfo(BK_MD_INFO_TYPE_CONTAINERS);
        const auto& sizes = m_card.GetInfo().keySizes;
        const auto size = std::find_if(sizes.begin(), sizes.end(), [&](auto& row) { return row.bits == keyBits; });
        Require(size != sizes.end(), CKR_KEY_SIZE_RANGE);
        const uint64_t slots = size->count;

        const CContainerRecords records(m_card);
        Require(HasRoomFor(keyBits, slots, records.Get()), CKR_DEVICE_MEMORY);
        container->SetBool(CKA_CONTAINER_ID, FindFreeIndex(m_card, records.Get()));
        return container.get();
    });
    return container;
}

CKeyContainer& CContainers::createContainer(std::unique_ptr<CKeyContainer> container, const key_request& request)
{
    const auto work = [&] {
        const uint8_t index = container->GetIndex();
        const char* label = GetText(*container, CKA_CONTAINER_LABEL);
        LogPrint(LOG_INFO, "Container label : %s\n", label);
        container_map_record named;
        Require(SetRecordName(named, label), CKR_ATTRIBUTE_VALUE_INVALID);
        const BKMD_KEY_PARAMS params = DescribeKey(m_card, *container, request);

        expectLeftCertificate(*container);
        CMapChange map(m_card);
        map.GrowTo(index);
        // A record that is taken again may still have the sizes of its last keys.
        RequireSuccess(map.Apply(index, &named,
                                 BK_MD_CMAP_SET_NAME | BK_MD_CMAP_CLEAR_DEFAULT | BK_MD_CMAP_SET_VALID |
                                     BK_MD_CMAP_CLEAR_SIGNATURE_SIZE | BK_MD_CMAP_CLEAR_EXCHANGE_SIZE),
                       kChangeRecord, CKR_DEVICE_MEMORY);
        RequireSuccess(ApplyKeyBits(map, *container, request.bits), kChangeRecord, CKR_DEVICE_MEMORY);

        m_card.RaiseCounters(kContainersAndFiles, CKR_DEVICE_MEMORY);
        // After an interruption a record that names a key in vain gives its place back; a key without a record doesn't.
        RequireSuccess(map.Write(), "BKMD_WriteFile", CKR_DEVICE_MEMORY);
        const auto create = [&] {
            RequireSuccess(BKMD_CreateContainer(m_card.GetContext(), params), "BKMD_CreateContainer",
                           CKR_DEVICE_MEMORY);
        };
        RunReported(create, [&](CK_RV) {
            (void)BKMD_DeleteContainer(m_card.GetContext(), index); // its answer may have been lost on the way
            (void)map.Undo();
        });
    };
    CMethodFrame(kEidDialect, __func__, container.get(), CK_ULONG{request.flags}, request.bits,
                 request.publicExponent.data, request.publicExponent.size)
        .Run(work);
    return addNewContainer(std::move(container));
}

void CContainers::importContainerKey(CKeyContainer& container, std::unique_ptr<CP11PrivateKey> key)
{
    CMethodFrame(kEidDialect, __func__, &container, key.get()).Run([&] {
        const auto& rsaKey = static_cast<const CP11RSAPrivateKey&>(*key);
        CSecureBytes blob(rsaKey.GetKeyBlob(nullptr));
        rsaKey.GetKeyBlob(blob.data());

        {
            CCardCrypto crypto(m_card.GetContext());
            RequireSuccess(crypto.OpenSession(BK_MD_SM_LEVEL_KEY_IMPORT), "BKMD_OpenSM", CKR_GENERAL_ERROR);
            RequireSuccess(BKMD_ContainerImportKey(m_card.GetContext(), blob.data(), blob.size(), container.GetIndex(),
                                                   container.GetKeyNumber(), nullptr),
                           "BKMD_ContainerImportKey");
        }
        m_card.RaiseCounters(kContainersAndFiles);

        const CByteRun modulus = GetRun(*key, CKA_MODULUS);
        container.SetPublicValue(static_cast<const uint8_t*>(modulus.data), modulus.size);
        WipeSecrets(*key);
        container.ReplacePrivateKey(std::move(key));
    });
}

void CContainers::destroyContainer(CKeyContainer& container)
{
    CMethodFrame(kEidDialect, __func__, &container).Run([&] {
        const uint8_t index = container.GetIndex();
        LogPrint(LOG_INFO, "Container index : 0x%.8x\n", index);
        CMapChange map(m_card);
        Require(map.HasRecord(index), CKR_GENERAL_ERROR, "BKMD_CmapFile_GetContainerIndex function call failed.\n");
        RequireSuccess(map.Apply(index, nullptr, BK_MD_CMAP_DELETE), kChangeRecord, CKR_GENERAL_ERROR);

        m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS);
        CKeyContainer* const entries[] = {&container, findSibling(container)};
        for (CKeyContainer* entry : entries)
            if (entry != nullptr)
                entry->ExpectNoKey();
        // Before a certificate, without which nobody could name hidden keys after an interruption.
        deleteKeys(container);
        for (CKeyContainer* entry : entries) // a hidden certificate, which the next key here would inherit
            if (entry != nullptr && entry->GetCertificate() != nullptr && !isNonRemovableContainer(*entry))
                Require(deleteContainerCertificate(*entry), CKR_DEVICE_ERROR);
        m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
        RequireSuccess(map.Write(), "BKMD_WriteFile");
        for (CKeyContainer* entry : entries)
            if (entry != nullptr)
                removeContainer(*entry);
    });
}

void CContainers::deleteKeys(const CKeyContainer& container)
{
    const BKMD_RESULT result = BKMD_DeleteContainer(m_card.GetContext(), container.GetIndex());
    if (result == 0 || cardlib::IsKeyAbsent(result)) // a container may have had nothing but a certificate
        return;
    LogPrint(LOG_ERROR, "BKMD_DeleteContainer function call failed.\n");
    Require(isNonRemovableContainer(container), CKR_DEVICE_ERROR);
    LogPrint(LOG_WARNING, "Container non removable!\n");
    throw CP11Exception(CKR_KEY_FUNCTION_NOT_PERMITTED);
}

CKeyContainer* CContainers::findSibling(const CKeyContainer& container) const
{
    return findContainer(container.GetIndex(), GetSiblingKind(container.GetType()).type, ELookup::Silent);
}

bool CContainers::isNonRemovableContainer(const CKeyContainer& container) const
{
    return CMethodFrame(kEidDialect, __func__, &container).NamesResultBy(TrueFalseCapitals).Run([&] {
        return container.GetIndex() == m_card.GetInfo().deviceCertificateIndex;
    });
}

void CContainers::requireSameKeyOnCard(const CKeyContainer& container) const
{
    Require(!container.IsSuperseded() &&
                IsKeyKnown(m_card, container.GetIndex(), GetKind(container.GetType()), &container),
            CKR_OBJECT_HANDLE_INVALID, "Container %d was changed by another application.\n", container.GetIndex());
}

void CContainers::readPublicKey(const CKeyContainer& container, CP11Object& publicKey) const
{
    BKMD_KEY_INFO key = cardlib::NameKey(container.GetIndex(), container.GetKeyNumber());
    for (const uint32_t part : {BK_MD_KEY_PART_MODULUS, BK_MD_KEY_PART_EXPONENT})
        RequireSuccess(BKMD_ReadKeyInfo(m_card.GetContext(), key, part), "BKMD_ReadKeyInfo");
    SetInternally(publicKey, CKA_MODULUS, key.modulus.GetData(), key.modulus.GetLength());
    SetInternally(publicKey, CKA_PUBLIC_EXPONENT, key.publicExponent.GetData(), key.publicExponent.GetLength());
}

bool CContainers::hasUnknownSibling(const CKeyContainer& container) const
{
    return !IsKeyKnown(m_card, container.GetIndex(), GetSiblingKind(container.GetType()), findSibling(container));
}

} // namespace eid
