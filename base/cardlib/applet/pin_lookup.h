/// Finds the PIN entry that a role and a kind of authentication mean, in the static information that the context has.
#pragma once

#include "base/cardlib/transport/card_context.h"

// A role is a mask of one bit.
constexpr uint32_t BK_MD_ROLE_NONE = 0x01;
constexpr uint32_t BK_MD_ROLE_USER = 0x02;
constexpr uint32_t BK_MD_ROLE_ADMIN = 0x04;
constexpr uint32_t BK_MD_ROLE_ALL = 0xFF;

/// What is presented to the card.
enum BKMD_AUTHENTICATION : uint32_t
{
    BKMD_AUTHENTICATION_PIN = 1,
    BKMD_AUTHENTICATION_DESKEY = 2, // the card's challenge, enciphered
    BKMD_AUTHENTICATION_SESSION_PIN = 16,
    BKMD_AUTHENTICATION_PIN_GENERATE_SESSION = 32, // the PIN; the card answers with a new session PIN
    BKMD_AUTHENTICATION_ANY = 255,                 // for looking up only
};

/// The first entry that fits both, or BK_MD_INDEX_NONE. The result is always 0.
BKMD_RESULT BKMD_FindPin(const BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, uint8_t& index);

/// The role masks of all entries together.
uint32_t BKMD_GetAllRoles(const BKMD_CARD_INFO& info);

namespace cardlib {

/// What BKMD_FindPin finds.
uint8_t FindPinIndex(const BKMD_CARD_INFO& info, uint32_t role, uint32_t kind);

} // namespace cardlib
