/*
 * Reads and changes single properties in the bytes of a PIN policy, writes such a policy to the
 * card, and sends one secured instruction in three variants. Reading and changing share a table
 * that maps a property number to its place in the bytes, and they touch memory alone: a changed
 * policy reaches the card through BKMD_WritePinPolicy. The functions that do send go through Send
 * with the secured manner and then check the status of the secure exchange.
 */
#include "base/cardlib/spare/pin_policy.h"

#include "base/cardlib/spare/applet_data.h"
#include "base/cardlib/spare/bit_properties.h"
#include "base/cardlib/transport/applet_command.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsSecureData = 0x2A;
constexpr uint8_t kInsWritePolicy = 0x2C;
constexpr uint8_t kLargestByte3 = 0x0F;
constexpr size_t kFurtherLength = 24;

/// By their numbers.
constexpr bit_property kPolicyProperties[] = {{1, 1, 1}, {1, 0, 1}, {2, 4, 4}, {2, 0, 4},
                                              {1, 2, 1}, {1, 3, 1}, {1, 4, 1}, {0, 0, 8}};

// The status of the secure exchange goes first; the card's own status and the answer's length
// count when that has passed.
BKMD_RESULT CheckSecuredAnswer(const BKMD_CARD_DATA& card, size_t expectedLength)
{
    if (BKMD_RESULT result = BKMD_CheckSecureStatus(card))
        return result;
    return BKMD_Transport_CheckStatus(card.transport, expectedLength);
}

} // namespace

BKMD_RESULT BKMD_GetPinPolicy(const BKMD_CARD_INFO& info, size_t pinIndex, uint32_t property, void* value, size_t* size)
{
    if (pinIndex >= info.pinCount || property >= std::size(kPolicyProperties))
        return SCARD_E_INVALID_VALUE;
    return GetProperty(info.pins[pinIndex].policy, kPolicyProperties[property], value, size);
}

BKMD_RESULT BKMD_SetPinPolicy(uint8_t* policy, size_t policyLength, uint32_t property, const void* value, size_t size)
{
    if (policyLength < kPinPolicyLength || property >= std::size(kPolicyProperties))
        return SCARD_E_INVALID_VALUE;
    return SetProperty(policy, kPolicyProperties[property], value, size);
}

BKMD_RESULT BKMD_WritePinPolicy(BKMD_CARD_DATA& card, uint8_t pinIndex, const BKMD_PIN_POLICY& policy, uint8_t fields)
{
    // Set before anything can fail, because a command whose answer gets lost may still have taken
    // effect on the card. Even a call that is refused below leaves it set.
    card.info.pinStateChanged = true;
    if ((fields & BK_MD_POLICY_BYTE_3) != 0 && policy.byte3 > kLargestByte3)
        return SCARD_E_INVALID_VALUE;
    // A field that is not named travels as zeros.
    const auto field = [fields](uint8_t bit, const uint8_t* bytes, size_t length) {
        // A null run keeps its length and BuildCommand fills it with zeros, so each field stays at
        // its place. With fields 0x05 the policy bytes and byte4 carry values, byte3 travels as
        // zero, and P2 tells the card so.
        return CByteRun{(fields & bit) != 0 ? bytes : nullptr, length};
    };
    if (BKMD_RESULT result =
            Send(card, {kInsWritePolicy, pinIndex, fields},
                 {field(BK_MD_POLICY_BYTES, policy.policy, kPinPolicyLength),
                  field(BK_MD_POLICY_BYTE_3, &policy.byte3, 1), field(BK_MD_POLICY_BYTE_4, &policy.byte4, 1)},
                 kSecured))
        return result;
    return BKMD_CheckSecureStatus(card);
}

BKMD_RESULT BKMD_SecureDataExchange(BKMD_CARD_DATA& card, uint8_t p1, BKMD_SM_BLOCK& block, const uint8_t* further,
                                    bool longForm)
{
    if (BKMD_RESULT result = RequireNewApplet(card))
        return result;
    // Without this check a null pointer would travel as 24 zero bytes.
    if (longForm && further == nullptr)
        return SCARD_E_INVALID_VALUE;
    // Wipes at every return from here on, so the answer has to be copied out before the function
    // ends.
    const CTransportWipe wipe(card.transport);
    if (BKMD_RESULT result =
            Send(card, {kInsSecureData, p1, 0x00},
                 {{block.data(), block.size()}, {further, longForm ? kFurtherLength : 0}}, kSecured | kWithLe))
        return result;
    if (BKMD_RESULT result = BKMD_IsNoFileStatus(card.transport))
        return result;
    // Requiring an answer as long as the block is what allows the copy below to take block.size()
    // bytes.
    if (BKMD_RESULT result = CheckSecuredAnswer(card, WithStatusWord(block.size())))
        return result;
    memcpy(block.data(), card.transport.response, block.size());
    return 0;
}

BKMD_RESULT BKMD_SecureDataControl(BKMD_CARD_DATA& card, uint8_t p1, bool secondForm)
{
    if (BKMD_RESULT result = RequireNewApplet(card))
        return result;
    // P2 tells the variants apart: 0x00 exchanges data, 0x01 and 0x02 are the two control forms
    // without data.
    if (BKMD_RESULT result = Send(card, {kInsSecureData, p1, secondForm ? 0x02u : 0x01u}, {}, kSecured))
        return result;
    return CheckSecuredAnswer(card, kNoData);
}
