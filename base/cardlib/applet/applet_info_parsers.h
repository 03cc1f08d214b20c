/// The layouts of the card's answers to the get-information command.
#pragma once

#include "base/cardlib/transport/card_context.h"

namespace cardlib {

bool IsInfoType(uint32_t type);

/// Checks the answer in the response area and takes it into the record. After a failure the fields that were written
/// before the fault showed stay as they are.
[[nodiscard]] BKMD_RESULT ParseInfo(BKMD_TRANSPORT& transport, BKMD_CARD_INFO& info, uint32_t type, bool* available);

/// The data of an answer whose status word, and whose least and greatest length, have been checked.
struct info_answer
{
    BKMD_TRANSPORT& transport;
    const uint8_t* data;
    size_t length;
};

// The answers that describe PINs.
BKMD_RESULT ParseStaticInfo(const info_answer& answer, BKMD_CARD_INFO& info);
BKMD_RESULT ParseVariablePinInfo(const info_answer& answer, BKMD_CARD_INFO& info);
BKMD_RESULT ParseSessionPinInfo(const info_answer& answer, BKMD_CARD_INFO& info);
BKMD_RESULT ParsePinLengthLimits(const info_answer& answer, BKMD_CARD_INFO& info);

} // namespace cardlib
