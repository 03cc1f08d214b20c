/*
 * Checks a data object from the card against the tag of its class, keeps it whole, and points
 * callers to single items in it. The base class searches by tag path; the CPLC is a row of fields
 * without tags, so its items are found by counting bytes.
 */
#include "ias/records/card_data.h"

#include <cstring>

namespace {

struct item_row
{
    uint32_t item;
    const char* path;
};

// One table serves all classes: a path starts with the outer tag, so an object doesn't find
// another's items.
constexpr item_row kItems[] = {
    {kAppletLabel, "7F30/C0"}, {kAppletVersion, "7F30/C1"}, {kEepromFree, "DF35"},
    {kSessionPin, "DF36"},     {kPinPolicyError, "DF37"},
};

constexpr uint8_t kCplcHeader[] = {0x9F, 0x7F, 0x2A};
constexpr uint64_t kCplcLength = 45;
constexpr uint8_t kCplcFields[] = {2, 2, 2, 2, 2, 2, 4, 2, 2, 2, 2, 2, 2, 2, 4, 2, 2, 4};
// Behind 3 bytes of header and five fields of 2. Fields 6 to 8 have 2 + 4 + 2 = 8 bytes.
constexpr uint64_t kCplcSerialOffset = 13; // when the chip was made, its number, its batch

} // namespace

bool c_ias_data::decode(const void* data, uint64_t length)
{
    CBerElement element;
    m_element.clear();
    return ReadBerElement(data, length, &element) && element.size == length && length > 2 &&
           (element.octets[0] << 8 | element.octets[1]) == m_tag && m_element.set_data(data, length, 1);
}

bool c_ias_data::get_item(uint32_t item, const uint8_t** data, uint64_t* length) const
{
    for (const item_row& row : kItems)
        if (row.item == item) {
            uint64_t size = 0;
            const uint8_t* value = m_element.find_value(row.path, &size);
            return value != nullptr && report(value, size, data, length);
        }
    return false;
}

bool c_ias_data_cplc::decode(const void* data, uint64_t length)
{
    // The length goes first, so that memcmp has its three bytes.
    if (length == kCplcLength && memcmp(data, kCplcHeader, sizeof kCplcHeader) == 0)
        return c_ias_data::decode(data, length);
    m_element.clear();
    return false;
}

bool c_ias_data_cplc::get_item(uint32_t item, const uint8_t** data, uint64_t* length) const
{
    const uint8_t* bytes = m_element.get_data();
    if (bytes == nullptr || item > kCplcSerial)
        return false;
    if (item == kCplcAll)
        return report(bytes, kCplcLength, data, length);
    if (item == kCplcSerial)
        return report(bytes + kCplcSerialOffset, kCplcSerialLength, data, length);
    const uint8_t* field = bytes + sizeof kCplcHeader;
    // Field 7 starts at 3 + 6 * 2 = 15. The last one ends at 45, the length that decode insists
    // on.
    for (uint32_t before = 1; before < item; ++before)
        field += kCplcFields[before - 1];
    return report(field, kCplcFields[item - 1], data, length);
}
