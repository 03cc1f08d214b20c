/// Conversions between UTF-8, UTF-16 and UCS-4, in the machine's byte order.
#pragma once

#include <cstddef>
#include <cstdint>

/// The character at the start of a run: its number of bytes (1 to 6), 0 for an empty run, or one of EUtf8Error.
int DecodeUtf8Char(const void* text, size_t size, uint32_t* value = nullptr);

enum EUtf8Error
{
    UTF8_TRUNCATED = -1,
    UTF8_BAD_LEAD = -2,
    UTF8_BAD_CONTINUATION = -3,
    UTF8_OVERLONG = -4,
};

// Sizes are bytes. With output: writes the text and a zero behind it, and returns the size without that zero. Without
// output: the size to allocate, the zero included. The output holds what the query returned; nothing needs alignment.

/// Each unit stands for itself: surrogates stay apart, a zero unit gives C0 80.
size_t Utf16ToUtf8(const void* text, size_t size, char* output);
/// Up to the first zero.
size_t Ucs4ToUtf8(const void* text, size_t size, char* output);
/// Strict: 0 when the text is malformed or holds a character beyond 10FFFF. Overlong forms and zeros pass.
size_t Utf8ToUtf16(const void* text, size_t size, void* output);
/// Lenient: skips what doesn't decode. Up to the first zero.
size_t Utf8ToUcs4(const void* text, size_t size, void* output);
/// Up to the first zero; 0 for a character beyond 10FFFF.
size_t Ucs4ToUtf16(const void* text, size_t size, void* output);
/// Up to the first zero.
size_t Utf16ToUcs4(const void* text, size_t size, void* output);
