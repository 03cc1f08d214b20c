// What C_GetTokenInfo tells, as the card reports it.

#include "token/token_information.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/eid_dialect.h"
#include "common/bytes/hex_text.h"
#include "pkcs11/slots/token.h"
#include "token/require.h"
#include "token/vendor/hw_feature_object.h"

#include <algorithm>

namespace eid {
namespace {

constexpr CK_ULONG kDefaultMinPinLength = 4;
constexpr size_t kClnDigits = 2 * kClnLength;
constexpr size_t kUsualSerialOffset = 16;

constexpr struct
{
    CK_ULONG bits;
    CK_ATTRIBUTE_TYPE attribute;
} kReportedKeySizes[] = {
    {1024, CKA_CP11_KEYMEMINFO_RSA1024},
    {1536, CKA_CP11_KEYMEMINFO_RSA1536},
    {2048, CKA_CP11_KEYMEMINFO_RSA2048},
};

template <typename Work>
void RunUpdate(CCardAccess& card, const char* name, const Work& work)
{
    CMethodFrame(kEidDialect, name).FailsWith(kEidDashFailure).Run([&] {
        const CCardLock lock = card.Lock();
        work();
    });
}

void StoreNames(CP11Token& token, const uint8_t (&cln)[kClnLength])
{
    char digits[kClnDigits + 1];
    BytesToHex(cln, kClnLength, digits);
    const size_t offset = cln[0] == cardlib::kClnWithPrefix ? std::min<size_t>(cln[1], kClnDigits) : kUsualSerialOffset;
    StoreSerialNumber(token, kTokenLabel, digits + offset);
}

void LogPinRange(const CP11Token& token, const char* which)
{
    LogPrint(LOG_INFO, "%s token pin range : (%d - %d ).\n", which,
             static_cast<int>(token.GetULong(TOKEN_A_MIN_PIN_LEN)),
             static_cast<int>(token.GetULong(TOKEN_A_MAX_PIN_LEN)));
}

/// The bounds take in every PIN that has limits of its own.
void StorePinLengths(CP11Token& token, const BKMD_CARD_INFO& info)
{
    StoreNumber(token, TOKEN_A_MIN_PIN_LEN, kDefaultMinPinLength);
    StoreNumber(token, TOKEN_A_MAX_PIN_LEN, info.maximumOwnerPinLength);
    LogPinRange(token, "Default");

    uint64_t shortest = info.maximumOwnerPinLength;
    uint64_t longest = 0;
    bool hasLimits = false;
    for (const BKMD_PIN_INFO& entry : GetPinEntries(info)) {
        if (!entry.lengthLimitsValid)
            continue;
        shortest = std::min(shortest, entry.minimumLength);
        longest = std::max(longest, entry.maximumLength);
        hasLimits = true;
    }
    if (!hasLimits)
        return;
    if (shortest != info.maximumOwnerPinLength)
        StoreNumber(token, TOKEN_A_MIN_PIN_LEN, shortest);
    if (longest != 0)
        StoreNumber(token, TOKEN_A_MAX_PIN_LEN, longest);
    LogPinRange(token, "Current");
}

CK_FLAGS GetPinFlags(const BKMD_CARD_INFO& info, uint32_t adminRole)
{
    CK_FLAGS flags = 0;
    bool isInitialised = adminRole != BK_MD_ROLE_NONE;
    for (const BKMD_PIN_INFO& entry : GetPinEntries(info)) {
        if (entry.kind != BK_MD_PIN_TYPE_OWNER_PIN)
            continue;
        if (entry.roleMask == BK_MD_ROLE_USER && !entry.notInitialised)
            flags |= kUserPinFlags.GetForTries(entry.triesLeft, entry.triesMaximum) |
                     (entry.tryLimit != 0 ? kUserPinFlags.initialized : 0);
        if (entry.roleMask != adminRole)
            continue;
        if (entry.notInitialised)
            isInitialised = false;
        else
            flags |= kSoPinFlags.GetForTries(entry.triesLeft, entry.triesMaximum);
    }
    return flags | (isInitialised ? kSoPinFlags.initialized : 0);
}

/// The key sizes, and the memory that keys and their map records can take in all.
void StoreKeyCapacity(CP11Token& token, const BKMD_CARD_DATA& card)
{
    uint64_t keysPerContainer = 0;
    RequireSuccess(BKMD_GetKeyNumberPerContainer(card, &keysPerContainer), "BKMD_GetKeyNumberPerContainer");
    CK_ULONG bytes = 0;
    CK_ULONG smallest = ~0UL;
    CK_ULONG largest = 0;
    for (const BKMD_KEY_SIZE_INFO& size : card.info.keySizes) {
        bytes += keysPerContainer * (size.bits * size.count / 8) + size.count * kMapRecordSize;
        smallest = std::min(smallest, size.bits);
        largest = std::max(largest, size.bits);
    }
    StoreNumber(token, TOKEN_A_MAX_PRIVATE_MEM, bytes);
    StoreNumber(token, TOKEN_A_MIN_RSA_KEY_SIZE, smallest);
    StoreNumber(token, TOKEN_A_MAX_RSA_KEY_SIZE, largest);
}

CK_ULONG GetUsedKeyMemory(const std::vector<container_map_record>& containers)
{
    CK_ULONG bytes = 0;
    for (const container_map_record& record : containers)
        bytes += record.signatureKeyBits / 8 + record.exchangeKeyBits / 8 + kMapRecordSize;
    return bytes;
}

/// Here each key takes a slot, also the second one of a container.
key_memory_info CountKeySlots(const BKMD_CARD_INFO& info, const std::vector<container_map_record>& containers,
                              CK_ULONG bits)
{
    CK_ULONG slots = 0;
    for (const BKMD_KEY_SIZE_INFO& size : info.keySizes)
        if (size.bits == bits)
            slots = size.count;
    CK_ULONG keys = 0;
    for (const container_map_record& record : containers)
        keys += (record.signatureKeyBits == bits) + (record.exchangeKeyBits == bits);
    return {slots, GetRest(slots, keys)};
}

} // namespace

void CCardAccess::setTokenConstInfo()
{
    RunUpdate(*this, __func__, [&] {
        const BKMD_CARD_INFO& info = GetInfo();
        ReadInfo(BK_MD_INFO_TYPE_CLN);
        StoreNames(m_token, info.cln);
        ReadInfo(BK_MD_INFO_TYPE_STATIC_INFO);
        StoreFirmwareVersion(m_token, info.appletVersion.majorNumber, info.appletVersion.minorNumber);
        ReadInfo(BK_MD_INFO_TYPE_VARIABLE_PIN_INFO);
        StorePinLengths(m_token, info);
    });
}

void CCardAccess::updateTokenPinInfo(uint32_t cachedRole)
{
    RunUpdate(*this, __func__, [&] {
        ReadInfo(BK_MD_INFO_TYPE_VARIABLE_INFO);
        ReadPinInfo();
        CK_FLAGS flags = m_token.GetULong(TOKEN_A_PKCS11_FLAGS);
        flags &= ~(kUserPinFlags.GetAll() | kSoPinFlags.GetAll() | CKF_LOGIN_REQUIRED);
        if ((cachedRole & BK_MD_ROLE_USER) == 0)
            flags |= CKF_LOGIN_REQUIRED;
        StoreNumber(m_token, TOKEN_A_PKCS11_FLAGS, flags | GetPinFlags(GetInfo(), FindAdminRole()));
    });
}

void CCardAccess::updateTokenMemoryInfo()
{
    RunUpdate(*this, __func__, [&] {
        const BKMD_CARD_INFO& info = GetInfo();
        CHWFeatureObject* feature = FindHwFeature(m_token);
        for (const BKMD_INFO_TYPE type : {BK_MD_INFO_TYPE_FREE_INFO, BK_MD_INFO_TYPE_FILES, BK_MD_INFO_TYPE_CONTAINERS})
            ReadInfo(type);
        StoreNumber(m_token, TOKEN_A_MAX_PUBLIC_MEM, info.totalMemory);
        StoreNumber(m_token, TOKEN_A_FREE_PUBLIC_MEM, info.freeSpace);
        if (feature != nullptr)
            feature->SetFileMemoryInfo({info.totalMemory, info.freeSpace, info.freeSpace, 0});
        StoreKeyCapacity(m_token, GetContext());

        const std::vector<container_map_record> containers = ReadValidContainers();
        StoreNumber(m_token, TOKEN_A_FREE_PRIVATE_MEM,
                    GetRest(m_token.GetULong(TOKEN_A_MAX_PRIVATE_MEM), GetUsedKeyMemory(containers)));
        if (feature != nullptr)
            for (const auto& size : kReportedKeySizes)
                feature->SetKeyMemoryInfo(size.attribute, CountKeySlots(info, containers, size.bits));
    });
}

} // namespace eid
