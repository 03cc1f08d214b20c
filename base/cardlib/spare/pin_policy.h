/// The policy of a PIN, and two secured commands of new applets whose meaning is the card's.
#pragma once

#include "base/cardlib/transport/card_context.h"

// The properties 0, 1, 4, 5 and 6 are uint16_t flags; 2 and 3 are a uint64_t below 16, and 7 one below 256.

/// From what BK_MD_INFO_TYPE_VARIABLE_PIN_INFO has read.
[[nodiscard]] BKMD_RESULT BKMD_GetPinPolicy(const BKMD_CARD_INFO& info, size_t pinIndex, uint32_t property, void* value,
                                            size_t* size);
/// In the caller's copy of the policy.
[[nodiscard]] BKMD_RESULT BKMD_SetPinPolicy(uint8_t* policy, size_t policyLength, uint32_t property, const void* value,
                                            size_t size);

struct BKMD_PIN_POLICY
{
    uint8_t policy[kPinPolicyLength];
    uint8_t byte3; // below 16
    uint8_t byte4;
};

// Which of its fields are to be written.
constexpr uint8_t BK_MD_POLICY_BYTES = 0x01;
constexpr uint8_t BK_MD_POLICY_BYTE_3 = 0x02;
constexpr uint8_t BK_MD_POLICY_BYTE_4 = 0x04;

/// A secured command.
[[nodiscard]] BKMD_RESULT BKMD_WritePinPolicy(BKMD_CARD_DATA& card, uint8_t pinIndex, const BKMD_PIN_POLICY& policy,
                                              uint8_t fields);

/// The card's answer replaces the block. The long form also sends the 24 further bytes.
[[nodiscard]] BKMD_RESULT BKMD_SecureDataExchange(BKMD_CARD_DATA& card, uint8_t p1, BKMD_SM_BLOCK& block,
                                                  const uint8_t* further, bool longForm);
[[nodiscard]] BKMD_RESULT BKMD_SecureDataControl(BKMD_CARD_DATA& card, uint8_t p1, bool secondForm);
