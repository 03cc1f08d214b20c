#include "base/cardlib/spare/handshake.h"

#include "base/cardlib/secure/secure_session.h"
#include "base/cardlib/secure/session_crypto.h"
#include "base/cardlib/transport/applet_command.h"
#include "common/random_source.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr size_t kLongestAuthCommand = kApduDataOffset + 4 * kDesBlockLength;
constexpr size_t kCloseDataLength = 3;

constexpr uint8_t kPurposeMac = 0x81;
constexpr uint8_t kPurposeEncryption = 0x82;

derivation_block MakeDerivationBlock(const BKMD_SM_STATE& state, uint8_t purpose)
{
    const BKMD_SM_BLOCK& h = state.hostChallenge;
    const BKMD_SM_BLOCK& c = state.cardChallenge;
    return {c[4], c[5], c[6], purpose, h[0], h[1], h[2], h[3], c[0], c[1], c[2], c[3], h[4], h[5], h[6], h[7]};
}

/// Keeps both challenges. The chain of MACs starts at the host cryptogram.
BKMD_RESULT BKMD_SM_DeriveOnePassKeys(BKMD_SM_CONTEXT& context, const uint8_t* hostChallenge,
                                      const uint8_t* cardChallenge)
{
    BKMD_SM_STATE& state = *context.state;
    std::copy_n(hostChallenge, kDesBlockLength, state.hostChallenge.begin());
    std::copy_n(cardChallenge, kDesBlockLength, state.cardChallenge.begin());
    if (BKMD_RESULT result = DeriveKeyPair(context, MakeDerivationBlock(state, kPurposeEncryption),
                                           MakeDerivationBlock(state, kPurposeMac)))
        return result;
    return BKMD_SM_Cryptogram(context, state.encryptionKey, state.cardChallenge, state.hostChallenge, state.chain);
}

bool IsChallenge(const uint8_t* bytes, size_t length) { return bytes != nullptr && length == kDesBlockLength; }

} // namespace

BKMD_RESULT BKMD_SM_BuildChallengeRequest(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length)
{
    if (!IsBound(context) || *length < kApduDataOffset + kDesBlockLength)
        return SCARD_E_INVALID_VALUE;
    const uint8_t request[] = {kAppletClass, kInsInitialiseSession, 0x00, 0x00, kDesBlockLength};
    std::copy_n(request, sizeof request, command);
    *length = sizeof request;
    return 0;
}

BKMD_RESULT BKMD_SM_BuildOnePassAuthCommand(BKMD_SM_CONTEXT* context, const uint8_t* cardChallenge,
                                            size_t cardChallengeLength, uint8_t* command, size_t* length,
                                            bool repeatCardChallenge)
{
    BKMD_SM_BLOCK challenge;
    if (!FillRandom(challenge.data(), challenge.size()))
        return SCARD_E_UNEXPECTED;
    return BKMD_SM_BuildOnePassAuthCommandWithChallenge(context, challenge.data(), challenge.size(), cardChallenge,
                                                        cardChallengeLength, command, length, repeatCardChallenge);
}

BKMD_RESULT BKMD_SM_BuildOnePassAuthCommandWithChallenge(BKMD_SM_CONTEXT* context, const uint8_t* hostChallenge,
                                                         size_t hostChallengeLength, const uint8_t* cardChallenge,
                                                         size_t cardChallengeLength, uint8_t* command, size_t* length,
                                                         bool repeatCardChallenge)
{
    const size_t capacity = *length;
    if (!IsBound(context) || capacity < kLongestAuthCommand || !IsChallenge(hostChallenge, hostChallengeLength) ||
        !IsChallenge(cardChallenge, cardChallengeLength))
        return SCARD_E_INVALID_VALUE;
    if (BKMD_RESULT result = BKMD_SM_DeriveOnePassKeys(*context, hostChallenge, cardChallenge))
        return result;

    const BKMD_SM_STATE& state = *context->state;
    const uint8_t header[] = {kAppletClass, kInsAuthenticateSession, static_cast<uint8_t>(state.level), state.p1, 0};
    uint8_t* end = std::copy_n(header, sizeof header, command);
    end = std::copy(state.hostChallenge.begin(), state.hostChallenge.end(), end);
    end = std::copy(state.chain.begin(), state.chain.end(), end);
    if (repeatCardChallenge)
        end = std::copy(state.cardChallenge.begin(), state.cardChallenge.end(), end);
    *length = end - command;
    command[kApduLengthOffset] = static_cast<uint8_t>(*length - kApduDataOffset);
    return BKMD_SM_MacCommand(*context, command, length, capacity);
}

BKMD_RESULT BKMD_SM_CheckCryptogram(BKMD_SM_CONTEXT* context, BKMD_SM_BLOCK& cryptogram, bool produce)
{
    if (!IsBound(context))
        return SCARD_E_INVALID_VALUE;
    const BKMD_SM_STATE& state = *context->state;
    BKMD_SM_BLOCK expected;
    if (BKMD_RESULT result =
            BKMD_SM_Cryptogram(*context, state.encryptionKey, state.hostChallenge, state.cardChallenge, expected))
        return result;
    if (produce)
        cryptogram = expected;
    return IsSameBlock(expected, cryptogram.data()) ? 0 : SCARD_E_CARD_UNSUPPORTED;
}

BKMD_RESULT BKMD_SM_VerifyCardCryptogram(BKMD_SM_CONTEXT* context, const uint8_t* answer, size_t length)
{
    BKMD_SM_BLOCK cryptogram;
    if (answer == nullptr || length != WithStatusWord(cryptogram.size()))
        return SCARD_E_INVALID_VALUE;
    std::copy_n(answer, cryptogram.size(), cryptogram.begin());
    return BKMD_SM_CheckCryptogram(context, cryptogram, false);
}

BKMD_RESULT BKMD_SM_ComputeCardCryptogram(BKMD_SM_CONTEXT* context, BKMD_SM_BLOCK& cryptogram)
{
    return BKMD_SM_CheckCryptogram(context, cryptogram, true);
}

BKMD_RESULT BKMD_SM_LoadKey(BKMD_SM_CONTEXT* context, const char* label, const uint8_t* key, size_t length)
{
    if (!IsBound(context))
        return SCARD_E_INVALID_VALUE;
    const auto [provider, storage] = *context->reference;
    return provider->set_key(storage, label, BK_MD_KEY_KIND_DES, key, length) != nullptr ? 0 : SCARD_E_UNEXPECTED;
}

void BKMD_CryptoSWProviderRelease(const void* owner, BKMD_SM_CONTEXT* context)
{
    if (owner != nullptr && context != nullptr)
        *context = {};
}

BKMD_RESULT BKMD_CloseSMVariant(BKMD_CARD_DATA& card) { return CloseSession(card, 0x01); }

BKMD_RESULT BKMD_SendSMClose(BKMD_CARD_DATA& card, uint8_t p1, uint8_t p2, uint8_t lc)
{
    if (BKMD_RESULT result = BuildCommand(card.transport, {kInsCloseSession, p1, p2}, {{nullptr, kCloseDataLength}}))
        return result;
    card.transport.command[kApduLengthOffset] = lc;
    if (BKMD_RESULT result = BKMD_Transport_Exchange(card.transport))
        return result;
    return BKMD_Transport_CheckStatus(card.transport, kNoData);
}

BKMD_RESULT BKMD_SMReserved(BKMD_CARD_DATA&) { return SCARD_E_UNEXPECTED; }
