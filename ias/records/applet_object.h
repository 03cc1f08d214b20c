/// The objects that the applet keeps for PINs, environments and keys, in the form in which they travel: host and card
/// read and write them with the same codec.
#pragma once

#include "common/attributes/attribute_store.h"

#include <cstdint>
#include <initializer_list>

class CBuffer;

/// The values of the objects, by number.
enum e_ias_applet_value : uint32_t
{
    kObjectReference = 1000, // of the PIN, environment or key
    kKeyPurpose = 1100,

    kPinTriesLeft = 1200,
    kPinUsageCounter = 1201,
    kPinUnblockingCounter = 1202,
    kPinUnblockingMethod = 1203,
    kPinLength = 1205,
    kPinChangedFlag = 1206,

    // 0xFF in a rule means that it is not set.
    kPolicyMaxTries = 1300,
    kPolicyMinLength = 1301,
    kPolicyMaxLength = 1302,
    kPolicyComplexityRule1 = 1306,
    kPolicyComplexityRule2 = 1307,
    kPolicyMaxAdjacentChars = 1312,
    kPolicyLast = 1318,

    kRsaModulus = 1400,
    kRsaPublicExponent = 1401,
    kRsaPrime1 = 1402,
    kRsaPrime2 = 1403,
    kRsaExponent1 = 1404,
    kRsaExponent2 = 1405,
    kRsaCoefficient = 1406,
    kRsaBits = 1407, // to resize a key slot

    kEccOid = 1500, // dotted text
    kEccP = 1501,
    kEccA = 1502,
    kEccB = 1503,
    kEccG = 1504, // points are 04 X Y
    kEccOrder = 1505,
    kEccCofactor = 1506,
    kEccPrivateValue = 1507,
    kEccPublicPoint = 1508,

    kEnvTemplates = 1600, // control reference templates, one after the other

    kAesMacKey = 1700,
    kAesEncryptionKey = 1701,
    kMs3Des3Key = 1800,
};

/// The purpose of every signature and exchange key.
constexpr uint16_t kPurposeSignatureKey = 1301;

struct s_ias_applet_schema;

/// Typed values by number; which ones, and how long they are, is its class's schema. What is outside is refused.
class c_ias_applet_object
{
public:
    virtual ~c_ias_applet_object() = default;

    void clear() { m_values.RemoveAll(); }
    /// Only from an object of the same class.
    bool copy_from(const c_ias_applet_object& other);

    bool set_byte(uint32_t id, uint8_t value);
    bool set_int(uint32_t id, uint32_t value);
    bool set_bytes(uint32_t id, const void* data, uint64_t length);

    bool get_byte(uint32_t id, uint8_t* value) const;
    bool get_int(uint32_t id, uint32_t* value) const;
    /// Points into the object, until it changes.
    bool get_bytes(uint32_t id, const uint8_t** data, uint64_t* length) const;
    bool has(uint32_t id) const { return m_values.Find(id) != nullptr; }

    /// Replaces the contents of `out` by the element with every value that is set.
    bool encode(CBuffer& out) const;
    /// Only with those named; the reference alone asks for an object.
    bool encode(CBuffer& out, std::initializer_list<uint32_t> ids) const;
    /// Takes exactly one element of this class. Values that the class doesn't know are passed over; after a failure
    /// the object is empty.
    bool decode(const void* data, uint64_t length);

protected:
    explicit c_ias_applet_object(const s_ias_applet_schema& schema) : m_schema(schema) {}
    c_ias_applet_object(const c_ias_applet_object&) = default;
    c_ias_applet_object& operator=(const c_ias_applet_object&) = delete; // copy_from reports failure

private:
    bool decode_values(const void* data, uint64_t length);

    const s_ias_applet_schema& m_schema;
    CAttributeStore m_values; // in the form in which they travel
};

class c_ias_applet_pin : public c_ias_applet_object
{
public:
    c_ias_applet_pin();
};

/// A security environment.
class c_ias_applet_env : public c_ias_applet_object
{
public:
    c_ias_applet_env();
};

/// The two keys of a mutual authentication.
class c_ias_applet_key_aes : public c_ias_applet_object
{
public:
    c_ias_applet_key_aes();
};

/// The administrator's key.
class c_ias_applet_key_ms_3des3 : public c_ias_applet_object
{
public:
    c_ias_applet_key_ms_3des3();
};

/// A key pair.
class c_ias_applet_key : public c_ias_applet_object
{
protected:
    using c_ias_applet_object::c_ias_applet_object;
};

class c_ias_applet_key_rsa : public c_ias_applet_key
{
public:
    c_ias_applet_key_rsa();
};

class c_ias_applet_key_ecc : public c_ias_applet_key
{
public:
    c_ias_applet_key_ecc();
};
