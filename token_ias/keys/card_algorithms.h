/// What the card is asked to do for a mechanism, by the names that the card wrapper knows.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/keys/key_asymetric.h"

class CP11Object;

struct signing_input
{
    const char* algorithm;
    CSecureBytes value; // a hash, or a block that the card pads
};

/// For a context whose Final has run. A DigestInfo is cut to its hash. CKR_MECHANISM_INVALID when the card has no such
/// algorithm, as for ECDSA over something that no hash is as long as.
signing_input PrepareSigningInput(CKeyAsymetric& key);

/// Whether the public key, which may be null, accepts the signature of what the context's Final has prepared.
[[nodiscard]] bool AcceptsSignature(const CP11Object* publicKey, CKeyAsymetric& key, CByteRun signature);

/// CKR_MECHANISM_INVALID for a padding that the card doesn't remove.
const char* GetDecryptionAlgorithm(CKeyAsymetric& key);
