/// The two time types of ASN.1, as text and as calendar fields.
#pragma once

#include <cstdint>

/// Text that matches the type's grammar; null and 0 for the present time.
int asn_encode_utctime(const void* input, uint64_t length, uint8_t* output);
int asn_decode_utctime(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_gentime(const void* input, uint64_t length, uint8_t* output);
int asn_decode_gentime(const uint8_t* content, uint64_t length, void* output, uint64_t* size);

/// A struct tm in UTC.
int asn_encode_utctime_tm(const void* input, uint64_t length, uint8_t* output);
int asn_decode_utctime_tm(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
int asn_encode_gentime_tm(const void* input, uint64_t length, uint8_t* output);
int asn_decode_gentime_tm(const uint8_t* content, uint64_t length, void* output, uint64_t* size);
