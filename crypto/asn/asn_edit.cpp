#include "crypto/asn/asn_internal.h"

namespace {

/// Takes the node out of its chain; the lengths around it are still those with it.
void Unlink(asn_node* node)
{
    if (node->prev != nullptr)
        node->prev->next = node->next;
    else if (node->parent != nullptr && node->parent->child == node)
        node->parent->child = node->next;
    if (node->next != nullptr)
        node->next->prev = node->prev;
    node->parent = node->prev = node->next = nullptr;
}

} // namespace

void asn_update_lengths(asn_node* parent)
{
    for (; parent != nullptr; parent = parent->parent)
        parent->length = asn_encode(parent->child, true);
}

int asn_node_insert(asn_node* target, asn_node* node, bool as_child, bool copy)
{
    if (target == nullptr || node == nullptr)
        return -1;
    if (copy && (node = asn_node_clone(node)) == nullptr)
        return -1;

    const bool inside = as_child && target->constructed != 0;
    node->parent = inside ? target : target->parent;
    node->prev = inside ? asn_node_last(target->child) : target;
    node->next = inside ? nullptr : target->next;

    if (node->prev != nullptr)
        node->prev->next = node;
    else
        target->child = node;
    if (node->next != nullptr)
        node->next->prev = node;

    asn_update_lengths(node->parent);
    return 1;
}

asn_node* asn_node_remove(asn_node* node, bool copy)
{
    if (node == nullptr)
        return nullptr;
    asn_node* result = copy ? asn_node_clone(node) : node;
    if (result == nullptr)
        return nullptr;

    if (copy)
        asn_node_delete(node);
    else {
        asn_node* parent = node->parent;
        Unlink(node);
        asn_update_lengths(parent);
    }
    return result;
}

int asn_node_delete(asn_node* node)
{
    if (node == nullptr)
        return -1;
    asn_free(asn_node_remove(node));
    return 1;
}

int asn_node_copy_content(asn_node* node, const asn_node* source)
{
    if (node == nullptr || source == nullptr || node->tag != source->tag || node->constructed != 0 ||
        source->constructed != 0)
        return -1;

    uint8_t* content = nullptr;
    if (source->length > 0 && (content = asn_new_content(source->content, source->length)) == nullptr)
        return -1;
    asn_replace_content(node, content, source->length);
    asn_update_lengths(node->parent);
    return node->length;
}
