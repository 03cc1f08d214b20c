/// Numbers as the applet writes them: big-endian, and sizes of files in a code of three bytes.
#pragma once

#include "base/cardlib/result_codes.h"

#include <cstddef>

constexpr size_t kSizeCodeLength = 3;
constexpr uint64_t kSizeCodeUnit = 32767;
constexpr uint64_t kLargestCodedSize = 127 * kSizeCodeUnit;

uint64_t BKMD_GetBigEndian(const uint8_t* bytes, size_t length);
/// Writes the low bytes of the value.
void BKMD_PutBigEndian(uint8_t* bytes, uint64_t value, size_t length);
void BKMD_ReverseBytes(uint8_t* bytes, size_t length);

/// The bytes b0 b1 b2 stand for b0 * 256 + b1 + b2 * 32767.
uint64_t BKMD_DecodeSize(const uint8_t* code);
/// SCARD_E_INVALID_VALUE above kLargestCodedSize.
[[nodiscard]] BKMD_RESULT BKMD_EncodeSize(uint8_t* code, uint64_t size);
