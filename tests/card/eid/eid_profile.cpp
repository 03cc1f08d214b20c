#include "tests/card/eid/eid_profile.h"

#include "tests/card/eid/eid_pins.h"
#include "tests/card/profile_fields.h"

namespace {

using Member = std::variant<bool EidProfile::*, uint8_t EidProfile::*, Bytes EidProfile::*, std::string EidProfile::*>;

const ProfileField<Member> kFields[] = {
    {"serial", &EidProfile::serial, true, "serial number, 8 bytes"},
    {"oldAid", &EidProfile::oldAid, true, "1: the applet has the older identifier"},
    {"oldCreateCommand", &EidProfile::oldCreateCommand, true, "1: keys are made with instruction 70, not 71"},
    {"sessionPins", &EidProfile::sessionPins, true, "0: the applet offers no session PINs"},
    {"recyclable", &EidProfile::recyclable, true, "1: the card can be emptied without a PIN"},
    {"deviceCertificate", &EidProfile::deviceCertificate, true, "1: comes with a key and its certificate"},
    {"strict", &EidProfile::strict, true, "1: the card is as strict as a real one may be"},
    {"memory", &EidProfile::memory, true, "room for files, in units of 1024 bytes"},
    {"userPin", &EidProfile::userPin, false, "the user PIN; empty: never set"},
    {"adminPin", &EidProfile::adminPin, false, "the administrator PIN; empty: never set"},
    {"userTries", &EidProfile::userTries, false, "tries left of the user PIN"},
    {"adminTries", &EidProfile::adminTries, false, "tries left of the administrator PIN"},
};

bool isSound(const EidProfile& profile)
{
    return profile.serial.size() == 8 && profile.memory > 0 && profile.userPin.size() <= EidPins::kBlockLength &&
           profile.adminPin.size() <= EidPins::kBlockLength && profile.userTries <= EidPins::kMaxTries &&
           profile.adminTries <= EidPins::kMaxTries;
}

} // namespace

bool setProfileField(EidProfile& profile, const std::string& name, const std::string& value)
{
    return setField(kFields, isSound, profile, name, value);
}

std::map<std::string, Bytes> lastingProfileFields(const EidProfile& profile) { return lastingFields(kFields, profile); }

std::string describeEidProfileFields() { return describeFields(kFields); }
