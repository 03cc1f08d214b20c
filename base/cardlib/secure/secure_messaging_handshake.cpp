/// The start and the end of a secure-messaging session.
#include "base/cardlib/secure/secure_messaging.h"
#include "base/cardlib/secure/session_crypto.h"
#include "base/cardlib/transport/apdu_transport.h"
#include "common/bytes/secure_bytes.h"
#include "common/random_source.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr size_t kPlainCommandLength = kApduDataOffset + kDesBlockLength;
constexpr size_t kAuthCommandLength = kPlainCommandLength + kDesBlockLength;

constexpr uint8_t kPurposeMac = 0x01;
constexpr uint8_t kPurposeEncryption = 0x02;

size_t WriteCommand(uint8_t* command, uint8_t ins, uint8_t p1, uint8_t p2, const BKMD_SM_BLOCK& data)
{
    const uint8_t header[] = {kAppletClass, ins, p1, p2, kDesBlockLength};
    std::copy(data.begin(), data.end(), std::copy_n(header, sizeof header, command));
    return kPlainCommandLength;
}

/// Also checks the card's cryptogram, when the answer has one, and computes ours.
BKMD_RESULT BKMD_SM_DeriveSessionKeys(BKMD_SM_CONTEXT& context, const uint8_t* answer, size_t answerLength,
                                      BKMD_SM_BLOCK& hostCryptogram)
{
    const BKMD_SM_STATE& state = *context.state;
    BKMD_SM_BLOCK cardChallenge; // starts with the card's sequence counter
    std::copy_n(answer, cardChallenge.size(), cardChallenge.begin());
    if (BKMD_RESULT result = DeriveKeyPair(context, {0x01, kPurposeEncryption, answer[0], answer[1]},
                                           {0x01, kPurposeMac, answer[0], answer[1]}))
        return result;

    BKMD_SM_BLOCK cardCryptogram;
    if (BKMD_RESULT result =
            BKMD_SM_Cryptogram(context, state.encryptionKey, state.hostChallenge, cardChallenge, cardCryptogram))
        return result;
    if (answerLength == kHandshakeAnswerLength && !IsSameBlock(cardCryptogram, answer + cardChallenge.size()))
        return SCARD_E_CARD_UNSUPPORTED;
    return BKMD_SM_Cryptogram(context, state.encryptionKey, cardChallenge, state.hostChallenge, hostCryptogram);
}

} // namespace

BKMD_RESULT BKMD_CryptoSWProviderInit(BKMD_SM_CONTEXT* context, BKMD_SM_STATE* state,
                                      BKMD_CRYPTO_PROVIDER_REF* reference)
{
    if (context == nullptr || state == nullptr || reference == nullptr || reference->provider == nullptr ||
        reference->storage == nullptr)
        return SCARD_E_INVALID_VALUE;
    *state = {};
    *context = {reference, state};
    return 0;
}

BKMD_RESULT BKMD_SM_Begin(BKMD_SM_CONTEXT* context, const char* keyLabel, uint8_t p1, uint8_t p2, uint8_t level)
{
    if (!IsBound(context) || keyLabel == nullptr)
        return SCARD_E_INVALID_VALUE;
    const auto [provider, storage] = *context->reference;
    BKMD_SM_STATE& state = *context->state;
    state = {};
    state.p1 = p1;
    state.p2 = p2;
    state.level = level;
    state.staticKey = provider->find_key(storage, keyLabel);
    if (state.staticKey == nullptr)
        return SCARD_E_UNEXPECTED;
    provider->delete_key(storage, kSessionKeyLabel);
    return 0;
}

BKMD_RESULT BKMD_SM_End(BKMD_SM_CONTEXT* context)
{
    if (!IsBound(context))
        return SCARD_E_INVALID_VALUE;
    const auto [provider, storage] = *context->reference;
    provider->clear_key(storage, context->state->macKey);
    provider->clear_key(storage, context->state->encryptionKey);
    SecureWipe(context->state, sizeof *context->state);
    return 0;
}

BKMD_RESULT BKMD_SM_BuildInitCommand(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length)
{
    BKMD_SM_BLOCK challenge;
    if (!FillRandom(challenge.data(), challenge.size()))
        return SCARD_E_UNEXPECTED;
    return BKMD_SM_BuildInitCommandWithChallenge(context, challenge, command, length);
}

BKMD_RESULT BKMD_SM_BuildInitCommandWithChallenge(BKMD_SM_CONTEXT* context, const BKMD_SM_BLOCK& hostChallenge,
                                                  uint8_t* command, size_t* length)
{
    if (!IsBound(context) || *length < kPlainCommandLength)
        return SCARD_E_INVALID_VALUE;
    BKMD_SM_STATE& state = *context->state;
    state.hostChallenge = hostChallenge;
    *length = WriteCommand(command, kInsInitialiseSession, state.p1, state.p2, hostChallenge);
    return 0;
}

BKMD_RESULT BKMD_SM_BuildAuthCommand(BKMD_SM_CONTEXT* context, const uint8_t* answer, size_t answerLength,
                                     uint8_t* command, size_t* length)
{
    if (!IsBound(context) || *length < kAuthCommandLength || answer == nullptr ||
        (answerLength != kDesBlockLength && answerLength != kHandshakeAnswerLength))
        return SCARD_E_INVALID_VALUE;
    BKMD_SM_STATE& state = *context->state;
    // The chain of MACs starts at the host cryptogram.
    if (BKMD_RESULT result = BKMD_SM_DeriveSessionKeys(*context, answer, answerLength, state.chain))
        return result;
    *length = WriteCommand(command, kInsAuthenticateSession, static_cast<uint8_t>(state.level), 0x00, state.chain);
    return BKMD_SM_MacCommand(*context, command, length, kAuthCommandLength);
}
