#include "base/cardlib/transport/secure_exchange.h"

#include <cstring>

namespace {

BKMD_RESULT Unwrap(BKMD_CARD_DATA& card, uint8_t* output, size_t* outputLength, size_t outputCapacity)
{
    BKMD_TRANSPORT& transport = card.transport;
    if (transport.responseLength == kStatusWordLength)
        return 0;
    if (output == nullptr || outputLength == nullptr || *outputLength == 0)
        return BKMD_SM_UnwrapResponse(&card.secureMessaging, transport.response, &transport.responseLength,
                                      kResponseCapacity);

    if (*outputLength + transport.responseLength > outputCapacity)
        return SCARD_E_INSUFFICIENT_BUFFER;
    memcpy(output + *outputLength, transport.response, transport.responseLength);
    *outputLength += transport.responseLength;
    return BKMD_SM_UnwrapResponse(&card.secureMessaging, output, outputLength, outputCapacity);
}

} // namespace

BKMD_RESULT BKMD_SendCommand(BKMD_CARD_DATA& card, bool secure, bool wrap, bool send, bool unwrap, uint8_t* output,
                             size_t* outputLength, size_t outputCapacity, bool withLe)
{
    BKMD_TRANSPORT& transport = card.transport;
    if (secure && wrap)
        if (BKMD_RESULT result = BKMD_SM_WrapCommand(&card.secureMessaging, transport.command, &transport.commandLength,
                                                     kCommandCapacity))
            return result;
    if (send)
        if (BKMD_RESULT result = withLe ? BKMD_Transport_ExchangeLe(transport) : BKMD_Transport_Exchange(transport))
            return result;
    return secure && unwrap ? Unwrap(card, output, outputLength, outputCapacity) : 0;
}

BKMD_RESULT BKMD_SendSecure(BKMD_CARD_DATA& card, bool secure, bool withLe)
{
    return BKMD_SendCommand(card, secure, true, true, secure, nullptr, nullptr, 0, withLe);
}
