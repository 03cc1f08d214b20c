/// The exchange of one APDU with the card, by the rules of T=0 or T=1.
#pragma once

#include "base/cardlib/result_codes.h"

#include <cstddef>

constexpr size_t kApduHeaderLength = 4;
constexpr size_t kApduLengthOffset = 4; // Lc or Le
constexpr size_t kApduDataOffset = 5;
constexpr size_t kLongestApduData = 255;
constexpr size_t kStatusWordLength = 2;

constexpr size_t kCommandCapacity = 261;
constexpr size_t kResponseCapacity = 514;

constexpr uint8_t kAppletClass = 0xB0;
constexpr uint8_t kInsGetResponse = 0xC0;
constexpr uint8_t kSw1MoreData = 0x61;
constexpr uint8_t kSw1WrongLe = 0x6C;
constexpr uint8_t kSw1Success = 0x90;

enum BKMD_PROTOCOL : uint32_t
{
    BK_MD_PROTOCOL_UNSET = 0,
    BK_MD_PROTOCOL_T0 = 1,
    BK_MD_PROTOCOL_T1 = 2,
};

/// PC/SC's handle of the card, or whatever the transmit callback wants as its first argument.
using BKMD_CARD_HANDLE = uintptr_t;

/// The response length is the room on entry, and the bytes written, status word included, on success. The callback
/// never writes more than the room.
using BKMD_TRANSMIT = BKMD_RESULT (*)(BKMD_CARD_HANDLE handle, const uint8_t* command, size_t commandLength,
                                      uint8_t* response, size_t* responseLength);

struct BKMD_TRANSPORT;
using BKMD_TRANSPORT_ALLOC = void* (*)(BKMD_TRANSPORT* transport, size_t size);
using BKMD_TRANSPORT_REALLOC = void* (*)(BKMD_TRANSPORT* transport, void* memory, size_t size);
using BKMD_TRANSPORT_FREE = void (*)(BKMD_TRANSPORT* transport, void* memory);

/// Every exchange uses the same two areas: an answer is valid until the next command is sent.
struct BKMD_TRANSPORT
{
    BKMD_CARD_HANDLE cardHandle;

    // For the lists of the card info record.
    BKMD_TRANSPORT_ALLOC allocate;
    BKMD_TRANSPORT_REALLOC reallocate;
    BKMD_TRANSPORT_FREE release;

    uint8_t command[kCommandCapacity];
    size_t commandLength;
    uint8_t response[kResponseCapacity];
    size_t responseLength; // with the status word

    // Of the last exchange that worked: look at its result first.
    uint8_t sw1;
    uint8_t sw2;

    BKMD_PROTOCOL protocol;
    BKMD_TRANSMIT transmit; // null: PC/SC

    bool isSilent; // the last command got no answer

    uint16_t GetStatusWord() const { return static_cast<uint16_t>(sw1 << 8 | sw2); }
    /// Of the answer, without its status word.
    size_t GetDataLength() const { return responseLength < kStatusWordLength ? 0 : responseLength - kStatusWordLength; }
};

/// Sends the command area as it stands. Under T=0 one GET RESPONSE follows a 61xx. After a 6Cxx the header is sent once
/// more, with that Le and without data. An answer without a status word is SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_Transport_Exchange(BKMD_TRANSPORT& transport);

/// The same for a command that expects data: under T=1 it gets Le 00, unless it is five bytes long.
[[nodiscard]] BKMD_RESULT BKMD_Transport_ExchangeLe(BKMD_TRANSPORT& transport);
