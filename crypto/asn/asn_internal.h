/// What the sources of the DER tree share among themselves.
#pragma once

#include "common/tlv/ber_codec.h"
#include "crypto/asn/asn_node.h"

/// Content octets of a node, without value when there is no source. Null on lack of memory.
uint8_t* asn_new_content(const void* source, uint64_t length);
/// Gives a primitive node other content, which it then owns; the old content may have held a key and is wiped.
void asn_replace_content(asn_node* node, uint8_t* content, int32_t length);

/// Recomputes the lengths of this node and all around it after a change of its children.
void asn_update_lengths(asn_node* parent);

/// The node that follows inside top, children before siblings; null at the end. Needs no recursion.
const asn_node* asn_next_within(const asn_node* top, const asn_node* node);

/// The identifier as it is encoded.
inline CBerTag asn_get_identifier(const asn_node* node) { return {node->cls, node->constructed, node->tag}; }

/// Every codec takes a pointer and a length together or not at all.
inline bool asn_is_input(const void* input, uint64_t length) { return (input == nullptr) == (length == 0); }
/// The result of a decoder: reports the size of the value and writes it where it fits.
int asn_give_value(const void* value, uint64_t length, void* output, uint64_t* size);
