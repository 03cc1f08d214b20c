/// Bytes written as pairs of hex digits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

constexpr const char* kHexSeparators = " \r\n";

/// In either case; -1 when the character is no hex digit.
int GetHexDigit(char digit);

/// Reads pairs of hex digits in either case. Separators may stand before a pair and at the end, never inside one; with
/// `prefixed` each pair follows "0x" or "0X". Returns the number of bytes that the text spells, -1 when it is
/// malformed, and writes as many of them as fit.
int64_t HexToBytes(const char* text, size_t length, void* output, size_t capacity,
                   const char* separators = kHexSeparators, bool prefixed = false);

/// Writes upper-case pairs, each behind the prefix, with the separator between them and a zero at the end. After a
/// multiple of `width` characters stands a line feed in the separator's place. Returns the characters without the
/// zero; without output, the size to allocate.
size_t BytesToHex(const void* data, size_t size, char* output, const char* separator = nullptr, const char* prefix = "",
                  int width = 0);

// For values that are no secrets.
std::string ToHexText(const void* data, size_t size);
/// Empty when the text is malformed.
std::vector<uint8_t> FromHexText(const char* text);
