#include "base/token_eid/vendor/pin_records.h"

#include "base/token_eid/card/card_access.h"
#include "pkcs11/slots/token.h"

#include <algorithm>

namespace eid {
namespace {

using pin_entries = std::vector<const BKMD_PIN_INFO*>;

void ReadPinState(CCardAccess& card)
{
    const CCardLock lock = card.Lock();
    card.ReadInfo(BK_MD_INFO_TYPE_VARIABLE_INFO);
    card.ReadPinInfo();
}

bool isAdminEntry(const BKMD_CARD_INFO& info, const BKMD_PIN_INFO& entry)
{
    const auto entries = GetPinEntries(info);
    return std::any_of(entries.begin(), entries.end(),
                       [&](const BKMD_PIN_INFO& other) { return Administers(info, entry, other); });
}

pin_entries SelectEntries(const BKMD_CARD_INFO& info, EPinList list, uint32_t adminRole)
{
    const BKMD_PIN_TYPE kind = list == EPinList::AdminKeys ? BK_MD_PIN_TYPE_DESKEY_PIN : BK_MD_PIN_TYPE_OWNER_PIN;
    pin_entries selected;
    for (const BKMD_PIN_INFO& entry : GetPinEntries(info))
        if (entry.kind == kind && isAdminEntry(info, entry) == (list != EPinList::Pins))
            selected.insert(entry.roleMask == adminRole ? selected.begin() : selected.end(), &entry);
    return selected;
}

CK_USER_TYPE GetUserType(const BKMD_PIN_INFO& entry)
{
    return entry.roleMask == BK_MD_ROLE_USER ? CKU_USER : entry.roleMask == BK_MD_ROLE_ADMIN ? CKU_SO : kNoUserType;
}

CK_USER_TYPE GetUnblockingUserType(const BKMD_CARD_INFO& info, const BKMD_PIN_INFO& entry)
{
    for (const BKMD_PIN_INFO& other : GetPinEntries(info))
        if (Administers(info, other, entry))
            return GetUserType(other);
    return CKU_SO;
}

CUSTOM_PIN_INFO_EX Describe(const CP11Token& token, const BKMD_CARD_INFO& info, const BKMD_PIN_INFO& entry)
{
    CUSTOM_PIN_INFO_EX record{};
    record.pin = {entry.tryLimit, entry.triesLeft, entry.triesMaximum, GetUserType(entry)};
    record.minLength = entry.lengthLimitsValid ? entry.minimumLength : token.GetULong(TOKEN_A_MIN_PIN_LEN);
    record.maxLength = entry.lengthLimitsValid ? entry.maximumLength : token.GetULong(TOKEN_A_MAX_PIN_LEN);
    record.isInitialized = !entry.notInitialised;
    record.unblockingUserType = GetUnblockingUserType(info, entry);
    record.isChanged = true; // this card knows no PIN that must be changed
    return record;
}

} // namespace

vendor_value ReadPinRecords(CCardAccess& card, EPinList list)
{
    ReadPinState(card);
    const uint32_t adminRole = list == EPinList::Puks        ? card.FindAdminRole()
                               : list == EPinList::AdminKeys ? card.findRoleAdmin(BK_MD_PIN_TYPE_DESKEY_PIN, false)
                                                             : BK_MD_ROLE_NONE;
    vendor_value value;
    for (const BKMD_PIN_INFO* entry : SelectEntries(card.GetInfo(), list, adminRole)) {
        const auto index = static_cast<CK_ULONG>(card.findOwnerPinIndex(entry->roleMask));
        AppendRecord(value, CUSTOM_PIN_INFO{entry->tryLimit, entry->triesLeft, entry->triesMaximum, index});
    }
    return value;
}

vendor_value ReadExtendedPinRecords(const CP11Token& token, CCardAccess& card, EPinList list)
{
    ReadPinState(card);
    vendor_value value;
    for (const BKMD_PIN_INFO* entry : SelectEntries(card.GetInfo(), list, card.FindAdminRole()))
        AppendRecord(value, Describe(token, card.GetInfo(), *entry));
    return value;
}

} // namespace eid
