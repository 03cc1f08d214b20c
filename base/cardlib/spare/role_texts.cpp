/*
 * Derives from the PIN entries in the card info who administers whom, and picks a display text for
 * a role. The texts rest on the role mask of the entry found, and on the administrator search
 * where the mask alone does not decide.
 */
#include "base/cardlib/spare/role_texts.h"

#include <algorithm>

namespace {

bool IsOwnerPin(const BKMD_PIN_INFO& pin) { return pin.kind == BK_MD_PIN_TYPE_OWNER_PIN; }

} // namespace

int BKMD_FindAdminPinIndex(const BKMD_CARD_DATA& card)
{
    const BKMD_PIN_INFO* pins = card.info.pins;
    const BKMD_PIN_INFO* end = pins + card.info.pinCount;
    const BKMD_PIN_INFO* user = std::find_if(
        pins, end, [](const BKMD_PIN_INFO& pin) { return IsOwnerPin(pin) && pin.roleMask == BK_MD_ROLE_USER; });
    // With a mask of 0x06 on a user at index 1, bit 1 is the user itself and is skipped; entry 2
    // is returned if it is an owner PIN.
    for (int i = 0; user != end && pins + i != end; ++i)
        if (pins + i != user && IsOwnerPin(pins[i]) && (user->administeringPins >> i & 1) != 0)
            return i;
    return -1;
}

uint8_t BKMD_GetAdminMask(const BKMD_CARD_INFO& info, size_t pinIndex)
{
    return pinIndex < info.pinCount ? info.pins[pinIndex].administeringPins : 0;
}

bool BKMD_IsAdminOf(const BKMD_CARD_INFO& info, size_t adminIndex, size_t pinIndex)
{
    return adminIndex != 0 && adminIndex < info.pinCount && (BKMD_GetAdminMask(info, pinIndex) >> adminIndex & 1) != 0;
}

const char* BKMD_GetRoleName(const BKMD_CARD_DATA& card, uint32_t role, uint32_t kind)
{
    const uint8_t index = cardlib::FindPinIndex(card.info, role, kind);
    if (index == BK_MD_INDEX_NONE)
        return "user";
    const uint32_t roleMask = card.info.pins[index].roleMask;
    if (roleMask == BK_MD_ROLE_USER)
        return "user(PIN)";
    if (roleMask == BK_MD_ROLE_ADMIN && kind == BKMD_AUTHENTICATION_DESKEY)
        return "admin";
    const bool isAdminPin =
        roleMask == BK_MD_ROLE_ADMIN && (kind == BKMD_AUTHENTICATION_PIN || kind == BKMD_AUTHENTICATION_SESSION_PIN);
    // The search's -1 cannot equal an unsigned index, so a card without such an administrator
    // falls through to "user".
    return isAdminPin || index == BKMD_FindAdminPinIndex(card) ? "admin(PIN)" : "user";
}
