#include "crypto/asn/asn_internal.h"

#include <cstring>

asn_node* asn_node_new_value(uint32_t cls, uint32_t tag, const void* input, uint64_t length, asn_encoder encoder)
{
    if (encoder == nullptr) {
        const asn_codec* codec = asn_find_codec(tag);
        if (codec == nullptr)
            return nullptr;
        encoder = codec->encode;
    }
    const int size = encoder(input, length, nullptr);
    if (size < 0)
        return nullptr;

    asn_node_ptr node(asn_node_new(cls, 0, tag));
    if (!node || size == 0)
        return node.release();
    uint8_t* content = asn_new_content(nullptr, static_cast<uint64_t>(size));
    if (content == nullptr)
        return nullptr;
    // A text encoder asks for a terminator's room too, which is no content.
    const int written = encoder(input, length, content);
    asn_replace_content(node.get(), content, written > 0 ? written : 0);
    return written > 0 ? node.release() : nullptr;
}

asn_node* asn_node_new_value_hex(const char* identifier, const void* input, uint64_t length, asn_encoder encoder)
{
    CBerTag tag;
    if (!ParseBerTag(identifier, &tag) || tag.constructed != 0)
        return nullptr;
    return asn_node_new_value(tag.cls, static_cast<uint32_t>(tag.number), input, length, encoder);
}

int asn_node_get_value(const asn_node* node, void* output, asn_decoder decoder)
{
    if (node == nullptr || node->constructed != 0)
        return -1;
    if (node->length == 0)
        return 0;
    if (decoder == nullptr) {
        const asn_codec* codec = asn_find_codec(node->tag);
        if (codec == nullptr)
            return -1;
        decoder = codec->decode;
    }

    const auto length = static_cast<uint64_t>(node->length);
    uint64_t size = 0;
    if (decoder(node->content, length, nullptr, &size) < 0)
        return -1;
    if (output != nullptr && decoder(node->content, length, output, &size) < 0)
        return -1;
    return static_cast<int>(size);
}

int asn_node_get_content(const asn_node* node, uint8_t* output)
{
    if (node == nullptr || node->constructed != 0)
        return -1;
    if (output != nullptr && node->length > 0)
        memcpy(output, node->content, static_cast<size_t>(node->length));
    return node->length;
}
