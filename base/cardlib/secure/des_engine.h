/// DES and triple DES over whole blocks, in place. Parity bits are ignored and weak keys pass.
#pragma once

#include "base/cardlib/result_codes.h"

#include <cstddef>

constexpr size_t kDesBlockLength = 8;
constexpr size_t kSingleDesKeyLength = 8;
constexpr size_t kTwoKeyDesLength = 16;
constexpr size_t kThreeKeyDesLength = 24;

enum BKMD_DES_MODE : uint32_t
{
    BK_MD_DES_ECB = 0,
    BK_MD_DES_CBC = 1,
};

/// The key is 8, 16 or 24 bytes long and the data a multiple of 8, else SCARD_E_INVALID_VALUE. An IV is 8 bytes long,
/// whatever its length says; null stands for zeros.
[[nodiscard]] BKMD_RESULT BKMD_DES_Crypt(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length,
                                         const uint8_t* iv, size_t ivLength, BKMD_DES_MODE mode, bool encrypt);

// The key is 16 or 24 bytes long, else SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_DES_TripleEcb(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length,
                                             bool encrypt);
[[nodiscard]] BKMD_RESULT BKMD_DES_TripleCbc(const uint8_t* key, size_t keyLength, uint8_t* data, size_t* length,
                                             const uint8_t* iv, size_t ivLength, bool encrypt);
