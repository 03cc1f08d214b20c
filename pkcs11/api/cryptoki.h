/// The names and constants of PKCS#11, and the few that the packaged header lacks.
#pragma once

// Everything else is hidden; the functions that it declares are what a module exports.
#pragma GCC visibility push(default)
#include <p11-kit/pkcs11.h>
#pragma GCC visibility pop

#ifndef CKK_CAST5
#define CKK_CAST5 CKK_CAST128
#endif
#ifndef CKA_SUBPRIME_BITS
#define CKA_SUBPRIME_BITS CKA_SUB_PRIME_BITS
#endif
#ifndef CKF_EC_ECPARAMETERS
#define CKF_EC_ECPARAMETERS (1UL << 22)
#endif
