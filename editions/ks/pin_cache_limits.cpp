/// The limits of the signature-PIN cache: the login is not one of the uses, and a PIN is kept for a week at most.
#include "token_ias/login/pin_cache.h"

const pin_cache_limits kPinCacheLimits = {0, 7 * 24 * 60 * 60};
