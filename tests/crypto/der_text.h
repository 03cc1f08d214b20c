/// DER as hex text, which tests are easier to read in.
#pragma once

#include "common/bytes/hex_text.h"
#include "crypto/asn/asn_node.h"

inline asn_node_ptr ParseHex(const char* hex)
{
    const std::vector<uint8_t> bytes = FromHexText(hex);
    // The octets end with this function, so the tree must not refer to them.
    return asn_node_ptr(asn_parse(bytes.data(), bytes.size()));
}

inline std::vector<uint8_t> ToDer(const asn_node* node, bool with_siblings = false)
{
    // Without output asn_encode just measures. Both calls need the same with_siblings, or the size
    // would not fit what is written.
    std::vector<uint8_t> der(static_cast<size_t>(asn_encode(node, with_siblings)));
    asn_encode(node, with_siblings, der.data());
    return der;
}

inline std::string ToHex(const asn_node* node, bool with_siblings = false)
{
    const std::vector<uint8_t> der = ToDer(node, with_siblings);
    return ToHexText(der.data(), der.size());
}
