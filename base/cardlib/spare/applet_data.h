/// The applet's own settings: its features by name, its configuration word, and the command that writes such data.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// L"SKI", L"PINPAD" or L"EXTERNAL_PIN_CARD": 0 when the card has the feature, SCARD_E_UNEXPECTED when it has not.
/// The last one goes by the static information that the context has. Other names are SCARD_E_INVALID_VALUE.
[[nodiscard]] BKMD_RESULT BKMD_QueryFeature(BKMD_CARD_DATA& card, const wchar_t* name);

// The configuration word has two properties: 0 is a uint16_t flag, 1 a uint64_t below 8.

/// From the word that BK_MD_INFO_TYPE_CONFIG_WORD has read.
[[nodiscard]] BKMD_RESULT BKMD_GetConfigFlags(const BKMD_CARD_DATA& card, const BKMD_CARD_INFO& info, uint32_t property,
                                              void* value, size_t* size);
/// In the caller's copy of the word.
[[nodiscard]] BKMD_RESULT BKMD_SetConfigFlags(uint8_t* word, size_t wordLength, uint32_t property, const void* value,
                                              size_t size);

/// Elements of a tag bit, a flag byte, a length byte and the value.
struct BKMD_TLV_LIST
{
    uint8_t data[256];
    size_t length;
    uint8_t count;
    uint8_t tags;
};

void BKMD_TlvListInit(const BKMD_CARD_DATA& card, BKMD_TLV_LIST& list);
/// SCARD_E_INVALID_VALUE when the list is full or has the tag already.
[[nodiscard]] BKMD_RESULT BKMD_TlvListAdd(const BKMD_CARD_DATA& card, BKMD_TLV_LIST* list, uint8_t tag, uint8_t flag,
                                          const uint8_t* value, size_t length);

// These are secured commands.

[[nodiscard]] BKMD_RESULT BKMD_PutDataList(BKMD_CARD_DATA& card, const BKMD_TLV_LIST* list);
/// One element. The first flag travels inverted in P2, the second as the element's flag byte.
[[nodiscard]] BKMD_RESULT BKMD_PutData(BKMD_CARD_DATA& card, uint8_t tag, const uint8_t* value, size_t length,
                                       bool firstFlag, uint8_t secondFlag);
[[nodiscard]] BKMD_RESULT BKMD_WriteConfigWord(BKMD_CARD_DATA& card, const uint8_t* word, size_t length);

namespace cardlib {

/// SCARD_E_UNEXPECTED on an applet below version 1.0.
[[nodiscard]] BKMD_RESULT RequireNewApplet(BKMD_CARD_DATA& card);

} // namespace cardlib
