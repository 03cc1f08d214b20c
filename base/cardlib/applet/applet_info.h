/// Selects the eiD applet, and reads what the card reports about itself.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// By the first application identifier, else by the second. SCARD_E_CARD_UNSUPPORTED when the card knows neither.
[[nodiscard]] BKMD_RESULT BKMD_CheckAppletSelection(BKMD_CARD_DATA& card);

/// Replaces the fields of this type in the record, which is the context's own: `&card.info`. A malformed answer is
/// SCARD_E_UNEXPECTED. The static information brings the applet's features and the length limits of the PINs with it.
[[nodiscard]] BKMD_RESULT BKMD_GetInfo(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type);

/// For the types from 11 to 14 the flag tells whether the card has this information, when its answer says so.
[[nodiscard]] BKMD_RESULT BKMD_GetInfoAvailable(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type,
                                                bool* available);

/// For BK_MD_INFO_TYPE_DEVICE_DATA, with an argument of 1 or 5 bytes. The answer stays in the response area.
[[nodiscard]] BKMD_RESULT BKMD_GetInfoWithData(BKMD_CARD_DATA& card, BKMD_CARD_INFO* info, uint32_t type,
                                               const uint8_t* argument, size_t argumentLength);

/// Reads the static information unless the context has it.
[[nodiscard]] BKMD_RESULT BKMD_IsAppletVersionBelow(BKMD_CARD_DATA& card, BKMD_APPLET_VERSION version, bool& below);

/// Two: a signature key and an exchange key.
BKMD_RESULT BKMD_GetKeyNumberPerContainer(const BKMD_CARD_DATA& card, uint64_t* count);

namespace cardlib {

/// Asks the card only when the context does not have this information yet.
[[nodiscard]] BKMD_RESULT LoadInfoOnce(BKMD_CARD_DATA& card, bool BKMD_CARD_INFO::*valid, uint32_t type);
[[nodiscard]] BKMD_RESULT LoadStaticInfoOnce(BKMD_CARD_DATA& card);

/// Applets below version 1.0 have other forms of some commands.
[[nodiscard]] BKMD_RESULT IsOldApplet(BKMD_CARD_DATA& card, bool& old);

} // namespace cardlib
