// Which of the card's PIN entries belongs to the holder, and which to the administrator.

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/eid_dialect.h"

namespace eid {
namespace {

const char* GetKindName(BKMD_PIN_TYPE kind)
{
    return kind == BK_MD_PIN_TYPE_OWNER_PIN    ? "BK_MD_PIN_TYPE_OWNER_PIN"
           : kind == BK_MD_PIN_TYPE_DESKEY_PIN ? "BK_MD_PIN_TYPE_DESKEY_PIN"
                                               : "?";
}

const BKMD_PIN_INFO* FindEntry(const BKMD_CARD_INFO& info, uint32_t role, BKMD_PIN_TYPE kind)
{
    for (const BKMD_PIN_INFO& entry : GetPinEntries(info))
        if (entry.roleMask == role && entry.kind == kind)
            return &entry;
    return nullptr;
}

/// The refresh that a look-up may begin with, whose failure ends the look-up in the log.
void Refresh(CCardAccess& card, const char* lookUp)
{
    RunReported([&] { card.ReadPinInfo(); },
                [&](CK_RV code) { LogLeaveAt(LOG_EXCEPTION, kEidDashFailure, lookUp, code, GetCkrName(code)); });
}

template <typename Find>
uint32_t FindRole(CCardAccess& card, const char* lookUp, BKMD_PIN_TYPE kind, bool refresh, const Find& find)
{
    LogEnter("%s(%s,%s)\n", lookUp, GetKindName(kind), TrueFalse(refresh));
    if (refresh)
        Refresh(card, lookUp);
    const uint32_t role = find(card.GetInfo());
    LogLeave("%s ( 0x%.8X )\n", lookUp, role);
    return role;
}

} // namespace

bool Administers(const BKMD_CARD_INFO& info, const BKMD_PIN_INFO& administrator, const BKMD_PIN_INFO& entry)
{
    return &administrator != &entry && (entry.administeringPins >> (&administrator - info.pins) & 1) != 0;
}

const BKMD_PIN_INFO* CCardAccess::getRoleInfo(uint32_t role, BKMD_PIN_TYPE kind, bool refresh)
{
    constexpr char kName[] = "CP11Token_eiD::getRoleInfo";
    LogEnter("%s(0x%.8x,%s,%s)\n", kName, role, GetKindName(kind), TrueFalse(refresh));
    const BKMD_PIN_INFO* entry = nullptr;
    if (role != BK_MD_ROLE_NONE) {
        if (refresh)
            Refresh(*this, kName);
        entry = FindEntry(GetInfo(), role, kind);
    }
    LogLeave("%s ( %p )\n", kName, static_cast<const void*>(entry));
    return entry;
}

uint32_t CCardAccess::findRoleAdmin(BKMD_PIN_TYPE kind, bool refresh)
{
    return FindRole(*this, "CP11Token_eiD::findRoleAdmin", kind, refresh, [&](const BKMD_CARD_INFO& info) {
        if (const BKMD_PIN_INFO* holder = FindEntry(info, BK_MD_ROLE_USER, BK_MD_PIN_TYPE_OWNER_PIN))
            for (const BKMD_PIN_INFO& entry : GetPinEntries(info))
                if (entry.kind == kind && Administers(info, entry, *holder))
                    return entry.roleMask;
        return BK_MD_ROLE_NONE;
    });
}

uint32_t CCardAccess::findRoleAdminEx(BKMD_PIN_TYPE kind, bool refresh)
{
    return FindRole(*this, "CP11Token_eiD::findRoleAdminEx", kind, refresh, [&](const BKMD_CARD_INFO& info) {
        return FindEntry(info, BK_MD_ROLE_ADMIN, kind) != nullptr ? BK_MD_ROLE_ADMIN : BK_MD_ROLE_NONE;
    });
}

uint32_t CCardAccess::FindAdminRole(bool refresh)
{
    uint32_t role = findRoleAdmin(BK_MD_PIN_TYPE_OWNER_PIN, refresh);
    if (role != BK_MD_ROLE_NONE)
        return role;
    LogPrint(LOG_WARNING, "Admin role for 'ROLE_1_USER' not found !\n");
    role = findRoleAdminEx(BK_MD_PIN_TYPE_OWNER_PIN, false);
    if (role == BK_MD_ROLE_NONE)
        LogPrint(LOG_WARNING, "Admin role 'ROLE_2_ADMIN' not found !\n");
    return role;
}

int CCardAccess::findOwnerPinIndex(uint32_t role) const
{
    const BKMD_PIN_INFO* entry = IsOpen() ? FindEntry(GetInfo(), role, BK_MD_PIN_TYPE_OWNER_PIN) : nullptr;
    return entry != nullptr ? static_cast<int>(entry - GetInfo().pins) : -1;
}

} // namespace eid
