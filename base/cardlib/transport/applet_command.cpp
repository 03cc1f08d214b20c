/*
 * Lays out commands in the transport's command area and sends them. Send and SendHeader pass
 * through BKMD_SendSecure, which gets the manner as two flags, while SendRequest and
 * SendGetResponse go straight to the plain exchange. Each call overwrites the command before it.
 */
#include "base/cardlib/transport/applet_command.h"

#include "base/cardlib/transport/secure_exchange.h"

#include <algorithm>

namespace cardlib {
namespace {

void SetHeader(BKMD_TRANSPORT& transport, const command_header& header)
{
    memcpy(transport.command, header.bytes, kApduHeaderLength);
    transport.commandLength = kApduHeaderLength;
}

BKMD_RESULT SendCommandArea(BKMD_CARD_DATA& card, unsigned manner)
{
    return BKMD_SendSecure(card, (manner & kSecured) != 0, (manner & kWithLe) != 0);
}

} // namespace

BKMD_RESULT BuildCommand(BKMD_TRANSPORT& transport, const command_header& header, command_data data)
{
    SetHeader(transport, header);
    size_t length = 0;
    for (const CByteRun& run : data) {
        // Written as a subtraction so that a huge size cannot overflow; length stays at 255 or
        // below. With 250 bytes placed, a run of 6 is refused and one of 5 still fits.
        if (run.size > kLongestApduData - length)
            return SCARD_E_INVALID_VALUE;
        uint8_t* place = transport.command + kApduDataOffset + length;
        if (run.data != nullptr)
            memcpy(place, run.data, run.size);
        else
            memset(place, 0, run.size);
        length += run.size;
    }
    // Lc is known once all the runs are placed, so it is filled in last.
    transport.command[kApduLengthOffset] = static_cast<uint8_t>(length);
    transport.commandLength = kApduDataOffset + length;
    return 0;
}

BKMD_RESULT Send(BKMD_CARD_DATA& card, const command_header& header, command_data data, unsigned manner)
{
    if (BKMD_RESULT result = BuildCommand(card.transport, header, data))
        return result;
    return SendCommandArea(card, manner);
}

BKMD_RESULT SendHeader(BKMD_CARD_DATA& card, const command_header& header, unsigned manner)
{
    SetHeader(card.transport, header);
    return SendCommandArea(card, manner);
}

BKMD_RESULT SendRequest(BKMD_CARD_DATA& card, const command_header& header, size_t le)
{
    SetHeader(card.transport, header);
    // The cast keeps the low byte, which turns 256 into 00.
    card.transport.command[card.transport.commandLength++] = static_cast<uint8_t>(le);
    return BKMD_Transport_Exchange(card.transport);
}

BKMD_RESULT SendGetResponse(BKMD_CARD_DATA& card, size_t le)
{
    return SendRequest(card, {kInsGetResponse, 0x00, 0x00, 0x00}, le);
}

} // namespace cardlib
