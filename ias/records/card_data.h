/// What the card tells about itself: data objects that GET DATA reads whole.
#pragma once

#include "common/tlv/tlv.h"

enum e_ias_data_item : uint32_t
{
    kCplcAll = 0, // with its tag and length; 1 to 18 are the fields in order
    kCplcSerial = 19,
    kAppletLabel = 21,
    kAppletVersion = 22,  // text: "4.4.1"
    kEepromFree = 51,     // in its first two bytes, big-endian
    kSessionPin = 61,     // its reference
    kPinPolicyError = 71, // first byte
};

constexpr uint64_t kCplcSerialLength = 8;

class c_ias_data
{
public:
    virtual ~c_ias_data() = default;

    uint16_t get_tag() const { return m_tag; }
    /// Takes the element with its tag. After a failure the object is empty.
    virtual bool decode(const void* data, uint64_t length);
    /// Points into the object. False when the item is absent.
    virtual bool get_item(uint32_t item, const uint8_t** data, uint64_t* length) const;

protected:
    explicit c_ias_data(uint16_t tag) : m_tag(tag) {}

    static bool report(const uint8_t* value, uint64_t size, const uint8_t** data, uint64_t* length)
    {
        *data = value;
        *length = size;
        return true;
    }

    c_tlv m_element;

private:
    const uint16_t m_tag;
};

/// The life cycle of the chip: who made it, when, and its serial number.
class c_ias_data_cplc : public c_ias_data
{
public:
    c_ias_data_cplc() : c_ias_data(0x9F7F) {}
    bool decode(const void* data, uint64_t length) override;
    bool get_item(uint32_t item, const uint8_t** data, uint64_t* length) const override;
};

class c_ias_data_sw_version : public c_ias_data
{
public:
    c_ias_data_sw_version() : c_ias_data(0x7F30) {}
};

class c_ias_data_eeprom_info : public c_ias_data
{
public:
    c_ias_data_eeprom_info() : c_ias_data(0xDF35) {}
};

class c_ias_data_additional_parameters : public c_ias_data
{
public:
    c_ias_data_additional_parameters() : c_ias_data(0xDF36) {}
};

/// Why the card has refused a new PIN.
class c_ias_data_pin_policy_error : public c_ias_data
{
public:
    c_ias_data_pin_policy_error() : c_ias_data(0xDF37) {}
};
