#include "crypto/asn/asn_node.h"

#include "common/bytes/secure_bytes.h"
#include "crypto/asn/asn_internal.h"

#include <climits>
#include <cstring>
#include <new>

uint8_t* asn_new_content(const void* source, uint64_t length)
{
    auto* content = new (std::nothrow) uint8_t[length];
    if (content != nullptr && source != nullptr)
        memcpy(content, source, length);
    return content;
}

void asn_replace_content(asn_node* node, uint8_t* content, int32_t length)
{
    SecureWipe(node->content, node->content != nullptr ? node->length : 0);
    delete[] node->content;
    node->content = content;
    node->length = length;
}

asn_node* asn_node_new(uint32_t cls, uint32_t constructed, uint32_t tag, const void* content, uint64_t length)
{
    const bool has_content = content != nullptr && length != 0;
    if (has_content && (constructed != 0 || length > INT_MAX))
        return nullptr;

    asn_node_ptr node(new (std::nothrow) asn_node{cls, constructed, tag});
    if (node && has_content) {
        uint8_t* copy = asn_new_content(content, length);
        if (copy == nullptr)
            return nullptr;
        asn_replace_content(node.get(), copy, static_cast<int32_t>(length));
    }
    return node.release();
}

asn_node* asn_node_new_hex(const char* identifier, const void* content, uint64_t length)
{
    CBerTag tag;
    if (!ParseBerTag(identifier, &tag))
        return nullptr;
    return asn_node_new(tag.cls, tag.constructed, static_cast<uint32_t>(tag.number), content, length);
}

asn_node* asn_node_clone(const asn_node* node)
{
    if (node == nullptr)
        return nullptr;
    asn_node_ptr copy(asn_node_new(node->cls, node->constructed, node->tag, node->content, node->length));
    if (!copy)
        return nullptr;

    copy->length = node->length;
    asn_node* last = nullptr;
    for (const asn_node* child = node->child; child != nullptr; child = child->next) {
        asn_node* child_copy = asn_node_clone(child);
        if (child_copy == nullptr)
            return nullptr;
        child_copy->parent = copy.get();
        child_copy->prev = last;
        (last != nullptr ? last->next : copy->child) = child_copy;
        last = child_copy;
    }
    return copy.release();
}

asn_node* asn_free(asn_node* node)
{
    while (node != nullptr) {
        // What the node holds comes next in line, so that no depth is too much for the stack.
        if (node->child != nullptr) {
            asn_node_last(node->child)->next = node->next;
            node->next = node->child;
        }
        asn_node* next = node->next;
        asn_replace_content(node, nullptr, 0);
        delete node;
        node = next;
    }
    return nullptr;
}

asn_node* asn_node_parent(const asn_node* node) { return node != nullptr ? node->parent : nullptr; }

asn_node* asn_node_child(const asn_node* node) { return node != nullptr ? node->child : nullptr; }

asn_node* asn_node_next(const asn_node* node) { return node != nullptr ? node->next : nullptr; }

asn_node* asn_node_prev(const asn_node* node) { return node != nullptr ? node->prev : nullptr; }

asn_node* asn_node_first(const asn_node* node)
{
    while (node != nullptr && node->prev != nullptr)
        node = node->prev;
    return const_cast<asn_node*>(node);
}

asn_node* asn_node_last(const asn_node* node)
{
    while (node != nullptr && node->next != nullptr)
        node = node->next;
    return const_cast<asn_node*>(node);
}
