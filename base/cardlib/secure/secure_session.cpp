#include "base/cardlib/secure/secure_session.h"

#include "base/cardlib/transport/applet_command.h"

namespace {

BKMD_RESULT SendHostChallenge(BKMD_CARD_DATA& card)
{
    BKMD_TRANSPORT& transport = card.transport;
    transport.commandLength = kCommandCapacity;
    if (BKMD_RESULT result =
            BKMD_SM_BuildInitCommand(&card.secureMessaging, transport.command, &transport.commandLength))
        return result;
    if (BKMD_RESULT result = BKMD_Transport_ExchangeLe(transport))
        return result;
    return BKMD_Transport_CheckStatus(transport, WithStatusWord(kHandshakeAnswerLength));
}

BKMD_RESULT SendHostCryptogram(BKMD_CARD_DATA& card)
{
    BKMD_TRANSPORT& transport = card.transport;
    transport.commandLength = kCommandCapacity;
    if (BKMD_RESULT result = BKMD_SM_BuildAuthCommand(&card.secureMessaging, transport.response, kHandshakeAnswerLength,
                                                      transport.command, &transport.commandLength))
        return result;
    if (BKMD_RESULT result = BKMD_Transport_Exchange(transport))
        return result;
    return BKMD_Transport_CheckStatus(transport, kAnyLength);
}

} // namespace

BKMD_RESULT BKMD_OpenSM(BKMD_CARD_DATA& card, const char* keyLabel, uint8_t p1, uint8_t p2, uint8_t level)
{
    if (BKMD_RESULT result = BKMD_SM_Begin(&card.secureMessaging, keyLabel, p1, p2, level))
        return result;
    if (BKMD_RESULT result = SendHostChallenge(card))
        return result;
    return SendHostCryptogram(card);
}

BKMD_RESULT BKMD_CloseSM(BKMD_CARD_DATA& card) { return cardlib::CloseSession(card, 0x00); }

BKMD_RESULT cardlib::CloseSession(BKMD_CARD_DATA& card, uint8_t p1)
{
    const BKMD_RESULT result = SendHeader(card, {kInsCloseSession, p1, 0x00});
    BKMD_SM_End(&card.secureMessaging);
    return result != 0 ? result : BKMD_Transport_CheckStatus(card.transport, kNoData);
}
