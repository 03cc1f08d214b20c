/// What kind of eiD card a simulated one is. The default is the card of the README.
#pragma once

#include "tests/card/bytes.h"

#include <map>

struct EidProfile
{
    Bytes serial{0x60, 0x31, 0x00, 0x00, 0x00, 0x02, 0x00, 0x01};
    bool oldAid = false;            // the applet answers to the second identifier only
    bool oldCreateCommand = false;  // keys are made with instruction 70, not 71
    bool sessionPins = true;        // the applet tells that it can make session PINs
    bool recyclable = false;        // anybody may empty the card
    bool deviceCertificate = false; // container 0 holds the key of a certificate in the device object
    bool strict = false;            // as a real card may be; the README tells how
    uint8_t memory = 64;            // for files, in units of 1024 bytes

    std::string userPin = "1234"; // empty: never set
    std::string adminPin = "12345678";
    uint8_t userTries = 3;
    uint8_t adminTries = 3;

    Bytes seed;        // the same seed, the same random numbers and keys
    Bytes firstRandom; // drawn before those of the seed
};

/// Sets a field from text: numbers and bytes are hexadecimal, a PIN is written as it is typed. False when there is no
/// such field or the value doesn't fit.
bool setProfileField(EidProfile& profile, const std::string& name, const std::string& value);

/// The fields that a card keeps besides its contents.
std::map<std::string, Bytes> lastingProfileFields(const EidProfile& profile);

/// A line for each field.
std::string describeEidProfileFields();
