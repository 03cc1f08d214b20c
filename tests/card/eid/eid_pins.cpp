#include "tests/card/eid/eid_pins.h"

#include "tests/card/eid/eid_status.h"
#include "tests/card/test_keys.h"

#include <algorithm>

using namespace eid_status;

namespace {

constexpr uint8_t kPadding = 0xFF;
constexpr uint8_t kShortestPin = 4;
constexpr size_t kChallengeLength = 8;
constexpr size_t kKeyLength = 24;

// Bits of a descriptor's second byte.
constexpr uint8_t kTakesSessionPin = 0x10;
constexpr uint8_t kNeverSet = 0x20;

constexpr struct
{
    uint8_t tryLimit;
    uint8_t kind;
    uint8_t role;
    uint8_t administrators; // a bit for the index of each PIN that may set this one
} kDescriptors[EidPins::kCount] = {
    {0x03, 0x13, EidPins::kUserRole, 0x06},
    {0x03, 0x03, EidPins::kAdminRole, 0x00},
    {0x01, 0x02, EidPins::kAdminRole, 0x00},
};

// The high half of P1 of a verification.
constexpr uint8_t kWithPin = 0x00;
constexpr uint8_t kWithSessionPin = 0x10;
constexpr uint8_t kForSessionPin = 0x20;
constexpr uint8_t kOnPinPad = 0x60;
constexpr uint8_t kOnPinPadFetchedLater = 0xE0;

Bytes toBlock(const std::string& pin)
{
    Bytes block = bytesOf(pin);
    if (!block.empty())
        block.resize(EidPins::kBlockLength, kPadding);
    return block;
}

/// The value that a change command brings for this PIN.
Bytes newValue(uint8_t index, const Bytes& given)
{
    if (index == EidPins::kAdminKey) {
        demand(given.size() == kKeyLength || given.size() == kKeyLength + 1, kWrongLength);
        return slice(given, 0, kKeyLength);
    }
    const auto typed = std::find(given.begin(), given.end(), kPadding) - given.begin();
    demand(given.size() == EidPins::kBlockLength && typed >= kShortestPin, kWrongLength);
    return given;
}

} // namespace

EidPins::EidPins(const EidProfile& profile, CardRandom& random)
    : m_random(random), m_offersSessionPins(profile.sessionPins), m_isStrict(profile.strict)
{
    m_pins[kUser] = {toBlock(profile.userPin), profile.userTries, {}};
    m_pins[kAdmin] = {toBlock(profile.adminPin), profile.adminTries, {}};
    m_pins[kAdminKey].value = test_keys::administrator();
}

CardAnswer EidPins::verify(const CardCommand& command)
{
    const uint8_t index = command.p1 & 0x0F;
    const uint8_t form = command.p1 & 0xF0;
    demand(index < kCount && command.p2 == 0 && (form == kWithPin || index != kAdminKey), kWrongParameters);
    switch (form) {
    case kWithPin:
        check(index, command.data);
        break;
    case kWithSessionPin:
        checkSessionPin(index, command.data);
        break;
    case kForSessionPin:
    case kOnPinPad:
    case kOnPinPadFetchedLater:
        check(index, command.data);
        return makeSessionPin(index);
    default:
        throw CardRefusal(kWrongParameters);
    }
    m_roles |= kDescriptors[index].role;
    return {};
}

/// Spends a try on a wrong value.
void EidPins::check(uint8_t index, const Bytes& presented)
{
    Pin& pin = m_pins[index];
    demand(presented.size() == (index == kAdminKey ? kChallengeLength : kBlockLength), kWrongLength);
    demand(pin.tries > 0, kBlocked);
    Bytes expected = pin.value;
    if (index == kAdminKey) // a challenge serves for one try
        expected = tripleDesEncrypt(pin.value, std::exchange(m_challenge, {}));
    demand(!expected.empty(), kNotAllowed);
    if (presented != expected) {
        m_roles &= ~kDescriptors[index].role;
        throw CardRefusal(kWrongPin | --pin.tries);
    }
    pin.tries = kMaxTries;
}

