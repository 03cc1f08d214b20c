/// EC domain parameters as a record of byte strings, from and to DER.
#pragma once

#include "crypto/asn/asn_node.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

/// p, n and h are big-endian numbers without a sign octet, a and b field elements, g a point.
struct asn_ec_params
{
    std::vector<uint8_t> p;
    std::vector<uint8_t> a;
    std::vector<uint8_t> b;
    std::vector<uint8_t> g;
    std::vector<uint8_t> n;
    std::optional<std::vector<uint8_t>> h;
};

/// From a curve's OBJECT IDENTIFIER or explicit parameters; null for anything else.
asn_ec_params* asn_ec_params_init(const void* data, uint64_t length);
asn_ec_params* asn_ec_params_from_node(const asn_node* node);
asn_ec_params* asn_ec_params_from_curve(uint32_t curve_id);
void asn_ec_params_free(asn_ec_params* params);
using asn_ec_params_ptr = std::unique_ptr<asn_ec_params, asn_release<asn_ec_params_free>>;

/// The size of the explicit parameters, written when there is an output; 0 on failure.
int asn_ec_params_build(const asn_ec_params* params, uint8_t* output = nullptr);
/// The id of the curve with these parameters, 0 for none, 0xFFFFFFFF when the record is incomplete.
uint32_t asn_ec_params_find_curve(const asn_ec_params* params);
