#include "base/cardlib/applet/pin_lookup.h"

namespace {

bool FitsRole(const BKMD_PIN_INFO& pin, uint32_t role)
{
    return (role & pin.roleMask) != 0 || (pin.isAlias && (role & pin.aliasRoleBit) != 0);
}

bool FitsKind(const BKMD_PIN_INFO& pin, uint32_t kind)
{
    switch (kind) {
    case BKMD_AUTHENTICATION_PIN:
        return pin.pinClass == BK_MD_PIN_CLASS_PIN;
    case BKMD_AUTHENTICATION_DESKEY:
        return pin.pinClass == BK_MD_PIN_CLASS_DESKEY;
    case BKMD_AUTHENTICATION_SESSION_PIN:
    case BKMD_AUTHENTICATION_PIN_GENERATE_SESSION:
        return pin.pinClass == BK_MD_PIN_CLASS_PIN && pin.sessionPinCapable;
    default:
        return kind == BKMD_AUTHENTICATION_ANY;
    }
}

} // namespace

uint8_t cardlib::FindPinIndex(const BKMD_CARD_INFO& info, uint32_t role, uint32_t kind)
{
    for (uint8_t i = 0; i < info.pinCount; ++i)
        if (FitsRole(info.pins[i], role) && FitsKind(info.pins[i], kind))
            return i;
    return BK_MD_INDEX_NONE;
}

BKMD_RESULT BKMD_FindPin(const BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, uint8_t& index)
{
    index = cardlib::FindPinIndex(card.info, role, kind);
    return 0;
}

uint32_t BKMD_GetAllRoles(const BKMD_CARD_INFO& info)
{
    uint32_t roles = 0;
    for (size_t i = 0; i < info.pinCount; ++i)
        roles |= info.pins[i].roleMask;
    return roles & BK_MD_ROLE_ALL;
}
