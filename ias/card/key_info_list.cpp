#include "ias/card/key_info_list.h"

#include "common/bytes/byte_buffer.h"

#include <algorithm>

namespace {

constexpr uint8_t kLastVersion = 2;
constexpr size_t kAttributesOfVersion1 = 4;

/// The smallest key that comes into places for keys of this size, where there are no others.
uint32_t get_smallest_remapped(uint8_t kind, uint8_t usage, uint32_t bits)
{
    if (kind == kKeyKindEcc)
        return std::min(bits, 256u);
    return std::min(bits, bits == 2048 || usage & kKeyMaySign ? 2048u : 1024u);
}

bool is_kind(uint8_t code) { return code == 16 || code == 32 || code == 64; }

} // namespace

c_ias_key_info::c_ias_key_info(const uint8_t* attributes, size_t count) : m_count(std::min(count, kMaxAttributes))
{
    std::copy_n(attributes, m_count, m_attributes);
}

bool c_ias_key_info::get_byte(int attribute, uint8_t* value) const
{
    if (attribute < 1 || attribute > static_cast<int>(m_count))
        return false;
    *value = m_attributes[attribute - 1];
    return true;
}

bool c_ias_key_info::is_signature_key() const
{
    uint8_t usage = 0;
    get_byte(kKeyUsage, &usage);
    constexpr uint8_t kTold = kKeyMaySign | kKeyMayDecipher | kKeyMayBeGenerated | kKeyMayBeImported;
    return (usage & kTold) == (kKeyMaySign | kKeyMayBeGenerated) || (usage & kKeyNonRepudiation) != 0;
}

bool c_ias_key_info_list::decode(const CBuffer& content)
{
    m_version = 0;
    m_entries.clear();
    const uint8_t* bytes = content.GetData();
    const uint64_t length = content.GetLength();
    if (length == 0 || bytes[0] == 0 || bytes[0] > kLastVersion)
        return false;
    const size_t size = bytes[0] == 1 ? kAttributesOfVersion1 : c_ias_key_info::kMaxAttributes;
    if ((length - 1) % size != 0)
        return false;
    for (const uint8_t* entry = bytes + 1; entry < bytes + length; entry += size)
        m_entries.emplace_back(entry, size);
    m_version = bytes[0];
    return true;
}

const c_ias_key_info* c_ias_key_info_list::get_at(uint32_t position) const
{
    return position < m_entries.size() ? &m_entries[position] : nullptr;
}

const c_ias_key_info* c_ias_key_info_list::next(int& cursor) const { return get_at(++cursor); }

const c_ias_key_info* c_ias_key_info_list::find_by_key_reference(uint8_t reference) const
{
    for (const c_ias_key_info& entry : m_entries) {
        uint8_t own = 0;
        if (entry.get_byte(kKeyReference, &own) && own == reference)
            return &entry;
    }
    return nullptr;
}

const c_ias_key_info* c_ias_key_info_list::find_by_algorithm(int& cursor, uint8_t code) const
{
    return find_by_algorithm_and_usage(cursor, code, 0);
}

const c_ias_key_info* c_ias_key_info_list::find_by_algorithm_and_usage(int& cursor, uint8_t code, uint8_t usage) const
{
    while (const c_ias_key_info* entry = next(cursor)) {
        uint8_t own_code = 0;
        uint8_t own_usage = 0;
        entry->get_byte(kKeyAlgorithm, &own_code);
        entry->get_byte(kKeyUsage, &own_usage);
        if ((is_kind(code) ? (own_code & code) != 0 : own_code == code) && (own_usage & usage) == usage)
            return entry;
    }
    return nullptr;
}

void c_ias_key_info_list::key_sizes(uint8_t kind, uint8_t usage, uint32_t* smallest, uint32_t* largest) const
{
    *smallest = *largest = 0;
    int cursor = -1;
    while (const c_ias_key_info* entry = find_by_algorithm_and_usage(cursor, kind, usage)) {
        uint8_t algorithm = 0;
        entry->get_byte(kKeyAlgorithm, &algorithm);
        const uint32_t bits = key_kind_by_algorithm(algorithm).bits;
        *largest = std::max(*largest, bits);
        if (bits != 0 && (*smallest == 0 || bits < *smallest))
            *smallest = bits;
    }
    if (*smallest == *largest)
        *smallest = get_smallest_remapped(kind, usage, *largest);
}
