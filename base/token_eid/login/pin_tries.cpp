#include "base/token_eid/login/pin_tries.h"

namespace eid {

CK_RV GetVerificationFailure(BKMD_RESULT result, int tries)
{
    if (tries != kTriesNotReported)
        return GetChangeFailure(tries, kTriesNotReported);
    if (result == SCARD_W_CHV_BLOCKED)
        return CKR_PIN_LOCKED;
    return result == SCARD_W_WRONG_CHV || result == SCARD_E_INVALID_CHV ? CKR_PIN_INCORRECT : CKR_DEVICE_ERROR;
}

CK_RV GetChangeFailure(int tries, int triesBefore)
{
    if (tries == BK_MD_TRIES_WRONG_LENGTH)
        return CKR_PIN_LEN_RANGE;
    if (tries == 0)
        return CKR_PIN_LOCKED;
    return tries < triesBefore ? CKR_PIN_INCORRECT : CKR_DEVICE_ERROR;
}

} // namespace eid
