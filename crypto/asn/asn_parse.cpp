#include "crypto/asn/asn_internal.h"

#include <climits>

namespace {

asn_node* ParseChain(const uint8_t* data, size_t size, asn_node* parent, int depth)
{
    if (depth > kBerMaxDepth)
        return nullptr;

    asn_node_ptr first;
    asn_node* last = nullptr;
    while (size > 0) {
        CBerElement element;
        if (!ReadBerElement(data, size, &element))
            return nullptr;
        const CBerTag& tag = element.tag;
        asn_node* node = asn_node_new(tag.cls, tag.constructed, static_cast<uint32_t>(tag.number),
                                      tag.constructed != 0 ? nullptr : element.value, element.length);
        if (node == nullptr)
            return nullptr;

        node->parent = parent;
        node->prev = last;
        if (last != nullptr)
            last->next = node;
        else
            first.reset(node);
        last = node;

        if (tag.constructed != 0 && element.length > 0) {
            node->child = ParseChain(element.value, element.length, node, depth + 1);
            if (node->child == nullptr)
                return nullptr;
            // Shorter than it was when the input spends more octets on a length than it must.
            node->length = asn_encode(node->child, true);
        }
        data += element.size;
        size -= element.size;
    }
    return first.release();
}

} // namespace

asn_node* asn_parse(const void* data, uint64_t length, asn_node* parent)
{
    if (data == nullptr || length > INT_MAX)
        return nullptr;
    return ParseChain(static_cast<const uint8_t*>(data), length, parent, 1);
}
