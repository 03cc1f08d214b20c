/// Helps to read and build DER structures whose layout is fixed.
#pragma once

#include "common/tlv/ber_codec.h"
#include "crypto/asn/asn_node.h"

#include <memory>
#include <new>

/// Takes the children of an element one by one, as a layout names them. Identifiers are single octets.
class CAsnReader
{
public:
    /// A null or primitive element has no children to take.
    explicit CAsnReader(const asn_node* element) : m_next(asn_node_child(element)) {}
    /// Nor has one with another identifier than this.
    CAsnReader(const asn_node* element, uint8_t identifier) : m_next(element)
    {
        m_next = Is(identifier) ? asn_node_child(element) : nullptr;
    }

    /// The next child; null, and it stays in line, when it has another identifier.
    const asn_node* Take(uint8_t identifier) { return Is(identifier) ? TakeAny() : nullptr; }
    /// Null at the end.
    const asn_node* TakeAny()
    {
        const asn_node* taken = m_next;
        m_next = asn_node_next(taken);
        return taken;
    }
    bool Is(uint8_t identifier) const
    {
        return asn_node_is(m_next, identifier & 0xC0, identifier & 0x20, identifier & 0x1F);
    }
    bool IsAtEnd() const { return m_next == nullptr; }

private:
    const asn_node* m_next;
};

/// The element that is all of the input; null when it has another identifier or more follows.
asn_node_ptr asn_parse_single(const void* data, uint64_t length, const char* identifier);

/// Replaces the bytes by the element's decoded value; false without element or value.
template <typename Bytes>
bool asn_read_value(const asn_node* node, asn_decoder decoder, Bytes* value)
{
    const int size = asn_node_get_value(node, nullptr, decoder);
    if (size <= 0)
        return false;
    value->resize(static_cast<size_t>(size));
    return asn_node_get_value(node, value->data(), decoder) == size;
}

/// The dotted text of an OBJECT IDENTIFIER; false, and an empty text, for anything else.
bool asn_read_oid(const asn_node* node, char (&text)[kBerOidTextSize]);
bool asn_is_oid(const asn_node* node, const char* oid);

/// The encoded element; null on lack of memory.
std::unique_ptr<uint8_t[]> asn_make_der(const asn_node* node, uint64_t* size);
/// Writes the element as the stores do: the size says how much fits, and receives what is written or needed.
int asn_write_sized(const asn_node* node, uint8_t* output, uint64_t* size);

/// A new last child of a constructed element; null when there is no element or no memory.
asn_node* asn_add(asn_node* parent, const char* identifier);
asn_node* asn_add_value(asn_node* parent, const char* identifier, const void* input, uint64_t length,
                        asn_encoder encoder = nullptr);

/// A new record, when it can be filled. Lack of memory counts as bad input.
template <typename Record, typename Fill>
Record* asn_make_record(const Fill& fill)
{
    try {
        auto record = std::make_unique<Record>();
        return fill(*record) ? record.release() : nullptr;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
