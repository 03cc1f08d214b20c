#include "tests/card/ias_profile.h"

#include "tests/card/profile_fields.h"

namespace {

constexpr uint8_t kNone = kNoEnvironment;
constexpr uint8_t kAnyUse = kUsageSign | kUsageDecipher | kUsageGenerate | kUsageImport;

constexpr IasKeySlot kSlots[] = {
    {0x41, 0x13, kAnyUse, 1, kNone},    {0x42, 0x13, kAnyUse, 1, kNone},    {0x43, 0x13, kAnyUse, 1, kNone},
    {0x44, 0x13, kAnyUse, 1, kNone},    {0x45, 0x13, kSignatureOnly, 1, 5}, {0x46, 0x13, kSignatureOnly, 1, 5},
    {0x47, 0x11, kAnyUse, 1, kNone},    {0x48, 0x14, kAnyUse, 1, kNone},    {0x49, 0x15, kAnyUse, 1, kNone},
    {0x4A, 0x21, kAnyUse, 1, kNone},    {0x4B, 0x22, kAnyUse, 1, kNone},    {0x4C, 0x22, kAnyUse, 1, kNone},
    {0x4D, 0x23, kAnyUse, 1, kNone},    {0x4E, 0x24, kAnyUse, 1, kNone},    {0x4F, 0x25, kAnyUse, 1, kNone},
    {0x50, 0x22, kSignatureOnly, 1, 5},
};

constexpr size_t kSlotSize = 5; // in text, the fields of an IasKeySlot in their order

using Member = std::variant<IasEdition IasProfile::*, bool IasProfile::*, uint8_t IasProfile::*, uint16_t IasProfile::*,
                            Bytes IasProfile::*, std::string IasProfile::*, std::vector<IasKeySlot> IasProfile::*>;

const ProfileField<Member> kFields[] = {
    {"edition", &IasProfile::edition, true, "K, LX or KS: the module that the card is made for"},
    {"t0", &IasProfile::t0, true, "1: protocol T=0, not T=1"},
    {"layout", &IasProfile::layout, true, "signature PIN: 1 none, 2 without a PUK, 3 with one"},
    {"serial", &IasProfile::serial, true, "serial number, 8 bytes"},
    {"selectClearsPins", &IasProfile::selectClearsPins, true, "1: selecting the applet again forgets verified PINs"},
    {"longRsaGeneration", &IasProfile::longRsaGeneration, true, "1: generates RSA keys of 3072 and 4096 bits, too"},
    {"appletVersion", &IasProfile::appletVersion, true, "as the applet tells it: 4.4.0"},
    {"capacity", &IasProfile::capacity, true, "bytes for all files, up to FFFF"},
    {"keySlots", &IasProfile::keySlots, true, "5 bytes each: reference, algorithm, usage, two environments"},
    {"wrongKey1", &IasProfile::wrongKey1, false, "1: the first secure-messaging key needs repair"},
    {"diversifiedKeys", &IasProfile::diversifiedKeys, false, "1: tells that this key is diversified"},
    {"defaultPins", &IasProfile::defaultPins, false, "1: PINs 81 and 82 are made from the serial number"},
    {"pinPolicy", &IasProfile::pinPolicy, false, "2: the module refuses simple PINs"},
};

const struct
{
    const char* name;
    uint8_t IasPinProfile::*member;
    const char* meaning;
} kPinFields[] = {
    {"tries", &IasPinProfile::tries, "tries left"},
    {"maxTries", &IasPinProfile::maxTries, "tries after a right PIN"},
    {"usageCounter", &IasPinProfile::usageCounter, "0: never set"},
    {"unblockingCounter", &IasPinProfile::unblockingCounter, "how often it can be unblocked"},
    {"unblockingMethod", &IasPinProfile::unblockingMethod, "the PIN that unblocks it, and 40"},
    {"length", &IasPinProfile::length, "of the block in which it travels"},
    {"changed", &IasPinProfile::changed, "0: must be changed before its first use"},
    {"minLength", &IasPinProfile::minLength, "shortest PIN"},
    {"maxLength", &IasPinProfile::maxLength, "longest PIN"},
    {"complexityRule1", &IasPinProfile::complexityRule1, "FF: not set"},
    {"complexityRule2", &IasPinProfile::complexityRule2, "FF: not set"},
    {"maxAdjacentChars", &IasPinProfile::maxAdjacentChars, "equal characters in a row; FF: any number"},
};

bool isSound(const IasProfile& profile)
{
    return profile.layout >= 1 && profile.layout <= 3 && profile.serial.size() == 8;
}

/// "pin81" is the PIN itself, "pin81.tries" one of its values.
bool setPinField(IasProfile& profile, const std::string& name, const std::string& value)
{
    uint8_t reference = 0;
    if (name.size() < 5 || !parseField(name.substr(3, 2), reference) || reference < 0x81 || reference > 0x87)
        return false;
    IasPinProfile pin{"", 0x40};
    if (const auto known = profile.pins.find(reference); known != profile.pins.end())
        pin = known->second;

    bool set = false;
    if (name.size() == 5) {
        pin.value = value;
        set = !value.empty() && value.size() <= pin.length;
    }
    for (const auto& field : kPinFields)
        if (name.substr(5) == std::string(".") + field.name)
            set = parseField(value, pin.*field.member);
    if (set)
        profile.pins.insert_or_assign(reference, pin);
    return set;
}

} // namespace

// The table of fields finds these by the types of their arguments, so they stand outside the nameless namespace.

static bool parseField(const std::string& text, std::vector<IasKeySlot>& slots)
{
    Bytes bytes;
    if (!parseField(text, bytes) || bytes.size() % kSlotSize != 0)
        return false;
    slots.clear();
    for (size_t i = 0; i < bytes.size(); i += kSlotSize)
        slots.push_back({bytes[i], bytes[i + 1], bytes[i + 2], bytes[i + 3], bytes[i + 4]});
    return true;
}

static bool parseField(const std::string& text, IasEdition& value)
{
    constexpr struct
    {
        const char* name;
        IasEdition edition;
    } rows[] = {{"K", IasEdition::K}, {"LX", IasEdition::LX}, {"KS", IasEdition::KS}};
    uint8_t byte = 0;
    const bool isByte = parseField(text, byte);
    for (const auto& row : rows)
        if (text == row.name || (isByte && byte == static_cast<uint8_t>(row.edition))) {
            value = row.edition;
            return true;
        }
    return false;
}

static Bytes fieldBytes(const std::vector<IasKeySlot>& slots)
{
    Bytes bytes;
    for (const IasKeySlot& slot : slots)
        bytes += {slot.reference, slot.algorithm, slot.usage, slot.environment, slot.signatureEnvironment};
    return bytes;
}

std::vector<IasKeySlot> usualKeySlots() { return {std::begin(kSlots), std::end(kSlots)}; }

bool setProfileField(IasProfile& profile, const std::string& name, const std::string& value)
{
    if (name.compare(0, 3, "pin") == 0 && name != "pinPolicy")
        return setPinField(profile, name, value);
    Bytes version; // a saved card has it in hexadecimal
    if (name == "appletVersion" && value.find('.') == std::string::npos)
        return parseField(value, version) &&
               setField(kFields, isSound, profile, name, {version.begin(), version.end()});
    return setField(kFields, isSound, profile, name, value);
}

std::map<std::string, Bytes> lastingProfileFields(const IasProfile& profile) { return lastingFields(kFields, profile); }

std::string describeProfileFields()
{
    return describeFields(kFields) + "  pin81 ... pin87          a PIN; its other values:\n" +
           describeFields(kPinFields, "pin81.");
}
