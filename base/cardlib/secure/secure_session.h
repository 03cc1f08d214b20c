/// Opens and closes secure messaging with the card.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// Host and card prove to each other that they have the static key of this label (BKMD_CryptoSWProviderInit has bound
/// its storage). From then on secured commands are protected as the level says. Close the session also after a failure.
[[nodiscard]] BKMD_RESULT BKMD_OpenSM(BKMD_CARD_DATA& card, const char* keyLabel, uint8_t p1, uint8_t p2,
                                      uint8_t level);

/// Wipes the session keys, whatever the card answers.
BKMD_RESULT BKMD_CloseSM(BKMD_CARD_DATA& card);

namespace cardlib {

constexpr uint8_t kInsCloseSession = 0x54;

/// BKMD_CloseSM with another first parameter byte.
BKMD_RESULT CloseSession(BKMD_CARD_DATA& card, uint8_t p1);

} // namespace cardlib
