/// Codecs between machine values and the content octets of DER elements.
#pragma once

#include <cstdint>

/// Returns the number of content octets, or a negative number for input that it refuses; writes nothing without an
/// output.
using asn_encoder = int (*)(const void* input, uint64_t length, uint8_t* output);

/// Returns a negative number on failure. The size receives that of the value; with an output it says first how much
/// fits there.
using asn_decoder = int (*)(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

struct asn_codec
{
    uint32_t tag;
    asn_encoder encode;
    asn_decoder decode;
};

/// The usual codecs of the universal tag numbers.
constexpr int kAsnCodecCount = 20;
extern const asn_codec asn_codec_table[kAsnCodecCount];
/// Null for a tag number without a row.
const asn_codec* asn_find_codec(uint32_t tag);

int asn_encode_eoc(const void* input, uint64_t length, uint8_t* output);
int asn_decode_eoc(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

int asn_encode_bool(const void* input, uint64_t length, uint8_t* output);
int asn_decode_bool(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// A machine integer of 4 or 8 bytes, of which the low 32 bits count, as a signed number.
int asn_encode_int(const void* input, uint64_t length, uint8_t* output);
/// To an int32_t; of a longer number the last four octets count.
int asn_decode_int(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// An unsigned big-endian number of any length.
int asn_encode_uint(const void* input, uint64_t length, uint8_t* output);
int asn_decode_uint(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// Whole octets of a BIT STRING.
int asn_encode_bits(const void* input, uint64_t length, uint8_t* output);
int asn_decode_bits(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
/// One byte, 0 or 1, for each bit.
int asn_encode_bit_array(const void* input, uint64_t length, uint8_t* output);
int asn_decode_bit_array(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// The bytes as they are.
int asn_encode_octets(const void* input, uint64_t length, uint8_t* output);
int asn_decode_octets(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

int asn_encode_null(const void* input, uint64_t length, uint8_t* output);
int asn_decode_null(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// Dotted text, "1.2.840.10045.3.1.7"; decoded with a terminating zero that counts.
int asn_encode_oid(const void* input, uint64_t length, uint8_t* output);
int asn_decode_oid(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

// Text copied as it is, when all of it belongs to the type's character set.
int asn_encode_utf8(const void* input, uint64_t length, uint8_t* output);
int asn_decode_utf8(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_numeric(const void* input, uint64_t length, uint8_t* output);
int asn_decode_numeric(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_printable(const void* input, uint64_t length, uint8_t* output);
int asn_decode_printable(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_ia5(const void* input, uint64_t length, uint8_t* output);
int asn_decode_ia5(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_visible(const void* input, uint64_t length, uint8_t* output);
int asn_decode_visible(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

// UTF-8 content from and to wide units in machine order. All write a zero behind the text, for which the size asked
// for has room but which doesn't count afterwards. Empty text fails.
int asn_utf16_to_utf8(const void* input, uint64_t length, uint8_t* output);
int asn_ucs4_to_utf8(const void* input, uint64_t length, uint8_t* output);
int asn_utf8_to_utf16(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_utf8_to_ucs4(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
