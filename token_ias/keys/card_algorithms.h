/// What the card is asked to do for a mechanism, by the names that the card wrapper knows.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/keys/key_asymetric.h"

class CContainerList;
class CKeyContainer;

struct hash_algorithms;

struct signing_input
{
    key_mechanism scheme;
    const hash_algorithms& hash;
    CSecureBytes value; // the hash, or a block that the card pads
};

/// For a context whose Final has run. A DigestInfo is cut to its hash. CKR_MECHANISM_INVALID when the card has no such
/// algorithm, as for ECDSA over something that no hash is as long as.
signing_input PrepareSigningInput(CKeyAsymetric& key);

const char* GetSigningAlgorithm(const signing_input& input);

/// Checks what the container's key has made of the input, as RequireRightResult does.
void RequireRightSignature(const CContainerList& containers, const CKeyContainer& container, const signing_input& input,
                           CByteRun signature);

/// CKR_MECHANISM_INVALID for a padding that the card doesn't remove.
const char* GetDecryptionAlgorithm(CKeyAsymetric& key);
