/*
 * Turns the values of an object into one BER element and back, led by the schema table that its
 * class hands to the base. The setters and decode both store through set_bytes, which holds a
 * value to its row, so encode writes what it finds without testing it again. encode walks the
 * table, decode walks the data; what the table doesn't know is gathered on the way and kept only
 * by an environment.
 */
#include "ias/records/applet_object.h"

#include "common/bytes/byte_buffer.h"
#include "common/tlv/tlv.h"
#include "ias/records/object_schema.h"

namespace {

constexpr uint8_t kTagClass = 0xC0; // the parts of a tag of one byte; alone, the private class
constexpr uint8_t kConstructed = 0x20;
constexpr uint8_t kTagNumber = 0x1F;

using value_row = s_ias_value_row;

// A row has the value's number, its tag, its exact length (0 for any) and a name. encode follows
// the order of the rows, so moving one changes the encoded bytes.
constexpr value_row kPinValues[] = {
    {kObjectReference, 0x83, 1, "reference"},
    {kPinTriesLeft, 0x90, 1, "Try limit"},
    {kPinUsageCounter, 0x91, 1, "Usage counter"},
    {kPinUnblockingCounter, 0x92, 1, "Unblocking counter"},
    {kPinUnblockingMethod, 0x93, 1, "Unblocking method"},
    {1204, 0x94, 1, nullptr},
    {kPinLength, 0x95, 1, "Length"},
    {kPinChangedFlag, 0x96, 1, "Changed flag"},
    {kPolicyMaxTries, 0xC0, 1, "pin_policy_max_try_limit"},
    {kPolicyMinLength, 0xC1, 1, "pin_policy_min_length"},
    {kPolicyMaxLength, 0xC2, 1, "pin_policy_max_length"},
    {1303, 0xC3, 1, nullptr},
    {1304, 0xC4, 1, nullptr},
    {1305, 0xC5, 1, nullptr},
    {kPolicyComplexityRule1, 0xC6, 1, "pin_policy_complexity_rule_1"},
    {kPolicyComplexityRule2, 0xC7, 1, "pin_policy_complexity_rule_2"},
    {1308, 0xC8, 1, nullptr},
    {1309, 0xC9, 1, nullptr},
    {1310, 0xCA, 1, nullptr},
    {1311, 0xCB, 1, nullptr},
    {kPolicyMaxAdjacentChars, 0xCC, 1, "pin_policy_maximum_number_of_adjacent_chars"},
    {1313, 0xCD, 1, nullptr},
    {1314, 0xCE, 1, nullptr},
    {1315, 0xCF, 1, nullptr},
    {1316, 0xD0, 1, nullptr},
    {1317, 0xD1, 1, nullptr},
    {kPolicyLast, 0xD2, 1, nullptr},
};

// kAsTheyAre stands where a tag would be: the templates are whole elements already, and encode
// puts them in without a header around them.
constexpr value_row kEnvValues[] = {
    {kObjectReference, 0x83, 1, "environment"},
    {kEnvTemplates, kAsTheyAre, 0, "templates"},
};

constexpr value_row kAesValues[] = {
    {kObjectReference, 0x83, 1, "key id"},
    {kAesMacKey, 0xC0, 16, "MAC key"},
    {kAesEncryptionKey, 0xC1, 16, "encryption key"},
};

constexpr value_row kMs3Des3Values[] = {
    {kMs3Des3Key, 0xC0, 24, "ms-3des3"},
};

constexpr value_row kRsaValues[] = {
    {kObjectReference, 0x83, 1, "reference"}, {kKeyPurpose, 0x84, 2, "purpose"},  {kRsaModulus, 0xC0, 0, "rsa-n"},
    {kRsaPublicExponent, 0xC1, 0, "rsa-e"},   {kRsaPrime1, 0xC2, 0, "rsa-p"},     {kRsaPrime2, 0xC3, 0, "rsa-q"},
    {kRsaExponent1, 0xC4, 0, "rsa-dp"},       {kRsaExponent2, 0xC5, 0, "rsa-dq"}, {kRsaCoefficient, 0xC6, 0, "rsa-iq"},
    {kRsaBits, 0xC7, 2, "rsa-bits"},
};

constexpr value_row kEccValues[] = {
    {kObjectReference, 0x83, 1, "reference"},
    {kKeyPurpose, 0x84, 2, "purpose"},
    {kEccOid, 0xC0, 0, "ecc-oid"},
    {kEccP, 0xC1, 0, "ecc-p"},
    {kEccA, 0xC2, 0, "ecc-a"},
    {kEccB, 0xC3, 0, "ecc-b"},
    {kEccG, 0xC4, 0, "ecc-g"},
    {kEccOrder, 0xC5, 0, "ecc-r"},
    {kEccCofactor, 0xC6, 0, "ecc-f"},
    {kEccPrivateValue, 0xC7, 0, "ecc-d"},
    {kEccPublicPoint, 0xC8, 0, "ecc-Q"},
};

// Numbers from 31 on don't fit into the first byte of a tag, so a PIN object begins with FF 21 and
// an environment with FF 22.
constexpr s_ias_applet_schema kPin{{kTagClass, kConstructed, 0x21}, kPinValues};
constexpr s_ias_applet_schema kEnv{{kTagClass, kConstructed, 0x22}, kEnvValues};
constexpr s_ias_applet_schema kAes{{kTagClass, kConstructed, 0x23}, kAesValues};
constexpr s_ias_applet_schema kMs3Des3{{kTagClass, kConstructed, 0x24}, kMs3Des3Values};
constexpr s_ias_applet_schema kRsa{{kTagClass, kConstructed, 0x25}, kRsaValues};
constexpr s_ias_applet_schema kEcc{{kTagClass, kConstructed, 0x26}, kEccValues};

} // namespace

