/// Who administers whom among the card's PIN entries, and what their roles are called on a display.
#pragma once

#include "base/cardlib/applet/pin_lookup.h"

/// The first other owner PIN that administers the user's owner PIN, or -1.
int BKMD_FindAdminPinIndex(const BKMD_CARD_DATA& card);

/// Bit i stands for entry i; 0 when there is no entry of this index.
uint8_t BKMD_GetAdminMask(const BKMD_CARD_INFO& info, size_t pinIndex);

/// Entry 0 administers nobody.
bool BKMD_IsAdminOf(const BKMD_CARD_INFO& info, size_t adminIndex, size_t pinIndex);

/// "user", "user(PIN)", "admin" or "admin(PIN)".
const char* BKMD_GetRoleName(const BKMD_CARD_DATA& card, uint32_t role, uint32_t kind);
