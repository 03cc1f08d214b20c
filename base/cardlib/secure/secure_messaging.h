/// What secure messaging computes: the handshake, and the protection of commands and answers. It sends nothing.
#pragma once

#include "base/cardlib/secure/des_key_store.h"

// Bits of a session's level.
constexpr uint8_t BK_MD_SM_COMMAND_MAC = 0x01;
constexpr uint8_t BK_MD_SM_COMMAND_ENCRYPTION = 0x02;
constexpr uint8_t BK_MD_SM_RESPONSE_MAC = 0x10;
constexpr uint8_t BK_MD_SM_RESPONSE_ENCRYPTION = 0x20;

// The levels that the applet asks for.
constexpr uint8_t BK_MD_SM_LEVEL_KEY_IMPORT = BK_MD_SM_COMMAND_MAC | BK_MD_SM_COMMAND_ENCRYPTION;
constexpr uint8_t BK_MD_SM_LEVEL_KEY_USE = BK_MD_SM_COMMAND_MAC | BK_MD_SM_RESPONSE_MAC;

/// A challenge, a cryptogram or a MAC.
using BKMD_SM_BLOCK = std::array<uint8_t, kDesBlockLength>;

/// The card's answer to the first command: sequence counter and challenge in one block, then its cryptogram.
constexpr size_t kHandshakeAnswerLength = 2 * kDesBlockLength;

struct BKMD_CRYPTO_PROVIDER_REF
{
    BKMD_DESSWPROV* provider;
    BKMD_DESKEYSTORAGE* storage;
};

/// Zero outside a session. The keys are entries of the key storage.
struct BKMD_SM_STATE
{
    BKMD_DESKEY* staticKey;
    BKMD_DESKEY* encryptionKey;
    BKMD_DESKEY* macKey;
    BKMD_SM_BLOCK chain; // the last MAC, of a command or an answer: the initial value of the next one
    uint8_t p1;
    uint8_t p2;
    uint32_t level;
    BKMD_SM_BLOCK hostChallenge;
    BKMD_SM_BLOCK cardChallenge; // of the one-pass handshake only
};

/// Borrows both from the owner of the card context.
struct BKMD_SM_CONTEXT
{
    BKMD_CRYPTO_PROVIDER_REF* reference;
    BKMD_SM_STATE* state;
};

/// Binds a provider and its keys to `card.secureMessaging`. Without that, all below is SCARD_E_INVALID_VALUE.
[[nodiscard]] BKMD_RESULT BKMD_CryptoSWProviderInit(BKMD_SM_CONTEXT* context, BKMD_SM_STATE* state,
                                                    BKMD_CRYPTO_PROVIDER_REF* reference);

/// Starts a session with the static key of this label, and deletes old session keys. The level holds from here on,
/// also when there is no such key: a secured command then fails instead of leaving unprotected.
[[nodiscard]] BKMD_RESULT BKMD_SM_Begin(BKMD_SM_CONTEXT* context, const char* keyLabel, uint8_t p1, uint8_t p2,
                                        uint8_t level);
/// Wipes the session keys and the state.
BKMD_RESULT BKMD_SM_End(BKMD_SM_CONTEXT* context);

// The two commands of the handshake. The length is the buffer's capacity on entry.

[[nodiscard]] BKMD_RESULT BKMD_SM_BuildInitCommand(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length);
[[nodiscard]] BKMD_RESULT BKMD_SM_BuildInitCommandWithChallenge(BKMD_SM_CONTEXT* context,
                                                                const BKMD_SM_BLOCK& hostChallenge, uint8_t* command,
                                                                size_t* length);
/// Derives the session keys from the card's answer. SCARD_E_CARD_UNSUPPORTED when its cryptogram shows that the card
/// has another static key; an answer of 8 bytes has no cryptogram and is not checked.
[[nodiscard]] BKMD_RESULT BKMD_SM_BuildAuthCommand(BKMD_SM_CONTEXT* context, const uint8_t* answer, size_t answerLength,
                                                   uint8_t* command, size_t* length);

// Both work in place, as the level says. After a failure the session is out of step with the card and must be closed.

/// The MAC covers the plain command, with its first class byte and Lc.
[[nodiscard]] BKMD_RESULT BKMD_SM_WrapCommand(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length,
                                              size_t capacity);
/// The answer ends with its status word, before and after. SCARD_E_UNEXPECTED for a wrong MAC.
[[nodiscard]] BKMD_RESULT BKMD_SM_UnwrapResponse(BKMD_SM_CONTEXT* context, uint8_t* answer, size_t* length,
                                                 size_t capacity);
