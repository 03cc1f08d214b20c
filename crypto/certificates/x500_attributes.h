/// The attribute types of distinguished names that have a short name.
#pragma once

#include <cstdint>

struct asn_x500_attribute
{
    uint32_t bit; // selects the type in a mask
    const char* oid;
    const char* name;
};

constexpr int kX500AttributeCount = 11;
extern const asn_x500_attribute asn_x500_attribute_table[kX500AttributeCount];

/// By the dotted identifier; null for an unknown one.
const asn_x500_attribute* asn_x500_attribute_by_oid(const char* oid);
