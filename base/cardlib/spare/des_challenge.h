/// The challenge by which a DES key authenticates a role, and single DES.
#pragma once

#include "base/cardlib/transport/card_context.h"

// SCARD_E_INVALID_VALUE when there is no such PIN entry, SCARD_E_INVALID_PARAMETER when it is no DES key.

/// Gives 8 bytes for the first entry of the role. BKMD_Authenticate with BKMD_AUTHENTICATION_DESKEY takes them back,
/// enciphered.
[[nodiscard]] BKMD_RESULT BKMD_GetDesChallenge(BKMD_CARD_DATA& card, uint32_t role, uint32_t reserved,
                                               uint8_t* challenge, size_t capacity);
[[nodiscard]] BKMD_RESULT BKMD_CancelDesChallenge(BKMD_CARD_DATA& card, uint8_t pinIndex);

// The key is 8 bytes long, else SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_DES_SingleEcb(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length,
                                             bool encrypt);
[[nodiscard]] BKMD_RESULT BKMD_DES_SingleCbc(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length,
                                             const uint8_t* iv, size_t ivLength, bool encrypt);
