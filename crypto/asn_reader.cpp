#include "crypto/asn_reader.h"

#include <cstring>

bool asn_read_oid(const asn_node* node, char (&text)[kBerOidTextSize])
{
    text[0] = 0;
    return asn_node_is(node, 0, 0, 6) && DecodeBerOid(node->content, static_cast<size_t>(node->length), text) > 0;
}

bool asn_is_oid(const asn_node* node, const char* oid)
{
    char text[kBerOidTextSize];
    return asn_read_oid(node, text) && strcmp(text, oid) == 0;
}

asn_node* asn_add(asn_node* parent, const char* identifier)
{
    asn_node* node = parent != nullptr ? asn_node_new_hex(identifier) : nullptr;
    return asn_node_insert(parent, node) > 0 ? node : nullptr;
}

asn_node* asn_add_value(asn_node* parent, const char* identifier, const void* input, uint64_t length,
                        asn_encoder encoder)
{
    asn_node* node = parent != nullptr ? asn_node_new_value_hex(identifier, input, length, encoder) : nullptr;
    return asn_node_insert(parent, node) > 0 ? node : nullptr;
}
