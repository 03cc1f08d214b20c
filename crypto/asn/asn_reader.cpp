#include "crypto/asn/asn_reader.h"

#include <cstring>

asn_node_ptr asn_parse_single(const void* data, uint64_t length, const char* identifier)
{
    asn_node_ptr tree(asn_parse(data, length));
    return asn_node_is_hex(tree.get(), identifier) && tree->next == nullptr ? std::move(tree) : nullptr;
}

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

std::unique_ptr<uint8_t[]> asn_make_der(const asn_node* node, uint64_t* size)
{
    *size = static_cast<uint64_t>(asn_encode(node));
    std::unique_ptr<uint8_t[]> der(new (std::nothrow) uint8_t[*size]);
    if (der)
        asn_encode(node, false, der.get());
    return der;
}

int asn_write_sized(const asn_node* node, uint8_t* output, uint64_t* size)
{
    const auto needed = static_cast<uint64_t>(asn_encode(node));
    const bool fits = output == nullptr || *size >= needed;
    *size = needed;
    if (output != nullptr && fits)
        asn_encode(node, false, output);
    return fits ? 0 : -1;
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