c_ias_applet_pin::c_ias_applet_pin() : c_ias_applet_object(kPin) {}
c_ias_applet_env::c_ias_applet_env() : c_ias_applet_object(kEnv) {}
c_ias_applet_key_aes::c_ias_applet_key_aes() : c_ias_applet_object(kAes) {}
c_ias_applet_key_ms_3des3::c_ias_applet_key_ms_3des3() : c_ias_applet_object(kMs3Des3) {}
c_ias_applet_key_rsa::c_ias_applet_key_rsa() : c_ias_applet_key(kRsa) {}
c_ias_applet_key_ecc::c_ias_applet_key_ecc() : c_ias_applet_key(kEcc) {}

bool c_ias_applet_object::copy_from(const c_ias_applet_object& other)
{
    // Each class has one schema object, so equal addresses mean the same class. A copy onto itself
    // succeeds and leaves the values alone.
    return &m_schema == &other.m_schema && (this == &other || m_values.Assign(&other.m_values));
}

bool c_ias_applet_object::set_byte(uint32_t id, uint8_t value) { return set_int(id, value); }

bool c_ias_applet_object::set_int(uint32_t id, uint32_t value)
{
    const value_row* row = m_schema.find(id);
    // An unknown number passes as one byte here, and set_bytes refuses it.
    const unsigned size = row == nullptr || row->size == 0 ? 1 : row->size;
    // The size is tested first, because for a key of 16 bytes the shift by 128 bits would be
    // undefined. In one byte, 0x100 is refused: shifted by 8 it leaves 1.
    if (size > 2 || value >> (8 * size) != 0)
        return false;
    const uint8_t bytes[] = {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
    // Takes the last bytes of the two: a purpose of 1301 goes as 05 15, while a 5 for one byte
    // skips the leading 00.
    return set_bytes(id, bytes + 2 - size, size);
}

bool c_ias_applet_object::set_bytes(uint32_t id, const void* data, uint64_t length)
{
    const value_row* row = m_schema.find(id);
    // Empty values are refused, so one that is present has at least one byte. Templates must be
    // well formed, since a broken one would spoil the element that encode puts them into.
    if (row == nullptr || data == nullptr || length == 0 || (row->size != 0 && row->size != length) ||
        (row->tag == kAsTheyAre && !c_tlv::validate(data, length)))
        return false;
    return m_values.SetBinary(id, data, length, row->name);
}

bool c_ias_applet_object::get_byte(uint32_t id, uint8_t* value) const
{
    const CAttribute* attribute = m_values.Find(id);
    // A longer value is refused rather than cut, and the caller's variable stays as it was.
    if (attribute == nullptr || attribute->GetSize() != 1 || value == nullptr)
        return false;
    *value = *attribute->GetValue();
    return true;
}

bool c_ias_applet_object::get_int(uint32_t id, uint32_t* value) const
{
    const CAttribute* attribute = m_values.Find(id);
    if (attribute == nullptr || attribute->GetSize() > sizeof *value || value == nullptr)
        return false;
    *value = 0;
    // High byte first: 05 15 gives 5, then 5 * 256 + 21 = 1301. With four bytes at most, nothing
    // is shifted out.
    for (uint64_t i = 0; i < attribute->GetSize(); ++i)
        *value = *value << 8 | attribute->GetValue()[i];
    return true;
}

bool c_ias_applet_object::get_bytes(uint32_t id, const uint8_t** data, uint64_t* length) const
{
    const CAttribute* attribute = m_values.Find(id);
    if (attribute == nullptr || data == nullptr || length == nullptr)
        return false;
    *data = attribute->GetValue();
    *length = attribute->GetSize();
    return true;
}

bool c_ias_applet_object::encode(CBuffer& out) const { return encode(out, {}); }

bool c_ias_applet_object::encode(CBuffer& out, std::initializer_list<uint32_t> ids) const
{
    c_tlv values;
    for (const value_row* row = m_schema.first; row != m_schema.last; ++row) {
        const CAttribute* value = m_values.Find(row->id);
        // An empty list stands for all values. A value that is named but not set is left out
        // without an error.
        if (value == nullptr || (ids.size() > 0 && std::find(ids.begin(), ids.end(), row->id) == ids.end()))
            continue;
        // The tag is taken apart again: 0x83 is class 0x80, not constructed, number 3. A PIN with
        // only the reference 0x11 becomes FF 21 03 83 01 11.
        const bool added = row->tag == kAsTheyAre
                               ? values.append(value->GetValue(), value->GetSize())
                               : values.append_item(row->tag & kTagClass, row->tag & kConstructed,
                                                    row->tag & kTagNumber, value->GetSize(), value->GetValue());
        if (!added)
            return false;
    }
    const c_tlv object(m_schema.tag.cls, m_schema.tag.constructed, m_schema.tag.number, values);
    return object.get_length() > 0 && out.Set(object.get_data(), object.get_length(), true);
}

bool c_ias_applet_object::decode(const void* data, uint64_t length)
{
    clear();
    CBerElement object;
    if (!ReadBerElement(data, length, &object) || object.size != length || !(object.tag == m_schema.tag))
        return false;
    // An element without contents is accepted and gives an empty object.
    if (object.length == 0 || decode_values(object.value, object.length))
        return true;
    // Some values may have been stored before decode_values came to the one that failed.
    clear();
    return false;
}

bool c_ias_applet_object::decode_values(const void* data, uint64_t length)
{
    c_tlv values;
    if (!values.set_data(data, length, 0))
        return false;
    c_tlv others;
    uint32_t cls = 0;
    uint32_t constructed = 0;
    uint64_t number = 0;
    uint64_t size = 0;
    const uint8_t* value = nullptr;
    // A result of 0 still comes with an item; only a negative one ends the walk.
    for (int64_t left = values.get_first_item(&cls, &constructed, &number, &size, &value); left >= 0;
         left = values.get_next_item(&cls, &constructed, &number, &size, &value)) {
        // Larger numbers take more than one tag byte and must not be folded into one: number 0x43
        // of class 0x80 would come out as 0xC3, which is the tag of another value.
        const uint64_t tag = number < kTagNumber ? cls | constructed | number : kAsTheyAre;
        const value_row* row =
            std::find_if(m_schema.first, m_schema.last, [tag](const value_row& r) { return r.tag == tag; });
        // In an environment kAsTheyAre finds the row of the templates, elsewhere none; both lead
        // to the others. A known tag that comes twice, is empty or has the wrong length fails the
        // whole object.
        if (row == m_schema.last || row->tag == kAsTheyAre) {
            if (!others.append_item(cls, constructed, number, size, value))
                return false;
        } else if (has(row->id) || !set_bytes(row->id, value, size)) {
            return false;
        }
    }
    // Only the schema of environments has kEnvTemplates. There a template such as A4 is kept, in
    // the order of arrival; the other classes drop it.
    return others.get_length() == 0 || m_schema.find(kEnvTemplates) == nullptr ||
           set_bytes(kEnvTemplates, others.get_data(), others.get_length());
}
