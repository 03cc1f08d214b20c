/// What the card's count of tries says about a PIN command that has failed.
#pragma once

#include "base/cardlib/cardlib.h"
#include "pkcs11/api/cryptoki.h"

#include <climits>

namespace eid {

/// Presets the tries of a PIN command: the card library writes them only when the card tells of them.
constexpr int kTriesNotReported = INT_MAX;

/// The code for a BKMD_Authenticate that has failed.
[[nodiscard]] CK_RV GetVerificationFailure(BKMD_RESULT result, int tries);

/// The code for a change or an unblocking that has failed. `triesBefore` are those that the checked PIN had, or
/// kTriesNotReported when they are unknown.
[[nodiscard]] CK_RV GetChangeFailure(int tries, int triesBefore);

/// Whether one of these codes blames the value, not the card or the reader.
constexpr bool IsPinRefusal(CK_RV code)
{
    return code == CKR_PIN_INCORRECT || code == CKR_PIN_LOCKED || code == CKR_PIN_LEN_RANGE;
}

} // namespace eid
