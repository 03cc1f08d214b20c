#include "crypto/asn/asn_internal.h"

#include <cstring>

bool asn_node_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag)
{
    return node != nullptr && node->cls == cls && node->constructed == constructed && node->tag == tag;
}

bool asn_node_parent_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag)
{
    return asn_node_is(asn_node_parent(node), cls, constructed, tag);
}

bool asn_node_child_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag)
{
    return asn_node_is(asn_node_child(node), cls, constructed, tag);
}

bool asn_node_next_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag)
{
    return asn_node_is(asn_node_next(node), cls, constructed, tag);
}

bool asn_node_prev_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag)
{
    return asn_node_is(asn_node_prev(node), cls, constructed, tag);
}

bool asn_node_is_hex(const asn_node* node, const char* identifier)
{
    CBerTag tag;
    return node != nullptr && ParseBerTag(identifier, &tag) && asn_get_identifier(node) == tag;
}

bool asn_node_parent_is_hex(const asn_node* node, const char* identifier)
{
    return asn_node_is_hex(asn_node_parent(node), identifier);
}

bool asn_node_child_is_hex(const asn_node* node, const char* identifier)
{
    return asn_node_is_hex(asn_node_child(node), identifier);
}

bool asn_node_next_is_hex(const asn_node* node, const char* identifier)
{
    return asn_node_is_hex(asn_node_next(node), identifier);
}

bool asn_node_prev_is_hex(const asn_node* node, const char* identifier)
{
    return asn_node_is_hex(asn_node_prev(node), identifier);
}

const asn_node* asn_next_within(const asn_node* top, const asn_node* node)
{
    if (node->child != nullptr)
        return node->child;
    while (node != top && node->next == nullptr)
        node = node->parent;
    return node != top ? node->next : nullptr;
}

asn_node* asn_node_find(const asn_node* node, bool skip_chain, int index, uint32_t cls, uint32_t constructed,
                        uint32_t tag)
{
    for (const asn_node* top = node; top != nullptr; top = top->next)
        for (const asn_node* found = top; found != nullptr; found = asn_next_within(top, found)) {
            const bool counts = !(skip_chain && found == top);
            if (counts && asn_node_is(found, cls, constructed, tag) && index-- == 0)
                return const_cast<asn_node*>(found);
        }
    return nullptr;
}

asn_node* asn_node_find_hex(const asn_node* node, bool skip_chain, int index, const char* identifier)
{
    CBerTag tag;
    if (!ParseBerTag(identifier, &tag))
        return nullptr;
    return asn_node_find(node, skip_chain, index, tag.cls, tag.constructed, static_cast<uint32_t>(tag.number));
}

asn_node* asn_node_find_path(const asn_node* node, const char* path)
{
    if (path == nullptr)
        return nullptr;
    const std::string_view step(path, strcspn(path, "/"));
    CBerTag tag;
    if (!ParseBerTag(step, &tag))
        return nullptr;
    for (; node != nullptr; node = node->next) {
        if (!(asn_get_identifier(node) == tag))
            continue;
        if (path[step.size()] == '\0')
            return const_cast<asn_node*>(node);
        if (asn_node* found = asn_node_find_path(node->child, path + step.size() + 1))
            return found;
    }
    return nullptr;
}
