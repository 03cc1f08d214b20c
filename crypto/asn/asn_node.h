/// DER data as a tree of nodes: parse it, walk it, test it, build and change it, and write it back.
///
/// Functions return a count of bytes, or 1, and -1 on failure; those that return a node return null. What writes bytes
/// returns the size it needs when the output is null. A null node is no error to pass: it fails, or answers no.
/// An identifier is given in parts, as a node holds them, or as hex text of its first octets: "30", "A0", "BF8101".
#pragma once

#include "crypto/asn/asn_codecs.h"
#include "crypto/asn/asn_release.h"

#include <cstdint>
#include <memory>

/// One element. Change a tree only through the functions below: they keep the lengths of the enclosing nodes right.
struct asn_node
{
    uint32_t cls = 0;         // the class bits in place: 0x00, 0x40, 0x80 or 0xC0
    uint32_t constructed = 0; // 0x20 or 0
    uint32_t tag = 0;
    int32_t length = 0;         // of the content octets; for a constructed node the DER size of its children
    uint8_t* content = nullptr; // primitive nodes only
    asn_node* child = nullptr;  // constructed nodes only: the first one
    asn_node* next = nullptr;
    asn_node* prev = nullptr;
    asn_node* parent = nullptr;
};

// --- creation and release

asn_node* asn_node_new(uint32_t cls, uint32_t constructed, uint32_t tag, const void* content = nullptr,
                       uint64_t length = 0);
asn_node* asn_node_new_hex(const char* identifier, const void* content = nullptr, uint64_t length = 0);
/// A primitive node with an encoded value; without an encoder the usual one of the tag number.
asn_node* asn_node_new_value(uint32_t cls, uint32_t tag, const void* input, uint64_t length,
                             asn_encoder encoder = nullptr);
asn_node* asn_node_new_value_hex(const char* identifier, const void* input, uint64_t length,
                                 asn_encoder encoder = nullptr);
/// The node with all that it holds, but without its siblings.
asn_node* asn_node_clone(const asn_node* node);
/// Frees the node, all that it holds, and every node after it in its chain. Returns null.
asn_node* asn_free(asn_node* node);

/// Owns a chain of nodes that stands in no other tree.
using asn_node_ptr = std::unique_ptr<asn_node, asn_release<asn_free>>;

// --- parsing and encoding

/// One node for each element of the input, in a chain. Null when any part of the input is malformed.
asn_node* asn_parse(const void* data, uint64_t length, asn_node* parent = nullptr);
asn_node* asn_parse_file(const char* path);
/// Of this node, or of it and every node after it in its chain.
int asn_encode(const asn_node* node, bool with_siblings = false, uint8_t* output = nullptr);
/// Writes the node and every node after it; 0 on failure.
int asn_encode_file(const asn_node* node, const char* path);

// --- content

/// The decoded value; without a decoder by the usual one of the tag number. 0 for a node without content.
int asn_node_get_value(const asn_node* node, void* output = nullptr, asn_decoder decoder = nullptr);
int asn_node_get_content(const asn_node* node, uint8_t* output = nullptr);
/// Replaces the content by that of a node with the same tag number.
int asn_node_copy_content(asn_node* node, const asn_node* source);
/// The content as UTF-8 with a terminating zero; returns the length of the text, and without an output what to
/// allocate.
int asn_node_get_text(const asn_node* node, char* output = nullptr);

// --- walking

asn_node* asn_node_parent(const asn_node* node);
asn_node* asn_node_child(const asn_node* node);
asn_node* asn_node_next(const asn_node* node);
asn_node* asn_node_prev(const asn_node* node);
asn_node* asn_node_first(const asn_node* node);
asn_node* asn_node_last(const asn_node* node);

// --- tests by identifier

bool asn_node_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag);
bool asn_node_parent_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag);
bool asn_node_child_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag);
bool asn_node_next_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag);
bool asn_node_prev_is(const asn_node* node, uint32_t cls, uint32_t constructed, uint32_t tag);
bool asn_node_is_hex(const asn_node* node, const char* identifier);
bool asn_node_parent_is_hex(const asn_node* node, const char* identifier);
bool asn_node_child_is_hex(const asn_node* node, const char* identifier);
bool asn_node_next_is_hex(const asn_node* node, const char* identifier);
bool asn_node_prev_is_hex(const asn_node* node, const char* identifier);

// --- search and comparison

/// The index-th match among the node, the nodes after it and all that they hold, children before siblings.
/// With skip_chain the chain itself does not count, only what its members hold.
asn_node* asn_node_find(const asn_node* node, bool skip_chain, int index, uint32_t cls, uint32_t constructed,
                        uint32_t tag);
asn_node* asn_node_find_hex(const asn_node* node, bool skip_chain, int index, const char* identifier);
/// Follows hex identifiers separated by "/", such as "30/A0/02": the first names the node or one after it, each further
/// one a child of the one before. Where several nodes have the identifier, the first one that leads on is taken.
asn_node* asn_node_find_path(const asn_node* node, const char* path);
/// Orders two nodes by their DER: the shorter first, equal sizes by their bytes.
int asn_node_compare(const asn_node* a, const asn_node* b);
/// How many nodes of the chain have the same DER as the node.
int asn_node_count_equal(const asn_node* chain, const asn_node* node);

// --- changes

/// Links the node as the last child of a constructed target, or else right after the target. Without copy the tree
/// owns the node from then on, but not when the call fails.
int asn_node_insert(asn_node* target, asn_node* node, bool as_child = true, bool copy = false);
/// Takes the node out of its tree; the caller owns the result. With copy the result is a copy and the node is freed.
asn_node* asn_node_remove(asn_node* node, bool copy = false);
/// Takes the node out of its tree and frees it with all that it holds.
int asn_node_delete(asn_node* node);
