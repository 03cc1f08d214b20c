#include "base/cardlib/spare/context.h"

#include <cstring>

BKMD_RESULT BKMD_CardInitStructNoProtocol(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, BKMD_ALLOC allocate,
                                          BKMD_REALLOC reallocate, BKMD_FREE release,
                                          BKMD_TRANSPORT_ALLOC transportAllocate,
                                          BKMD_TRANSPORT_REALLOC transportReallocate,
                                          BKMD_TRANSPORT_FREE transportRelease)
{
    cardlib::ResetContext(card, handle, cardlib::MakeAllocatorTable(allocate, reallocate, release), transportAllocate,
                          transportReallocate, transportRelease);
    return 0;
}

BKMD_RESULT BKMD_CardUpdateStruct(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, BKMD_ALLOC allocate,
                                  BKMD_REALLOC reallocate, BKMD_FREE release, bool& handleChanged)
{
    handleChanged = handle != card.transport.cardHandle;
    BKMD_CardSetHandle(card, handle);
    if (allocate == nullptr || reallocate == nullptr || release == nullptr)
        return SCARD_E_INVALID_PARAMETER;
    card.allocator = {allocate, reallocate, release};
    return 0;
}

BKMD_RESULT BKMD_CardSetHandle(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle)
{
    card.transport.cardHandle = handle;
    return 0;
}

BKMD_RESULT BKMD_Transport_InjectResponse(BKMD_CARD_DATA& card, const uint8_t* data, size_t length, uint8_t sw1,
                                          uint8_t sw2)
{
    BKMD_TRANSPORT& transport = card.transport;
    if (length > kResponseCapacity - kStatusWordLength || (data == nullptr && length > 0))
        return SCARD_E_INVALID_VALUE;
    if (length > 0)
        memmove(transport.response, data, length);
    transport.response[length] = transport.sw1 = sw1;
    transport.response[length + 1] = transport.sw2 = sw2;
    transport.responseLength = length + kStatusWordLength;
    return 0;
}
