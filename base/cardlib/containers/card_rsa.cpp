#include "base/cardlib/containers/card_rsa.h"

#include "base/cardlib/transport/applet_command.h"
#include "base/cardlib/transport/secure_exchange.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr uint8_t kInsSign = 0x78;
constexpr uint8_t kInsDecrypt = 0x7A;

// The high half of P2.
constexpr unsigned kFirstCommand = 0x10;
constexpr unsigned kLastCommand = 0x40;
constexpr unsigned kInTwoParts = 0x80;

constexpr size_t kMostRounds = 511;
constexpr size_t kLongestJoinedAnswer = 512;

struct rsa_operation
{
    uint8_t ins;
    uint8_t containerIndex;
    uint8_t keyNumber;
    bool secure;

    command_header GetHeader(unsigned flags) const { return {ins, containerIndex, flags + keyNumber}; }
};

BKMD_RESULT Unwrap(BKMD_CARD_DATA& card, bool secure)
{
    return BKMD_SendCommand(card, secure, false, false, true, nullptr, nullptr, 0, false);
}

/// Fetches the rest of an answer that ended with 61xx, and leaves both parts as one answer in the response area.
BKMD_RESULT JoinRest(BKMD_CARD_DATA& card)
{
    BKMD_TRANSPORT& transport = card.transport;
    uint8_t first[kResponseCapacity];
    CScopedWipe wipe(first);
    const size_t firstLength = transport.GetDataLength();
    memcpy(first, transport.response, firstLength);

    if (BKMD_RESULT result = SendGetResponse(card, 0))
        return result;
    if (firstLength + transport.responseLength > kLongestJoinedAnswer)
        return SCARD_E_INSUFFICIENT_BUFFER;
    memmove(transport.response + firstLength, transport.response, transport.responseLength);
    memcpy(transport.response, first, firstLength);
    transport.responseLength += firstLength;
    return 0;
}

/// The command that ends a round. One MAC covers its whole answer, however many parts that has.
BKMD_RESULT RunAnsweredCommand(BKMD_CARD_DATA& card, const rsa_operation& operation, unsigned flags, command_data data)
{
    if (BKMD_RESULT result = BuildCommand(card.transport, operation.GetHeader(flags), data))
        return result;
    if (BKMD_RESULT result = BKMD_SendCommand(card, operation.secure, true, true, false, nullptr, nullptr, 0, true))
        return result;
    if (BKMD_RESULT result = BKMD_CheckReadStatus(card, kAnyLength))
        return result;
    if (card.transport.sw1 != kSw1MoreData)
        return Unwrap(card, operation.secure);

    if (BKMD_RESULT result = JoinRest(card))
        return result;
    if (BKMD_RESULT result = Unwrap(card, operation.secure))
        return result;
    return BKMD_CheckKeyStatus(card, kAnyLength);
}

/// Sends up to 256 bytes, and leaves the card's result for them in the response area.
BKMD_RESULT RunRound(BKMD_CARD_DATA& card, const rsa_operation& operation, const uint8_t* input, size_t length,
                     unsigned firstFlag, unsigned lastFlag)
{
    if (length <= kLongestSecuredData)
        return RunAnsweredCommand(card, operation, firstFlag | lastFlag, {{input, length}});

    if (BKMD_RESULT result = Send(card, operation.GetHeader(kInTwoParts | firstFlag),
                                  {{kFirstPartHead, sizeof kFirstPartHead}, {input, kNumberPartLength}},
                                  kWithLe | SecuredIf(operation.secure)))
        return result;
    if (BKMD_RESULT result = BKMD_CheckKeyStatus(card, kAnyLength))
        return result;
    return RunAnsweredCommand(
        card, operation, kInTwoParts | lastFlag,
        {{kSecondPartHead, sizeof kSecondPartHead}, {input + kNumberPartLength, length - kNumberPartLength}});
}

/// A signature is the answer to the last round; a decryption is the answers to all of them.
BKMD_RESULT BKMD_RSAOperation(BKMD_CARD_DATA& card, const rsa_operation& operation, const uint8_t* input, size_t length,
                              CCardBuffer& output)
{
    if (input == nullptr && length > 0)
        return SCARD_E_INVALID_VALUE;
    const CTransportWipe wipe(card.transport);
    for (size_t round = 0, sent = 0; sent < length; ++round) {
        if (round == kMostRounds)
            return SCARD_E_UNEXPECTED;
        const size_t count = std::min(length - sent, 2 * kNumberPartLength);
        const bool last = sent + count == length;
        if (BKMD_RESULT result =
                RunRound(card, operation, input + sent, count, round == 0 ? kFirstCommand : 0, last ? kLastCommand : 0))
            return result;
        sent += count;
        if (last || operation.ins == kInsDecrypt)
            if (BKMD_RESULT result = output.Append(card, card.transport.response, card.transport.GetDataLength()))
                return result;
    }
    return output.IsEmpty() ? SCARD_E_UNEXPECTED : 0;
}

} // namespace

BKMD_RESULT BKMD_RSASign(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber, const uint8_t* data,
                         size_t length, CCardBuffer& signature, bool secure)
{
    signature.Clear();
    return BKMD_RSAOperation(card, {kInsSign, containerIndex, keyNumber, secure}, data, length, signature);
}

BKMD_RESULT BKMD_RSADecrypt(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber, uint8_t* data,
                            size_t& length)
{
    CCardBuffer plain;
    if (BKMD_RESULT result =
            BKMD_RSAOperation(card, {kInsDecrypt, containerIndex, keyNumber, true}, data, length, plain))
        return result;
    if (plain.GetLength() > length)
        return SCARD_E_INSUFFICIENT_BUFFER;
    std::copy(plain.begin(), plain.end(), data);
    length = plain.GetLength();
    return 0;
}
