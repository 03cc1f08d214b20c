/// Verifies, changes and unblocks PINs, and ends an authentication.
#pragma once

#include "base/cardlib/applet/pin_lookup.h"
#include "base/cardlib/transport/card_buffer.h"
#include "base/cardlib/transport/status_tables.h"

// All of these read the static information unless the context has it, and leave no PIN behind in the context.
//
// SCARD_E_INVALID_VALUE       no PIN entry fits the role and the kind
// SCARD_W_WRONG_CHV           refused by the card, or unsent because the value presented can't have this length
// SCARD_E_INVALID_CHV         refused by the card, and the length is outside the PIN's limits
// SCARD_W_CHV_BLOCKED         no tries are left
// SCARD_E_INVALID_PARAMETER   unsent: a new PIN that is too long, or a session PIN of the wrong length
//
// The tries, which may be null, are written only when the card tells of them: a count, BK_MD_TRIES_UNKNOWN or
// BK_MD_TRIES_WRONG_LENGTH. With `secure` the command travels under secure messaging.

/// BKMD_AUTHENTICATION_PIN_GENERATE_SESSION needs a buffer for the session PIN; the other kinds leave it alone.
[[nodiscard]] BKMD_RESULT BKMD_Authenticate(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, const void* value,
                                            size_t length, CCardBuffer* sessionPin, int* triesLeft, bool secure);

/// The kind is BKMD_AUTHENTICATION_PIN or _DESKEY; a new DES key has 24 or 25 bytes. The try limit is that of the
/// entry.
[[nodiscard]] BKMD_RESULT BKMD_ChangeAuthenticator(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind,
                                                   const void* value, size_t length, const void* newValue,
                                                   size_t newLength, uint8_t tryLimit, int* triesLeft, bool secure);

/// The first role gives the second one a new value. A PIN that was never set unblocks itself with its new value.
[[nodiscard]] BKMD_RESULT BKMD_Unblock(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, const void* value,
                                       size_t length, uint32_t targetRole, uint32_t targetKind, const void* newValue,
                                       size_t newLength, uint8_t tryLimit, int* triesLeft, bool secure);

/// Of the roles in the mask; BK_MD_ROLE_ALL for all.
[[nodiscard]] BKMD_RESULT BKMD_Deauthenticate(BKMD_CARD_DATA& card, uint32_t role);
