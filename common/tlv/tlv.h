/// A run of BER-TLV elements (ISO/IEC 7816-4), as the card takes and gives them.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/tlv/ber_codec.h"

class c_tlv;

/// What an element is built from: a byte, a number in its smallest form, hex text, or the elements of a container.
class c_tlv_value
{
public:
    c_tlv_value(uint64_t length, const void* value);
    c_tlv_value(uint8_t value);
    c_tlv_value(int32_t value);
    c_tlv_value(const char* hex_text);
    c_tlv_value(const c_tlv& value);

    bool is_valid() const { return m_valid; }
    CByteRun get_run() const { return m_run; }

private:
    bool m_valid = true;
    uint8_t m_number[4];
    CByteBlock m_bytes; // of the hex text
    CByteRun m_run = {nullptr, 0};
};

/// Everything taken from outside is checked first, so the contents are always whole elements. A tag is given by its
/// class and constructed bits in place and its number, or as hex text ("7F49"); a path joins such texts by "/".
/// Wipes what it frees.
class c_tlv
{
public:
    c_tlv() = default;
    c_tlv(const c_tlv& other) { assign(other); }
    c_tlv(const void* data, uint64_t length, int copy) { set_data(data, length, copy); }
    c_tlv(const c_tlv& first, const c_tlv& second);
    virtual ~c_tlv() = default;
    c_tlv& operator=(const c_tlv& other)
    {
        assign(other);
        return *this;
    }
    c_tlv& operator+=(const c_tlv& other)
    {
        append(other);
        return *this;
    }

    // One element; see set_item.
    c_tlv(uint32_t cls, uint32_t constructed, uint64_t number, const c_tlv_value& value)
    {
        set_item(cls, constructed, number, value);
    }
    c_tlv(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t length, const void* value)
    {
        set_item(cls, constructed, number, length, value);
    }
    c_tlv(const char* tag, const c_tlv_value& value) { set_item(tag, value); }
    c_tlv(const char* tag, uint64_t length, const void* value) { set_item(tag, length, value); }

    /// Copies when `copy` is 1, else the caller keeps the bytes alive. An empty run is no valid one.
    bool set_data(const void* data, uint64_t length, int copy);
    bool assign(const c_tlv& other) { return set_data(other.get_data(), other.get_length(), 1); }
    bool append(const void* data, uint64_t length);
    bool append(const c_tlv& other) { return append(other.get_data(), other.get_length()); }
    void clear();
    const uint8_t* get_data() const { return m_bytes.GetData(); }
    uint64_t get_length() const { return m_bytes.GetLength(); }

    // Replace the contents by one element. They are empty after a failure, but for a malformed tag text.
    bool set_item(uint32_t cls, uint32_t constructed, uint64_t number, const c_tlv_value& value)
    {
        return set_element({cls, constructed, number}, value);
    }
    bool set_item(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t length, const void* value)
    {
        return set_element({cls, constructed, number}, {length, value});
    }
    bool set_item(const char* tag, const c_tlv_value& value);
    bool set_item(const char* tag, uint64_t length, const void* value) { return set_item(tag, {length, value}); }

    // Add one element at the end; the others stay on failure.
    bool append_item(uint32_t cls, uint32_t constructed, uint64_t number, const c_tlv_value& value)
    {
        return append_element({cls, constructed, number}, value);
    }
    bool append_item(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t length, const void* value)
    {
        return append_element({cls, constructed, number}, {length, value});
    }
    bool append_item(const char* tag, const c_tlv_value& value);
    bool append_item(const char* tag, uint64_t length, const void* value) { return append_item(tag, {length, value}); }

    // An OBJECT IDENTIFIER element from dotted text.
    bool set_oid(const char* text);
    bool append_oid(const char* text);

    // The index-th match in depth-first order, a constructed element before what it holds.
    const uint8_t* find_item(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length,
                             int index = 0) const;
    const uint8_t* find_item(const char* path, uint64_t* length, int index = 0) const;
    const uint8_t* find_value(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length,
                              int index = 0) const;
    /// Unlike the form by tag, null for an empty value.
    const uint8_t* find_value(const char* path, uint64_t* length, int index = 0) const;
    bool get_item(uint32_t cls, uint32_t constructed, uint64_t number, c_tlv& out, int index = 0) const;
    bool get_item(const char* path, c_tlv& out, int index = 0) const;
    /// Only a value that is itself made of elements.
    bool get_value(uint32_t cls, uint32_t constructed, uint64_t number, c_tlv& out, int index = 0) const;
    bool get_value(const char* path, c_tlv& out, int index = 0) const;
    /// Of the first element, when it has this tag.
    bool get_item_length(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length) const;
    bool get_item_length(const char* tag, uint64_t* length) const;
    static bool tag_matches(uint32_t cls, uint32_t constructed, uint64_t number, const char* tag);

    // Over the top-level elements: the bytes that follow the element, or -1.
    int64_t get_first_item(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                           const uint8_t** value);
    int64_t get_next_item(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                          const uint8_t** value);
    /// Over all primitive elements, however deep; begin with a counter of -1.
    const uint8_t* get_next_leaf(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                                 int* counter) const;

    // Without a buffer they return the size that would be written.
    static int decode_tag(const void* octets, uint64_t available, uint32_t* cls, uint32_t* constructed,
                          uint64_t* number);
    static int encode_tag(uint32_t cls, uint32_t constructed, uint64_t number, uint8_t* buffer);
    static int encode_tag_text(const char* tag, uint8_t* buffer);
    static int decode_length(const void* octets, uint64_t available, int32_t* length);
    static int encode_length(uint32_t length, uint8_t* buffer);
    static bool parse_tag_text(const char* tag, uint32_t* cls, uint32_t* constructed, uint64_t* number);
    static int hex_to_bytes(const char* hex_text, uint64_t length, uint8_t* buffer);
    static int int_size(int32_t value);
    static bool validate(const void* octets, uint64_t length);
    static int oid_text_to_der(const char* text, uint64_t length, uint8_t* buffer);
    static int oid_der_to_text(const void* octets, uint64_t length, char* buffer, uint64_t* size);

private:
    bool set_element(const CBerTag& tag, const c_tlv_value& value);
    bool append_element(const CBerTag& tag, const c_tlv_value& value);

    template <typename T, typename V>
    static void report(T* output, V value)
    {
        if (output != nullptr)
            *output = static_cast<T>(value);
    }

    CByteBlock m_bytes;
    uint64_t m_position = 0;
};
