/// The exchange of the command area under secure messaging.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// Does up to three steps: protects the command (with `secure` and `wrap`), sends it (with `send`), and removes the
/// protection of the answer (with `secure` and `unwrap`). An answer of only a status word has none.
/// When `output` holds the first part of an answer already, the new part is appended to it and the whole is unwrapped
/// there; SCARD_E_INSUFFICIENT_BUFFER when it does not fit.
[[nodiscard]] BKMD_RESULT BKMD_SendCommand(BKMD_CARD_DATA& card, bool secure, bool wrap, bool send, bool unwrap,
                                           uint8_t* output, size_t* outputLength, size_t outputCapacity, bool withLe);

/// All three steps. While no secure-messaging session is open, the command travels as it is.
[[nodiscard]] BKMD_RESULT BKMD_SendSecure(BKMD_CARD_DATA& card, bool secure, bool withLe);
