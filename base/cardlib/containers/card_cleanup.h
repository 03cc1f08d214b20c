/// Empties a card for its next holder.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// Removes keys, PINs and files without a login, and leaves a container map with nothing but the device container.
/// SCARD_E_UNEXPECTED, and nothing done, on an applet without BK_MD_FEATURE_FREE_NON_AUTHENTICATED. Once the card has
/// agreed, no role is authenticated at the end, whatever fails.
[[nodiscard]] BKMD_RESULT BKMD_FreeNonAuthenticated(BKMD_CARD_DATA& card);

/// Deletes the files whose access byte has every bit of the mask, but for those that a device certificate protects.
/// A directory that is not there is a success.
[[nodiscard]] BKMD_RESULT BKMD_DeleteMarkedFiles(BKMD_CARD_DATA& card, const char* directory, uint8_t accessMask);

namespace cardlib {

/// What the clean-up command removes: its P1.
enum cleanup_scope : uint8_t
{
    kCleanUpFiles = 0x00,
    kCleanUpContainers = 0x01,
    kCleanUpWithoutLogin = 0x02,
};

[[nodiscard]] BKMD_RESULT RunCleanUp(BKMD_CARD_DATA& card, cleanup_scope scope);

} // namespace cardlib
