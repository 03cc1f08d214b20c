/// Further ways to set up and to change a card context.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// Asks PC/SC nothing. Every exchange is SCARD_E_INVALID_VALUE until the caller has set `transport.protocol`.
[[nodiscard]] BKMD_RESULT BKMD_CardInitStructNoProtocol(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle,
                                                        BKMD_ALLOC allocate, BKMD_REALLOC reallocate, BKMD_FREE release,
                                                        BKMD_TRANSPORT_ALLOC transportAllocate,
                                                        BKMD_TRANSPORT_REALLOC transportReallocate,
                                                        BKMD_TRANSPORT_FREE transportRelease);

/// Takes the handle in any case. The callbacks are taken when all three are there, else SCARD_E_INVALID_PARAMETER.
[[nodiscard]] BKMD_RESULT BKMD_CardUpdateStruct(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, BKMD_ALLOC allocate,
                                                BKMD_REALLOC reallocate, BKMD_FREE release, bool& handleChanged);

BKMD_RESULT BKMD_CardSetHandle(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle);

/// As if the card had given this answer. SCARD_E_INVALID_VALUE when it does not fit the response area.
[[nodiscard]] BKMD_RESULT BKMD_Transport_InjectResponse(BKMD_CARD_DATA& card, const uint8_t* data, size_t length,
                                                        uint8_t sw1, uint8_t sw2);
