/// The errors of the card wrapper that mean a refused PIN, in the words of PKCS#11.
#pragma once

#include "ias/ias_exception.h"
#include "pkcs11/api/cryptoki.h"

#include <optional>

/// Nothing for any other error.
constexpr std::optional<CK_RV> GetPinRefusal(unsigned long error)
{
    switch (error) {
    case kScardInvalidChv:
        return CKR_PIN_LEN_RANGE;
    case kScardWrongChv:
        return CKR_PIN_INCORRECT;
    case kScardChvBlocked:
        return CKR_PIN_LOCKED;
    default:
        return std::nullopt;
    }
}
