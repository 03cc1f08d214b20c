/// Finding elements in a container, and walking over them.
#include "common/tlv/ber_walk.h"
#include "common/tlv/tlv.h"

namespace {

/// Two leading zeros of a longer text are filling; no text at all names the tag 0.
bool parse_tag(std::string_view text, CBerTag* tag)
{
    while (text.size() > 2 && text.substr(0, 2) == "00")
        text.remove_prefix(2);
    *tag = {};
    return text.empty() || ParseBerTag(text, tag);
}

bool find_tag(const uint8_t* octets, size_t size, const CBerTag& tag, int index, CBerElement* found)
{
    if (index < 0)
        return false;
    CBerWalk walk(octets, size);
    while (walk.Next(found))
        if (found->tag == tag && index-- == 0)
            return true;
    return false;
}

std::string_view skip_slashes(std::string_view path)
{
    while (!path.empty() && path.front() == '/')
        path.remove_prefix(1);
    return path;
}

/// Each step searches in the element of the step before, which is itself the first candidate; only the last step goes
/// by the index.
bool find_path(const c_tlv& tlv, const char* path, int index, CBerElement* found)
{
    if (path == nullptr)
        return false;
    found->octets = tlv.get_data();
    found->size = tlv.get_length();
    std::string_view rest = skip_slashes(path);
    if (rest.empty())
        return false;
    while (!rest.empty()) {
        const std::string_view step = rest.substr(0, rest.find('/'));
        rest = skip_slashes(rest.substr(step.size()));
        CBerTag tag;
        if (!parse_tag(step, &tag) || !find_tag(found->octets, found->size, tag, rest.empty() ? index : 0, found))
            return false;
    }
    return true;
}

/// The bytes may lie in the container that they go to.
bool store_copy(c_tlv& out, const uint8_t* data, uint64_t length)
{
    if (data != nullptr && out.set_data(data, length, 1))
        return true;
    out.clear();
    return false;
}

} // namespace

bool c_tlv::parse_tag_text(const char* tag, uint32_t* cls, uint32_t* constructed, uint64_t* number)
{
    CBerTag parsed;
    if (tag == nullptr || !parse_tag(tag, &parsed))
        return false;
    report(cls, parsed.cls);
    report(constructed, parsed.constructed);
    report(number, parsed.number);
    return true;
}

bool c_tlv::tag_matches(uint32_t cls, uint32_t constructed, uint64_t number, const char* tag)
{
    CBerTag parsed;
    return tag != nullptr && parse_tag(tag, &parsed) && parsed == CBerTag{cls, constructed, number};
}

const uint8_t* c_tlv::find_item(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length, int index) const
{
    if (index < 0)
        return nullptr;
    CBerElement found;
    const bool exists = find_tag(get_data(), get_length(), {cls, constructed, number}, index, &found);
    report(length, exists ? found.size : 0);
    return exists ? found.octets : nullptr;
}

const uint8_t* c_tlv::find_item(const char* path, uint64_t* length, int index) const
{
    CBerElement found;
    if (!find_path(*this, path, index, &found))
        return nullptr;
    report(length, found.size);
    return found.octets;
}

const uint8_t* c_tlv::find_value(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length, int index) const
{
    CBerElement found;
    if (!find_tag(get_data(), get_length(), {cls, constructed, number}, index, &found))
        return nullptr;
    report(length, found.length);
    return found.value;
}

const uint8_t* c_tlv::find_value(const char* path, uint64_t* length, int index) const
{
    CBerElement found;
    if (!find_path(*this, path, index, &found))
        return nullptr;
    report(length, found.length);
    return found.length > 0 ? found.value : nullptr;
}

bool c_tlv::get_item(uint32_t cls, uint32_t constructed, uint64_t number, c_tlv& out, int index) const
{
    uint64_t length = 0;
    const uint8_t* item = find_item(cls, constructed, number, &length, index);
    return store_copy(out, item, length);
}

bool c_tlv::get_item(const char* path, c_tlv& out, int index) const
{
    uint64_t length = 0;
    const uint8_t* item = find_item(path, &length, index);
    return store_copy(out, item, length);
}

bool c_tlv::get_value(uint32_t cls, uint32_t constructed, uint64_t number, c_tlv& out, int index) const
{
    uint64_t length = 0;
    const uint8_t* value = find_value(cls, constructed, number, &length, index);
    return store_copy(out, value, length);
}

bool c_tlv::get_value(const char* path, c_tlv& out, int index) const
{
    uint64_t length = 0;
    const uint8_t* value = find_value(path, &length, index);
    return store_copy(out, value, length);
}

bool c_tlv::get_item_length(uint32_t cls, uint32_t constructed, uint64_t number, uint64_t* length) const
{
    CBerElement first;
    if (!ReadBerElement(get_data(), get_length(), &first) || !(first.tag == CBerTag{cls, constructed, number}))
        return false;
    report(length, first.length);
    return true;
}

bool c_tlv::get_item_length(const char* tag, uint64_t* length) const
{
    CBerTag parsed;
    return tag != nullptr && parse_tag(tag, &parsed) &&
           get_item_length(parsed.cls, parsed.constructed, parsed.number, length);
}

int64_t c_tlv::get_first_item(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                              const uint8_t** value)
{
    m_position = 0;
    return get_next_item(cls, constructed, number, length, value);
}

int64_t c_tlv::get_next_item(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                             const uint8_t** value)
{
    if (length == nullptr || value == nullptr)
        return -1;
    *length = 0;
    *value = nullptr;
    CBerElement item;
    if (!ReadBerElement(get_data() + m_position, get_length() - m_position, &item))
        return -1;
    m_position += item.size;
    report(cls, item.tag.cls);
    report(constructed, item.tag.constructed);
    report(number, item.tag.number);
    *length = item.length;
    *value = item.value;
    return static_cast<int64_t>(get_length() - m_position);
}

const uint8_t* c_tlv::get_next_leaf(uint32_t* cls, uint32_t* constructed, uint64_t* number, uint64_t* length,
                                    int* counter) const
{
    if (cls == nullptr || constructed == nullptr || number == nullptr || length == nullptr || counter == nullptr)
        return nullptr;
    int left = ++*counter;
    CBerWalk walk(get_data(), get_length());
    for (CBerElement item; walk.Next(&item);)
        if (item.tag.constructed == 0 && left-- == 0) {
            *cls = item.tag.cls;
            *constructed = item.tag.constructed;
            *number = item.tag.number;
            *length = item.length;
            return item.value;
        }
    return nullptr;
}
