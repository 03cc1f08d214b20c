/// What kind of IAS card a simulated one is. The default is the card of the README.
#pragma once

#include "tests/card/ias_key.h"

#include <map>

/// By the byte in which their applets' identifiers differ.
enum class IasEdition : uint8_t
{
    K = 0x42,
    KS = 0x44,
    LX = 0x45,
};

constexpr uint8_t kRuleNotSet = 0xFF;

struct IasPinProfile
{
    std::string value; // empty: never set
    uint8_t unblockingMethod;
    uint8_t tries = 3;
    uint8_t maxTries = 3;
    uint8_t usageCounter = 0xFF;
    uint8_t unblockingCounter = 10;
    uint8_t length = 16; // of the block in which the PIN travels
    uint8_t changed = 1;
    uint8_t minLength = 4;
    uint8_t maxLength = 16;
    uint8_t complexityRule1 = kRuleNotSet;
    uint8_t complexityRule2 = kRuleNotSet;
    uint8_t maxAdjacentChars = kRuleNotSet;
};

/// Sixteen slots for RSA and EC keys of every size, three of them for signatures only.
std::vector<IasKeySlot> usualKeySlots();

struct IasProfile
{
    IasEdition edition = IasEdition::K;
    bool t0 = false;    // the protocol; else T=1
    uint8_t layout = 3; // of the signature PIN: 1 none, 2 without a PUK, 3 with one
    Bytes serial{0x60, 0x31, 0x00, 0x00, 0x00, 0x01, 0x00, 0x01};
    bool selectClearsPins = false;  // also when the applet is selected already
    bool longRsaGeneration = false; // of 3072 and 4096 bits
    bool wrongKey1 = false;         // key set 1 must be repaired with key set 2
    bool diversifiedKeys = false;   // tells that it can't be
    bool defaultPins = false;       // PINs 81 and 82 are made from the serial number
    uint8_t pinPolicy = 0;          // 2: the host refuses simple PINs
    std::string appletVersion = "4.4.1";
    uint16_t capacity = 48000; // bytes for all files, those that it is delivered with too
    std::vector<IasKeySlot> keySlots = usualKeySlots();

    std::map<uint8_t, IasPinProfile> pins{
        {0x81, {"1234", 0x42}},
        {0x82, {"12345678", 0x40}},
        {0x83, {"123456", 0x44}},
        {0x84, {"87654321", 0x40}},
    };

    Bytes seed;        // the same seed, the same random numbers and keys
    Bytes firstRandom; // drawn before those of the seed
};

/// Sets a field from text: numbers and bytes are hexadecimal, an edition may be named, a PIN or a version is written as
/// usual. False when there is no such field or the value doesn't fit.
bool setProfileField(IasProfile& profile, const std::string& name, const std::string& value);

/// The fields that a card keeps besides its contents.
std::map<std::string, Bytes> lastingProfileFields(const IasProfile& profile);

/// A line for each field.
std::string describeProfileFields();
