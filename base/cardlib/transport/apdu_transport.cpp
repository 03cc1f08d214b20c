#include "base/cardlib/transport/apdu_transport.h"

#include "reader/pcsc_call.h"

#include <cstring>
#include <winscard.h>

namespace {

constexpr uint8_t kGetResponseHeader[] = {0x00, kInsGetResponse, 0x00, 0x00};

BKMD_RESULT TransmitByPcsc(const BKMD_TRANSPORT& transport, const uint8_t* command, size_t commandLength,
                           uint8_t* response, size_t* responseLength)
{
    if (transport.protocol != BK_MD_PROTOCOL_T0 && transport.protocol != BK_MD_PROTOCOL_T1)
        return SCARD_E_INVALID_VALUE;
    const SCARD_IO_REQUEST* pci = transport.protocol == BK_MD_PROTOCOL_T0 ? SCARD_PCI_T0 : SCARD_PCI_T1;
    DWORD length = *responseLength;
    const LONG result = CallPcsc(SCardTransmit, static_cast<SCARDHANDLE>(transport.cardHandle), pci, command,
                                 commandLength, nullptr, response, &length);
    *responseLength = length;
    return static_cast<BKMD_RESULT>(result);
}

/// Places the answer behind the first `kept` bytes of the response area.
BKMD_RESULT Transmit(BKMD_TRANSPORT& transport, const uint8_t* command, size_t commandLength, size_t kept)
{
    const size_t room = kResponseCapacity - kept;
    uint8_t* response = transport.response + kept;
    size_t length = room;
    transport.responseLength = 0;
    if (BKMD_RESULT result = transport.transmit != nullptr
                                 ? transport.transmit(transport.cardHandle, command, commandLength, response, &length)
                                 : TransmitByPcsc(transport, command, commandLength, response, &length))
        return result;
    if (length < kStatusWordLength || length > room)
        return SCARD_E_UNEXPECTED;
    transport.responseLength = kept + length;
    return 0;
}

/// Does what a 61xx or 6Cxx in the response area asks for.
BKMD_RESULT FollowStatus(BKMD_TRANSPORT& transport)
{
    const size_t dataLength = transport.GetDataLength();
    const uint8_t sw1 = transport.response[dataLength];
    const uint8_t le = transport.response[dataLength + 1];

    if (sw1 == kSw1MoreData && transport.protocol == BK_MD_PROTOCOL_T0 &&
        memcmp(transport.command, kGetResponseHeader, sizeof kGetResponseHeader) != 0) {
        const uint8_t getResponse[] = {0x00, kInsGetResponse, 0x00, 0x00, le};
        return Transmit(transport, getResponse, sizeof getResponse, dataLength);
    }
    if (sw1 == kSw1WrongLe) {
        transport.command[kApduLengthOffset] = le;
        transport.commandLength = kApduDataOffset;
        return Transmit(transport, transport.command, transport.commandLength, 0);
    }
    return 0;
}

} // namespace

BKMD_RESULT BKMD_Transport_Exchange(BKMD_TRANSPORT& transport)
{
    if (BKMD_RESULT result = Transmit(transport, transport.command, transport.commandLength, 0))
        return result;
    if (BKMD_RESULT result = FollowStatus(transport))
        return result;
    transport.sw1 = transport.response[transport.responseLength - 2];
    transport.sw2 = transport.response[transport.responseLength - 1];
    return 0;
}

BKMD_RESULT BKMD_Transport_ExchangeLe(BKMD_TRANSPORT& transport)
{
    if (transport.protocol != BK_MD_PROTOCOL_T0 && transport.protocol != BK_MD_PROTOCOL_T1)
        return SCARD_E_INVALID_VALUE;
    if (transport.protocol == BK_MD_PROTOCOL_T1 && transport.commandLength != kApduDataOffset) {
        if (transport.commandLength >= kCommandCapacity)
            return SCARD_E_INVALID_VALUE;
        transport.command[transport.commandLength++] = 0x00;
    }
    return BKMD_Transport_Exchange(transport);
}
