/// The handshake of secure messaging in one pass, and further operations around a session.
#pragma once

#include "base/cardlib/transport/card_context.h"

// After BKMD_SM_Begin the host asks for the card's challenge. It answers with one command, and the card with its
// cryptogram. A length is the buffer's capacity on entry.

[[nodiscard]] BKMD_RESULT BKMD_SM_BuildChallengeRequest(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length);

/// Derives the session keys. The buffer has at least 37 bytes; with `repeatCardChallenge` the command holds that too.
[[nodiscard]] BKMD_RESULT BKMD_SM_BuildOnePassAuthCommand(BKMD_SM_CONTEXT* context, const uint8_t* cardChallenge,
                                                          size_t cardChallengeLength, uint8_t* command, size_t* length,
                                                          bool repeatCardChallenge);
[[nodiscard]] BKMD_RESULT BKMD_SM_BuildOnePassAuthCommandWithChallenge(
    BKMD_SM_CONTEXT* context, const uint8_t* hostChallenge, size_t hostChallengeLength, const uint8_t* cardChallenge,
    size_t cardChallengeLength, uint8_t* command, size_t* length, bool repeatCardChallenge);

/// The answer is the cryptogram and the status word. SCARD_E_CARD_UNSUPPORTED when the card has another static key.
[[nodiscard]] BKMD_RESULT BKMD_SM_VerifyCardCryptogram(BKMD_SM_CONTEXT* context, const uint8_t* answer, size_t length);
/// What the card has to answer.
[[nodiscard]] BKMD_RESULT BKMD_SM_ComputeCardCryptogram(BKMD_SM_CONTEXT* context, BKMD_SM_BLOCK& cryptogram);

/// With `produce` it writes the cryptogram that the card has to answer, else it compares the given one with that.
[[nodiscard]] BKMD_RESULT BKMD_SM_CheckCryptogram(BKMD_SM_CONTEXT* context, BKMD_SM_BLOCK& cryptogram, bool produce);

/// `set_key` into the bound storage; SCARD_E_UNEXPECTED when that does not take it.
[[nodiscard]] BKMD_RESULT BKMD_SM_LoadKey(BKMD_SM_CONTEXT* context, const char* label, const uint8_t* key,
                                          size_t length);

/// Undoes BKMD_CryptoSWProviderInit, unless an argument is null.
void BKMD_CryptoSWProviderRelease(const void* owner, BKMD_SM_CONTEXT* context);

/// BKMD_CloseSM with P1 01.
BKMD_RESULT BKMD_CloseSMVariant(BKMD_CARD_DATA& card);
/// The closing command with three zero bytes of data, whatever Lc says. The session's state stays.
[[nodiscard]] BKMD_RESULT BKMD_SendSMClose(BKMD_CARD_DATA& card, uint8_t p1, uint8_t p2, uint8_t lc);
/// Always SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_SMReserved(BKMD_CARD_DATA& card);
