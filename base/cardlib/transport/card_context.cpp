/*
 * Sets up and tears down the context that the card operations share, and supplies its memory
 * functions. Two sets of callbacks live side by side: the allocator serves buffers handed to
 * callers, the transport's set serves the lists in the card info. Setting up clears the context,
 * fills in defaults for null callbacks and settles the protocol, on which the exchange of commands
 * depends.
 */
#include "base/cardlib/transport/card_context.h"

#include "common/bytes/secure_bytes.h"
#include "reader/pcsc_call.h"

#include <algorithm>
#include <cstdlib>
#include <winscard.h>

namespace {

constexpr DWORD kAttributeCurrentProtocol = 0x80201; // SCARD_ATTR_CURRENT_PROTOCOL_TYPE

void* DefaultAllocate(BKMD_TRANSPORT*, size_t size) { return malloc(size); }
void* DefaultReallocate(BKMD_TRANSPORT*, void* memory, size_t size) { return realloc(memory, size); }
void DefaultRelease(BKMD_TRANSPORT*, void* memory) { free(memory); }

BKMD_RESULT ReadProtocol(BKMD_TRANSPORT& transport)
{
    // Starts at zero, as the reader may write fewer than eight bytes.
    uint64_t attribute = 0;
    DWORD length = sizeof attribute;
    if (LONG result = CallPcsc(SCardGetAttrib, static_cast<SCARDHANDLE>(transport.cardHandle),
                               kAttributeCurrentProtocol, reinterpret_cast<LPBYTE>(&attribute), &length))
        return static_cast<BKMD_RESULT>(result);
    // The enum has PC/SC's own numbers for the protocols, so the low 16 bits can be taken over
    // directly: 2 is T=1.
    const auto protocol = static_cast<BKMD_PROTOCOL>(attribute & 0xFFFF);
    if (protocol != BK_MD_PROTOCOL_T0 && protocol != BK_MD_PROTOCOL_T1)
        return SCARD_E_CARD_UNSUPPORTED;
    transport.protocol = protocol;
    return 0;
}

} // namespace

BKMD_ALLOCATOR_TABLE cardlib::MakeAllocatorTable(BKMD_ALLOC allocate, BKMD_REALLOC reallocate, BKMD_FREE release)
{
    // Each null is replaced on its own. A caller that passes its own allocate must therefore pass
    // a matching release, or its memory ends up in free.
    return {allocate != nullptr ? allocate : malloc, reallocate != nullptr ? reallocate : realloc,
            release != nullptr ? release : free};
}

void cardlib::ResetContext(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, const BKMD_ALLOCATOR_TABLE& allocator,
                           BKMD_TRANSPORT_ALLOC allocate, BKMD_TRANSPORT_REALLOC reallocate,
                           BKMD_TRANSPORT_FREE release)
{
    // Clears without freeing, so a context that still has lists must go through
    // BKMD_CardFreeStruct first.
    card = {};
    card.allocator = allocator;
    card.transport.cardHandle = handle;
    card.transport.allocate = allocate != nullptr ? allocate : DefaultAllocate;
    card.transport.reallocate = reallocate != nullptr ? reallocate : DefaultReallocate;
    card.transport.release = release != nullptr ? release : DefaultRelease;
    // Zero would be a valid index, so "none" has to be set explicitly.
    card.info.deviceCertificateIndex = BK_MD_INDEX_NONE;
}

BKMD_RESULT BKMD_CardInitStruct(BKMD_CARD_DATA& card, BKMD_CARD_HANDLE handle, BKMD_ALLOC allocate,
                                BKMD_REALLOC reallocate, BKMD_FREE release, BKMD_TRANSPORT_ALLOC transportAllocate,
                                BKMD_TRANSPORT_REALLOC transportReallocate, BKMD_TRANSPORT_FREE transportRelease,
                                BKMD_TRANSMIT transmit)
{
    cardlib::ResetContext(card, handle, cardlib::MakeAllocatorTable(allocate, reallocate, release), transportAllocate,
                          transportReallocate, transportRelease);
    // Without a callback the handle must be PC/SC's. If the protocol cannot be read it stays
    // unset, and TransmitByPcsc refuses to send.
    if (transmit == nullptr)
        return ReadProtocol(card.transport);
    card.transport.transmit = transmit;
    // With a callback the exchange follows the T=0 rules: it fetches what a 61xx announces, and
    // BKMD_Transport_ExchangeLe appends no Le.
    card.transport.protocol = BK_MD_PROTOCOL_T0;
    return 0;
}

void BKMD_CardFreeStruct(BKMD_CARD_DATA& card)
{
    // The lists go back through the transport's callbacks, so those must still work here. The card
    // handle is left to the caller.
    cardlib::FreeInfoList(card.transport, card.info.keySizes);
    cardlib::FreeInfoList(card.transport, card.info.memory);
    SecureWipe(card.transport.command, kCommandCapacity);
    SecureWipe(card.transport.response, kResponseCapacity);
}

void* BKMD_Alloc(const BKMD_CARD_DATA& card, size_t size) { return card.allocator.allocate(size); }

void BKMD_Free(const BKMD_CARD_DATA& card, void* memory) { card.allocator.release(memory); }

// Allocates anew and copies, because a realloc could move the block and leave the old bytes
// unwiped. When there is no memory it returns null and the old block stays valid and owned by the
// caller.
void* BKMD_Grow(const BKMD_CARD_DATA& card, void* memory, size_t oldSize, size_t newSize)
{
    void* grown = BKMD_Alloc(card, newSize);
    if (grown != nullptr && memory != nullptr) {
        memcpy(grown, memory, std::min(oldSize, newSize));
        SecureWipe(memory, oldSize);
        BKMD_Free(card, memory);
    }
    return grown;
}
