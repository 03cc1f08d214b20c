/// The card context, which holds all the state of the card library. One thread at a time uses it.
#pragma once

#include "base/cardlib/applet/card_info.h"
#include "base/cardlib/secure/secure_messaging.h"
#include "base/cardlib/transport/apdu_transport.h"

using BKMD_ALLOC = void* (*)(size_t size);
using BKMD_REALLOC = void* (*)(void* memory, size_t size);
using BKMD_FREE = void (*)(void* memory);

struct BKMD_ALLOCATOR_TABLE
{
    BKMD_ALLOC allocate;
    BKMD_REALLOC reallocate;
    BKMD_FREE release;
};

/// Usable from BKMD_CardInitStruct to BKMD_CardFreeStruct; CCardContext calls the latter by itself.
struct BKMD_CARD_DATA
{
    BKMD_ALLOCATOR_TABLE allocator; // for every buffer that an operation hands back
    BKMD_TRANSPORT transport;
    BKMD_CARD_INFO info;
    BKMD_SM_CONTEXT secureMessaging; // for BKMD_CryptoSWProviderInit
};

/// Null memory callbacks stand for malloc, realloc and free. With a transmit callback the rules of T=0 hold, whatever
/// the card speaks; without one the handle is PC/SC's, which is asked for the protocol. After a failure the context
/// can only be freed.
[[nodiscard]] BKMD_RESULT BKMD_CardInitStruct(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, BKMD_ALLOC allocate,
                                              BKMD_REALLOC reallocate, BKMD_FREE release,
                                              BKMD_TRANSPORT_ALLOC transportAllocate,
                                              BKMD_TRANSPORT_REALLOC transportReallocate,
                                              BKMD_TRANSPORT_FREE transportRelease, BKMD_TRANSMIT transmit);

/// The same with the default memory callbacks.
[[nodiscard]] inline BKMD_RESULT BKMD_CardInitStruct(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle,
                                                     BKMD_TRANSMIT transmit)
{
    return BKMD_CardInitStruct(card, handle, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, transmit);
}

/// Frees the lists of the card info record, and wipes the last command and answer. It may be called again.
void BKMD_CardFreeStruct(BKMD_CARD_DATA& card);

/// A card context that is freed at the end of its scope.
class CCardContext : public BKMD_CARD_DATA
{
public:
    CCardContext() : BKMD_CARD_DATA{} {}
    ~CCardContext() { BKMD_CardFreeStruct(*this); }

    CCardContext(const CCardContext&) = delete;
    CCardContext& operator=(const CCardContext&) = delete;
};

// Bare memory through the context's callbacks. CCardBuffer owns such memory.

[[nodiscard]] void* BKMD_Alloc(const BKMD_CARD_DATA& card, size_t size);
void BKMD_Free(const BKMD_CARD_DATA& card, void* memory);
/// Moves the bytes to a new block, then wipes and frees the old one. Without memory it is null and the old one stays.
[[nodiscard]] void* BKMD_Grow(const BKMD_CARD_DATA& card, void* memory, size_t oldSize, size_t newSize);

namespace cardlib {

/// With the C functions in the place of null callbacks.
BKMD_ALLOCATOR_TABLE MakeAllocatorTable(BKMD_ALLOC allocate, BKMD_REALLOC reallocate, BKMD_FREE release);

/// A new context without a protocol.
void ResetContext(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, const BKMD_ALLOCATOR_TABLE& allocator,
                  BKMD_TRANSPORT_ALLOC allocate, BKMD_TRANSPORT_REALLOC reallocate, BKMD_TRANSPORT_FREE release);

template <typename Entry>
void FreeInfoList(BKMD_TRANSPORT& transport, BKMD_INFO_LIST<Entry>& list)
{
    if (list.entries != nullptr)
        transport.release(&transport, list.entries);
    list = {};
}

} // namespace cardlib
