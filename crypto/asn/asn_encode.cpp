#include "crypto/asn/asn_internal.h"

#include <algorithm>
#include <cstring>

namespace {

/// Identifier and length octets of one node.
struct asn_header
{
    explicit asn_header(const asn_node* node) : size(EncodeBerTag(asn_get_identifier(node), octets))
    {
        size += EncodeBerLength(static_cast<uint32_t>(node->length), octets + size);
    }

    uint8_t octets[16];
    size_t size;
};

/// Most headers are the same, and needn't be encoded to see that.
int CompareHeaders(const asn_node* a, const asn_node* b)
{
    if (a->length == b->length && asn_get_identifier(a) == asn_get_identifier(b))
        return 0;
    const asn_header header_a(a);
    const asn_header header_b(b);
    return memcmp(header_a.octets, header_b.octets, std::min(header_a.size, header_b.size));
}

uint8_t* WriteNode(const asn_node* top, uint8_t* output)
{
    for (const asn_node* node = top; node != nullptr; node = asn_next_within(top, node)) {
        const asn_header header(node);
        memcpy(output, header.octets, header.size);
        output += header.size;
        if (node->content != nullptr) {
            memcpy(output, node->content, static_cast<size_t>(node->length));
            output += node->length;
        }
    }
    return output;
}

} // namespace

int asn_encode(const asn_node* node, bool with_siblings, uint8_t* output)
{
    int size = 0;
    for (; node != nullptr; node = with_siblings ? node->next : nullptr) {
        size += static_cast<int>(asn_header(node).size) + node->length;
        if (output != nullptr)
            output = WriteNode(node, output);
    }
    return size;
}

int asn_node_compare(const asn_node* a, const asn_node* b)
{
    const int size_a = asn_encode(a);
    const int size_b = asn_encode(b);
    if (size_a != size_b)
        return size_a < size_b ? -1 : 1;

    // As long as all headers agree, the two walks pass the same places.
    const asn_node* top_a = a;
    const asn_node* top_b = b;
    while (a != nullptr && b != nullptr) {
        int order = CompareHeaders(a, b);
        if (order == 0 && a->content != nullptr)
            order = memcmp(a->content, b->content, static_cast<size_t>(a->length));
        if (order != 0)
            return order;
        a = asn_next_within(top_a, a);
        b = asn_next_within(top_b, b);
    }
    return 0;
}

int asn_node_count_equal(const asn_node* chain, const asn_node* node)
{
    if (node == nullptr)
        return -1;
    int count = 0;
    for (; chain != nullptr; chain = chain->next)
        if (asn_node_compare(chain, node) == 0)
            ++count;
    return count;
}
