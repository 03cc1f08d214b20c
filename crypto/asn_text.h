/// Text in certificates and stored objects: conversions, and which encoding a run of bytes is in.
#pragma once

#include <cstdint>

// Each conversion returns the bytes written without the terminating zero unit, or, without an output, the size to
// allocate. Lengths are in bytes. The forms with four arguments are value decoders.

/// Surrogates are not combined; also a value encoder.
int asn_utf16_to_utf8(const void* units, uint64_t length, uint8_t* output);
/// Up to the first zero unit; also a value encoder.
int asn_ucs4_to_utf8(const void* units, uint64_t length, uint8_t* output);
/// 0 for malformed text.
int asn_utf8_to_utf16(const void* text, uint64_t length, uint16_t* output);
int asn_utf8_to_utf16(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
/// Up to the first zero octet.
int asn_utf8_to_ucs4(const void* text, uint64_t length, uint32_t* output);
int asn_utf8_to_ucs4(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// False for empty text too.
bool asn_utf8_valid(const void* text, uint64_t length);

/// The octets of the sequence at the start, 1 to 6, or why there is none.
constexpr int kUtf8Truncated = -1;
constexpr int kUtf8BadLead = -2;
constexpr int kUtf8BadContinuation = -3;
constexpr int kUtf8Overlong = -4;
int asn_utf8_char(const void* text, uint64_t length, uint32_t* code_point);

/// Whether the bytes look like UTF-16; the flags say by which signs.
bool asn_is_utf16_text(const void* data, uint64_t length, uint32_t* flags = nullptr);
