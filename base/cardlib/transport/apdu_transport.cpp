/*
 * Carries the command area to the card and leaves the answer in the response area. Transmit does
 * one round trip, through the callback or PC/SC; ExchangeOnce adds the follow-up that a 61xx or
 * 6Cxx asks for; BKMD_Transport_Exchange adds one repetition after silence and then stores the
 * status word. The follow-up and the repetition both overwrite the shared areas, so the order of
 * these steps matters.
 */
#include "base/cardlib/transport/apdu_transport.h"

#include "base/cardlib/applet/card_info.h"
#include "base/cardlib/transport/known_answers.h"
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
    // PC/SC wants a DWORD, whose width may differ from size_t, so the length passes through a
    // local in both directions.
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
    // Cleared before sending, so that after a failure GetDataLength gives 0 and not the length of
    // an older answer.
    transport.responseLength = 0;
    if (BKMD_RESULT result = transport.transmit != nullptr
                                 ? transport.transmit(transport.cardHandle, command, commandLength, response, &length)
                                 : TransmitByPcsc(transport, command, commandLength, response, &length))
        return result;
    // Checks the length that came back, since later code reads the last two bytes and takes the
    // length as lying within the area.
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

    // A caller that sends GET RESPONSE itself gets the 61xx back untouched and can go on fetching
    // on its own.
    if (sw1 == kSw1MoreData && transport.protocol == BK_MD_PROTOCOL_T0 &&
        memcmp(transport.command, kGetResponseHeader, sizeof kGetResponseHeader) != 0) {
        const uint8_t getResponse[] = {0x00, kInsGetResponse, 0x00, 0x00, le};
        // The new answer starts where the status word 61xx stood, so the data joins up. After 10
        // bytes and 61 20, the next 32 bytes and their status word land at offset 10, which makes
        // 44 bytes in all.
        return Transmit(transport, getResponse, sizeof getResponse, dataLength);
    }
    if (sw1 == kSw1WrongLe) {
        // After 6C 10 the fifth byte becomes 10 and the command shrinks to five bytes. This alters
        // the command area itself, and the answer replaces the earlier one from the start.
        transport.command[kApduLengthOffset] = le;
        transport.commandLength = kApduDataOffset;
        return Transmit(transport, transport.command, transport.commandLength, 0);
    }
    return 0;
}

void SetCommand(BKMD_TRANSPORT& transport, const uint8_t* command, size_t length)
{
    memcpy(transport.command, command, length);
    transport.commandLength = length;
}

BKMD_RESULT ExchangeOnce(BKMD_TRANSPORT& transport)
{
    BKMD_RESULT result = Transmit(transport, transport.command, transport.commandLength, 0);
    if (result == 0)
        result = FollowStatus(transport);
    // Any other result, a different failure included, clears the flag.
    transport.isSilent = result == SCARD_E_NOT_TRANSACTED;
    return result;
}

bool IsAppletSelection(const CBuffer& command)
{
    constexpr uint8_t kSelectByName[] = {0x00, 0xA4, 0x04};
    return command.GetLength() >= sizeof kSelectByName &&
           memcmp(command.GetData(), kSelectByName, sizeof kSelectByName) == 0;
}

/// Any other applet refuses the question who is authenticated.
bool IsAppletSelected(BKMD_TRANSPORT& transport)
{
    constexpr uint8_t kWhoIsAuthenticated[] = {kAppletClass, 0x10, BK_MD_INFO_TYPE_VARIABLE_INFO, 0x00, 0x00};
    SetCommand(transport, kWhoIsAuthenticated, sizeof kWhoIsAuthenticated);
    return ExchangeOnce(transport) == 0 && transport.response[transport.GetDataLength()] == kSw1Success;
}

/// On worn contacts an answer may get lost. Asking twice does no harm, but whatever carries a PIN, writes, or makes or
/// uses a key is sent only once. After a reset another applet would answer.
bool MayRepeat(BKMD_TRANSPORT& transport, const CBuffer& command)
{
    // A selection chooses its applet itself, so it needs no check. For a question the check sends
    // a command of its own, which overwrites both areas.
    return IsAppletSelection(command) || (IsQuestion(command) && IsAppletSelected(transport));
}

} // namespace

BKMD_RESULT BKMD_Transport_Exchange(BKMD_TRANSPORT& transport)
{
    // Kept for the repetition, since a 6Cxx and the check in MayRepeat overwrite the command area.
    const CBuffer command(transport.command, transport.commandLength, true);
    // A card that has left the command before unanswered, too, would only keep the caller waiting for longer.
    const bool wasSilent = transport.isSilent;
    BKMD_RESULT result = ExchangeOnce(transport);
    // MayRepeat stands last because it may itself talk to the card.
    if (result == SCARD_E_NOT_TRANSACTED && !wasSilent && MayRepeat(transport, command)) {
        SetCommand(transport, command.GetData(), command.GetLength());
        result = ExchangeOnce(transport);
    }
    if (result != 0)
        return result;
    // Read from the very end, since the status word that counts is the one of the last answer.
    // Transmit has made sure that there are at least two bytes.
    transport.sw1 = transport.response[transport.responseLength - 2];
    transport.sw2 = transport.response[transport.responseLength - 1];
    return 0;
}

BKMD_RESULT BKMD_Transport_ExchangeLe(BKMD_TRANSPORT& transport)
{
    if (transport.protocol != BK_MD_PROTOCOL_T0 && transport.protocol != BK_MD_PROTOCOL_T1)
        return SCARD_E_INVALID_VALUE;
    // Five bytes already end in an Le. A command with three data bytes has 8 bytes and becomes 9;
    // a bare header of four becomes five. Under T=0 nothing is added.
    if (transport.protocol == BK_MD_PROTOCOL_T1 && transport.commandLength != kApduDataOffset) {
        if (transport.commandLength >= kCommandCapacity)
            return SCARD_E_INVALID_VALUE;
        transport.command[transport.commandLength++] = 0x00;
    }
    return BKMD_Transport_Exchange(transport);
}
