#include "base/cardlib/spare/des_challenge.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/applet/pin_lookup.h"
#include "base/cardlib/transport/applet_command.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsChallenge = 0x22;
constexpr uint8_t kCancel = 0x01;

BKMD_RESULT RequireDesKey(const BKMD_CARD_INFO& info, uint8_t pinIndex)
{
    if (pinIndex >= info.pinCount)
        return SCARD_E_INVALID_VALUE;
    return info.pins[pinIndex].pinClass == BK_MD_PIN_CLASS_DESKEY ? 0 : SCARD_E_INVALID_PARAMETER;
}

} // namespace

BKMD_RESULT BKMD_GetDesChallenge(BKMD_CARD_DATA& card, uint32_t role, uint32_t, uint8_t* challenge, size_t capacity)
{
    if (challenge == nullptr || capacity < kDesBlockLength)
        return SCARD_E_INSUFFICIENT_BUFFER;
    if (BKMD_RESULT result = LoadInfoOnce(card, &BKMD_CARD_INFO::variablePinValid, BK_MD_INFO_TYPE_VARIABLE_PIN_INFO))
        return result;
    if (BKMD_RESULT result = RequireDesKey(card.info, FindPinIndex(card.info, role, BKMD_AUTHENTICATION_ANY)))
        return result;
    if (BKMD_RESULT result = SendRequest(card, {kInsChallenge, 0x00, 0x00}, kDesBlockLength))
        return result;
    if (BKMD_RESULT result = BKMD_Transport_CheckStatus(card.transport, WithStatusWord(kDesBlockLength)))
        return result;
    memcpy(challenge, card.transport.response, kDesBlockLength);
    return 0;
}

BKMD_RESULT BKMD_CancelDesChallenge(BKMD_CARD_DATA& card, uint8_t pinIndex)
{
    if (BKMD_RESULT result = RequireDesKey(card.info, pinIndex))
        return result;
    if (BKMD_RESULT result = Send(card, {kInsChallenge, pinIndex, kCancel}, {}))
        return result;
    return BKMD_Transport_CheckStatus(card.transport, kNoData);
}

BKMD_RESULT BKMD_DES_SingleEcb(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length, bool encrypt)
{
    if (keyLength != kSingleDesKeyLength)
        return SCARD_E_UNEXPECTED;
    return BKMD_DES_Crypt(key, keyLength, data, length, nullptr, 0, BK_MD_DES_ECB, encrypt);
}

BKMD_RESULT BKMD_DES_SingleCbc(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length, const uint8_t* iv,
                               size_t ivLength, bool encrypt)
{
    if (keyLength != kSingleDesKeyLength)
        return SCARD_E_UNEXPECTED;
    return BKMD_DES_Crypt(key, keyLength, data, length, iv, ivLength, BK_MD_DES_CBC, encrypt);
}
