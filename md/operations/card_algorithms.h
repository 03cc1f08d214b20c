/// The names by which callers ask for the card's algorithms, and the identifiers by which the card knows them.
#pragma once

#include <cstdint>

// Names are compared exactly. An unknown one throws c_ias_exception with kScardUnexpected.

/// "RSA_PSS" takes its hash from the length of the data.
uint8_t RequireSignatureAlgorithm(const char* name, uint64_t dataLength);
uint8_t RequireDecryptionAlgorithm(const char* name);
