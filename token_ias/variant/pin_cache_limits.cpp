/// The limits of the signature-PIN cache: the entry counts as a use, and a PIN is remembered for a day at most.
#include "token_ias/login/pin_cache.h"

const pin_cache_limits kPinCacheLimits = {1, 24 * 60 * 60};