void EidPins::checkSessionPin(uint8_t index, const Bytes& presented)
{
    Pin& pin = m_pins[index];
    demand(presented.size() == kSessionPinLength, kWrongLength);
    demand(pin.tries > 0, kBlocked);
    if (presented == pin.sessionPin) {
        pin.sessionTries = kMaxTries;
        return;
    }
    if (m_isStrict)
        --pin.tries;
    else if (!pin.sessionPin.empty() && --pin.sessionTries == 0)
        pin.sessionPin.clear();
    throw CardRefusal(kWrongPin | pin.tries);
}

Bytes EidPins::makeSessionPin(uint8_t index)
{
    m_pins[index].sessionTries = kMaxTries;
    return m_pins[index].sessionPin = m_random.draw(kSessionPinLength);
}

CardAnswer EidPins::change(const CardCommand& command)
{
    const uint8_t authenticator = command.p1;
    const uint8_t target = command.p2;
    demand(authenticator < kCount && target < kCount, kWrongParameters);
    constexpr size_t kHeader = 2;         // the length of the first value, and a byte that nobody reads
    constexpr uint8_t kLengthBits = 0x7F; // the highest bit marks an unblocking
    demand(command.data.size() >= kHeader, kWrongLength);
    const size_t length = command.data[0] & kLengthBits;
    demand(command.data.size() >= kHeader + length, kWrongLength);

    const bool isOwn = authenticator == target;
    demand(isOwn || (kDescriptors[target].administrators >> authenticator & 1), kNotAllowed);
    if (!isOwn || !m_pins[target].value.empty())
        check(authenticator, slice(command.data, kHeader, length));
    if (m_isStrict)
        m_roles |= kDescriptors[authenticator].role;
    m_pins[target] = {newValue(target, tail(command.data, kHeader + length)), kMaxTries, {}};
    return {};
}

CardAnswer EidPins::deauthenticate(const CardCommand& command)
{
    m_roles &= ~command.p1;
    return {};
}

CardAnswer EidPins::challenge(const CardCommand& command)
{
    const bool isDropped = command.p1 == kAdminKey && command.p2 == 0x01;
    demand(isDropped || command.p1p2() == 0, kWrongParameters);
    return m_challenge = isDropped ? Bytes{} : m_random.draw(kChallengeLength);
}

Bytes EidPins::descriptors() const
{
    Bytes bytes;
    for (uint8_t index = 0; index < kCount; ++index) {
        auto descriptor = kDescriptors[index];
        if (!m_offersSessionPins)
            descriptor.kind &= ~kTakesSessionPin;
        if (m_pins[index].value.empty())
            descriptor.kind |= kNeverSet;
        bytes += {descriptor.tryLimit, descriptor.kind, descriptor.role, descriptor.administrators};
    }
    return bytes;
}

Bytes EidPins::counters() const
{
    Bytes bytes;
    for (uint8_t index = 0; index < kCount; ++index)
        bytes += {0, m_pins[index].tries, kMaxTries, kDescriptors[index].administrators, 0, 0, 0};
    return bytes;
}

Bytes EidPins::sessionPinStates() const
{
    Bytes bytes;
    for (const Pin& pin : m_pins)
        bytes += {!pin.sessionPin.empty(), 0};
    return bytes;
}

Bytes EidPins::lengthLimits() const { return {kShortestPin, kBlockLength, kShortestPin, kBlockLength, 0, 0}; }

void EidPins::erase()
{
    m_pins[kUser] = {};
    m_pins[kAdmin] = {};
    m_roles = 0;
}

void EidPins::forget()
{
    for (Pin& pin : m_pins)
        pin.sessionPin.clear();
    m_roles = 0;
    m_challenge.clear();
}

Bytes EidPins::save(uint8_t index) const { return Bytes{m_pins[index].tries} + m_pins[index].value; }

bool EidPins::load(uint8_t index, const Bytes& saved)
{
    if (index >= kCount || saved.empty() || saved[0] > kMaxTries)
        return false;
    const Bytes value = tail(saved, 1);
    m_pins[index] = {value, saved[0], {}};
    return index == kAdminKey ? value.size() == kKeyLength : value.empty() || value.size() == kBlockLength;
}
