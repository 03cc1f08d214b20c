/// The protection of commands and answers in an open session.
#include "base/cardlib/secure/secure_messaging.h"

#include "base/cardlib/secure/session_crypto.h"
#include "base/cardlib/transport/apdu_transport.h"
#include "common/bytes/secure_bytes.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr uint8_t kClassProtected = 0x04;
constexpr size_t kMacLength = kDesBlockLength;
constexpr size_t kShortestProtectedAnswer = kDesBlockLength + kStatusWordLength;

bool HasWholeDataField(const uint8_t* command, size_t length)
{
    return length >= kApduDataOffset && length == kApduDataOffset + command[kApduLengthOffset];
}

void MarkAsProtected(uint8_t* command, size_t* length, size_t dataLength)
{
    command[0] |= kClassProtected;
    command[kApduLengthOffset] = static_cast<uint8_t>(dataLength);
    *length = kApduDataOffset + dataLength;
}

/// A MAC at the end of the data field stays behind the cryptogram as it is.
BKMD_RESULT BKMD_SM_EncryptCommand(BKMD_SM_CONTEXT& context, uint8_t* command, size_t* length, size_t capacity,
                                   size_t macLength)
{
    if (!HasWholeDataField(command, *length))
        return SCARD_E_INVALID_VALUE;
    uint8_t* data = command + kApduDataOffset;
    const size_t plainLength = command[kApduLengthOffset] - macLength;
    const size_t cipherLength = GetPaddedLength(plainLength);
    const size_t dataLength = cipherLength + macLength;
    if (dataLength > kLongestApduData || capacity < kApduDataOffset + dataLength + 1) // one byte for Le
        return SCARD_E_INSUFFICIENT_BUFFER;

    uint8_t cryptogram[kLongestApduData];
    CScopedWipe wipe(cryptogram);
    memcpy(cryptogram, data, plainLength);
    Pad(cryptogram, plainLength);
    if (BKMD_RESULT result =
            BKMD_SM_Cipher(context, context.state->encryptionKey, cryptogram, cipherLength, nullptr, true))
        return result;
    memmove(data + cipherLength, data + plainLength, macLength);
    memcpy(data, cryptogram, cipherLength);
    MarkAsProtected(command, length, dataLength);
    return 0;
}

BKMD_RESULT BKMD_SM_DecryptResponse(BKMD_SM_CONTEXT& context, uint8_t* answer, size_t* length, size_t macLength)
{
    if (*length < kShortestProtectedAnswer)
        return SCARD_E_UNEXPECTED;
    const size_t trailerLength = macLength + kStatusWordLength;
    const size_t cipherLength = *length - trailerLength;
    if (cipherLength == 0)
        return 0;
    if (cipherLength > kLongestProtectedData)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result =
            BKMD_SM_Cipher(context, context.state->encryptionKey, answer, cipherLength, nullptr, false))
        return result;

    // The padding starts at the last 80. Without one nothing is left.
    size_t plainLength = cipherLength - 1;
    while (plainLength > 0 && answer[plainLength] != kPaddingMark)
        --plainLength;
    memmove(answer + plainLength, answer + cipherLength, trailerLength);
    *length = plainLength + trailerLength;
    return 0;
}

BKMD_RESULT BKMD_SM_VerifyResponseMac(BKMD_SM_CONTEXT& context, uint8_t* answer, size_t* length)
{
    if (*length < kShortestProtectedAnswer)
        return SCARD_E_UNEXPECTED;
    const size_t dataLength = *length - kMacLength - kStatusWordLength;
    if (BKMD_RESULT result = BKMD_SM_Mac(context, context.state->macKey, answer, dataLength))
        return result;
    uint8_t* mac = answer + dataLength;
    const bool genuine = IsSameBlock(context.state->chain, mac);
    memcpy(mac, mac + kMacLength, kStatusWordLength);
    *length -= kMacLength;
    return genuine ? 0 : SCARD_E_UNEXPECTED;
}

} // namespace

BKMD_RESULT BKMD_SM_MacCommand(BKMD_SM_CONTEXT& context, uint8_t* command, size_t* length, size_t capacity)
{
    if (!HasWholeDataField(command, *length))
        return SCARD_E_INVALID_VALUE;
    const size_t dataLength = command[kApduLengthOffset] + kMacLength;
    if (dataLength > kLongestApduData || capacity < kApduDataOffset + dataLength)
        return SCARD_E_INSUFFICIENT_BUFFER;
    if (BKMD_RESULT result = BKMD_SM_Mac(context, context.state->macKey, command, *length))
        return result;
    std::copy_n(context.state->chain.begin(), kMacLength, command + *length);
    MarkAsProtected(command, length, dataLength);
    return 0;
}

BKMD_RESULT BKMD_SM_WrapCommand(BKMD_SM_CONTEXT* context, uint8_t* command, size_t* length, size_t capacity)
{
    if (!IsBound(context))
        return SCARD_E_INVALID_VALUE;
    const bool withMac = (context->state->level & BK_MD_SM_COMMAND_MAC) != 0;
    if (withMac)
        if (BKMD_RESULT result = BKMD_SM_MacCommand(*context, command, length, capacity))
            return result;
    if ((context->state->level & BK_MD_SM_COMMAND_ENCRYPTION) == 0)
        return 0;
    return BKMD_SM_EncryptCommand(*context, command, length, capacity, withMac ? kMacLength : 0);
}

BKMD_RESULT BKMD_SM_UnwrapResponse(BKMD_SM_CONTEXT* context, uint8_t* answer, size_t* length, size_t)
{
    if (!IsBound(context))
        return SCARD_E_INVALID_VALUE;
    const bool withMac = (context->state->level & BK_MD_SM_RESPONSE_MAC) != 0;
    if ((context->state->level & BK_MD_SM_RESPONSE_ENCRYPTION) != 0)
        if (BKMD_RESULT result = BKMD_SM_DecryptResponse(*context, answer, length, withMac ? kMacLength : 0))
            return result;
    return withMac ? BKMD_SM_VerifyResponseMac(*context, answer, length) : 0;
}
