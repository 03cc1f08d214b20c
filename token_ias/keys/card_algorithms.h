/// What the card is asked to do for a mechanism, by the names that the card wrapper knows.
#pragma once

#include "crypto/keys/key_asymetric.h"

struct signing_input
{
    const char* algorithm;
    CSecureBytes value; // a hash, or a block that the card pads
};

/// For a context whose Final has run. A DigestInfo is cut to its hash. CKR_MECHANISM_INVALID when the card has no such
/// algorithm, as for ECDSA over something that no hash is as long as.
signing_input PrepareSigningInput(CKeyAsymetric& key);

/// CKR_MECHANISM_INVALID for a padding that the card doesn't remove.
const char* GetDecryptionAlgorithm(CKeyAsymetric& key);
