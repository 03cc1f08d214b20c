/// The elliptic curves that the system knows: identifiers, names and domain parameters.
#pragma once

#include <cstdint>

struct asn_ec_curve
{
    uint32_t id;
    const char* name;
    const char* oid;     // dotted
    uint8_t oid_der[11]; // the complete element, with its length in the second octet
    // Upper-case hex texts of full field width; the base point is uncompressed.
    const char* p;
    const char* a;
    const char* b;
    const char* g;
    const char* n;
    const char* h;
    bool selectable; // an EC key context takes the curve by its dotted identifier
};

constexpr int kEcCurveCount = 11;
extern const asn_ec_curve asn_ec_curve_table[kEcCurveCount];

/// What the searches below answer instead of a curve id.
constexpr uint32_t kEcCurveNone = 0;
constexpr uint32_t kEcCurveBadInput = 0xFFFFFFFF;

/// Null for an id without a row.
const asn_ec_curve* asn_ec_find_curve(uint32_t id);

uint32_t asn_ec_curve_by_name(const char* name);
const char* asn_ec_curve_name(uint32_t id);
uint32_t asn_ec_curve_by_oid_text(const char* oid);
const char* asn_ec_curve_oid(uint32_t id);
uint32_t asn_ec_curve_by_oid_der(const void* oid, uint64_t length);
/// The complete element, as CKA_EC_PARAMS holds it.
const uint8_t* asn_ec_curve_oid_der(uint32_t id, uint64_t* length);
