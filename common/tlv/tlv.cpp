/*
 * Builds and checks containers that hold BER elements one after another. A c_tlv_value presents a
 * number, hex text, raw memory or another container as one run of bytes, and append_element puts
 * the tag and length before it. Raw data must pass validate before it is stored, and the set
 * functions move the position back to the start while the append functions leave it.
 */
#include "common/tlv/tlv.h"

#include "common/bytes/hex_text.h"
#include "common/tlv/ber_walk.h"

#include <cstring>

// Pointer and length must agree: null with zero, or memory with a length. The run refers to the
// caller's memory, which must outlive its use.
c_tlv_value::c_tlv_value(uint64_t length, const void* value)
    : m_valid((value == nullptr) == (length == 0)), m_run{value, length}
{}

c_tlv_value::c_tlv_value(uint8_t value) : m_number{value}, m_run{m_number, 1} {}

c_tlv_value::c_tlv_value(int32_t value) : m_run{m_number, EncodeBerInt(value, m_number)} {}

c_tlv_value::c_tlv_value(const char* hex_text)
{
    if (hex_text == nullptr)
        return;
    const size_t length = strlen(hex_text);
    // The first call has no output and only measures; the second fills the buffer. Text that
    // yields no bytes makes the value invalid.
    const int64_t size = HexToBytes(hex_text, length, nullptr, 0);
    m_valid = size > 0 && m_bytes.Resize(static_cast<uint64_t>(size));
    if (m_valid)
        HexToBytes(hex_text, length, m_bytes.GetData(), m_bytes.GetLength());
    m_run = {m_bytes.GetData(), m_bytes.GetLength()};
}

c_tlv_value::c_tlv_value(const c_tlv& value) : m_run{value.get_data(), value.get_length()} {}

c_tlv::c_tlv(const c_tlv& first, const c_tlv& second)
{
    // If either part fails, the result is empty rather than half filled.
    if (!append(first) || !append(second))
        clear();
}

void c_tlv::clear()
{
    m_bytes.Clear();
    m_position = 0;
}

bool c_tlv::set_data(const void* data, uint64_t length, int copy)
{
    // Refused data leaves the container as it was, while a failure to store it empties the
    // container.
    if (!validate(data, length))
        return false;
    m_position = 0;
    if (copy == 1 ? m_bytes.Assign({{data, length}}) : m_bytes.Borrow(data, length))
        return true;
    clear();
    return false;
}

bool c_tlv::append(const void* data, uint64_t length)
{
    // Appending nothing succeeds, although validate refuses an empty run.
    if (data == nullptr && length == 0)
        return true;
    return validate(data, length) && m_bytes.Append({{data, length}});
}

bool c_tlv::append_element(const CBerTag& tag, const c_tlv_value& value)
{
    const CByteRun run = value.get_run();
    // A longer value would read back as a negative length.
    if (!value.is_valid() || run.size > INT32_MAX)
        return false;
    // Sixteen octets are enough: at most 11 for a tag with a 64-bit number and 5 for the length.
    uint8_t header[16];
    size_t size = EncodeBerTag(tag, header);
    size += EncodeBerLength(static_cast<uint32_t>(run.size), header + size);
    return m_bytes.Append({{header, size}, run});
}

bool c_tlv::set_element(const CBerTag& tag, const c_tlv_value& value)
{
    c_tlv next; // the value may lie in this container
    const bool done = next.append_element(tag, value);
    // The old bytes live on in `next` until the return, after the value has been copied. A refused
    // value leaves this container empty.
    m_bytes.Swap(next.m_bytes);
    m_position = 0;
    return done;
}

bool c_tlv::set_item(const char* tag, const c_tlv_value& value)
{
    CBerTag parsed;
    // Tag text that can't be parsed stops here, before the present contents are touched.
    return parse_tag_text(tag, &parsed.cls, &parsed.constructed, &parsed.number) && set_element(parsed, value);
}

bool c_tlv::append_item(const char* tag, const c_tlv_value& value)
{
    CBerTag parsed;
    return parse_tag_text(tag, &parsed.cls, &parsed.constructed, &parsed.number) && append_element(parsed, value);
}

bool c_tlv::validate(const void* octets, uint64_t length)
{
    if (octets == nullptr || length == 0 || length > INT32_MAX)
        return false;
    CBerWalk walk(octets, length);
    // The flag is tested after each element, so the check ends early at a flaw instead of walking
    // the rest.
    for (CBerElement element; walk.Next(&element) && walk.IsWellFormed();)
        ;
    return walk.IsWellFormed();
}
