/// Keys of the simulated cards. Everybody knows them: a module built for real cards refuses these cards.
#pragma once

#include "tests/card/card_crypto.h"

#include <numeric>

namespace test_keys {

inline Bytes countUp(uint8_t first, size_t size)
{
    Bytes bytes(size);
    std::iota(bytes.begin(), bytes.end(), first);
    return bytes;
}

// The static keys of the mutual authentication; key sets 1, 2 and 3 of the card hold the same.
inline Bytes encryption() { return countUp(0x10, 16); }
inline Bytes mac() { return countUp(0x20, 16); }

inline Bytes administrator() { return countUp(0x30, 24); }

// Private values on P-256. The root key signs the card's data and both certificates.
inline Bytes root() { return sha256(bytesOf("root")); }
inline Bytes card() { return sha256(bytesOf("card")); }
inline Bytes terminal() { return sha256(bytesOf("terminal")); }

constexpr mbedtls_ecp_group_id kCurve = MBEDTLS_ECP_DP_SECP256R1;

} // namespace test_keys
