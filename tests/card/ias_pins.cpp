#include "tests/card/ias_pins.h"

#include "common/bytes/hex_text.h"
#include "common/tlv/ber_codec.h"
#include "tests/card/card_tlv.h"

#include <algorithm>

namespace {

constexpr uint8_t kSessionTries = 3;
constexpr size_t kSessionPinSize = 8;

/// Padding bytes stand above every character of a PIN.
constexpr uint8_t kFirstPadding = 0xE0;

constexpr uint8_t kUnblockedByAdministrator = 0x40; // in the unblocking method

/// Fills up the block with FF, or with a pattern when the PIN has rules.
Bytes makeBlock(const IasPinProfile& pin)
{
    constexpr uint8_t kPattern[] = {0xF1, 0xE1, 0xF2, 0xE2, 0xF3, 0xE3, 0xF4, 0xE4,
                                    0xF5, 0xE5, 0xF6, 0xE6, 0xF7, 0xE7, 0xF8, 0xE8};
    const bool hasRules =
        pin.complexityRule1 != kRuleNotSet || pin.complexityRule2 != kRuleNotSet || pin.maxAdjacentChars != kRuleNotSet;
    Bytes block = bytesOf(pin.value);
    while (block.size() < pin.length)
        block.push_back(hasRules ? kPattern[block.size() % std::size(kPattern)] : 0xFF);
    return block;
}

size_t longestRun(const Bytes& block)
{
    size_t longest = 0;
    size_t run = 0;
    int last = -1;
    for (uint8_t character : block)
        if (character < kFirstPadding) {
            run = character == last ? run + 1 : 1;
            longest = std::max(longest, run);
            last = character;
        }
    return longest;
}

} // namespace

uint8_t IasPins::Pin::get(uint32_t id) const
{
    uint8_t value = kRuleNotSet;
    object.get_byte(id, &value);
    return value;
}

IasPins::IasPins(IasAccess& access, CardRandom& random, const IasProfile& profile) : m_access(access), m_random(random)
{
    for (auto [reference, values] : profile.pins) {
        if ((reference == 0x84 && profile.layout < 3) || (reference == 0x83 && profile.layout < 2))
            continue;
        if (profile.defaultPins && reference <= kAdministratorPin)
            values.value =
                std::to_string(reference - 0x80) + ToHexText(profile.serial.data(), profile.serial.size()).substr(1);
        if (values.value.empty())
            values.usageCounter = 0;

        Pin& pin = m_pins[reference];
        if (values.usageCounter != 0)
            pin.block = makeBlock(values);
        const struct
        {
            uint32_t id;
            uint8_t value;
            bool optional;
        } rows[] = {
            {kObjectReference, reference, false},
            {kPinTriesLeft, values.tries, false},
            {kPinUsageCounter, values.usageCounter, false},
            {kPinUnblockingCounter, values.unblockingCounter, false},
            {kPinUnblockingMethod, values.unblockingMethod, false},
            {kPinLength, values.length, false},
            {kPinChangedFlag, values.changed, false},
            {kPolicyMaxTries, values.maxTries, false},
            {kPolicyMinLength, values.minLength, false},
            {kPolicyMaxLength, values.maxLength, false},
            {kPolicyComplexityRule1, values.complexityRule1, true},
            {kPolicyComplexityRule2, values.complexityRule2, true},
            {kPolicyMaxAdjacentChars, values.maxAdjacentChars, true},
        };
        for (const auto& row : rows)
            if (!row.optional || row.value != kRuleNotSet)
                pin.object.set_byte(row.id, row.value);
    }
}

IasPins::Pin& IasPins::find(uint8_t reference)
{
    const auto pin = m_pins.find(reference);
    demand(pin != m_pins.end(), 0x6A88);
    return pin->second;
}

Bytes IasPins::object(uint8_t reference) const
{
    const auto pin = m_pins.find(reference);
    demand(pin != m_pins.end(), 0x6A80);
    return encodeObject(pin->second.object);
}

void IasPins::check(uint8_t reference, const Bytes& block)
{
    Pin& pin = find(reference);
    demand(block.size() == pin.get(kPinLength), 0x6700);
    const uint8_t tries = pin.get(kPinTriesLeft);
    demand(tries > 0, 0x6983);
    if (block != pin.block) {
        pin.object.set_byte(kPinTriesLeft, tries - 1);
        m_access.verifiedPins.erase(reference);
        throw CardRefusal(0x63C0 | std::min<uint8_t>(tries - 1, 0x0F));
    }
    pin.object.set_byte(kPinTriesLeft, pin.get(kPolicyMaxTries));
}

void IasPins::set(Pin& pin, const Bytes& block)
{
    demand(block.size() == pin.get(kPinLength), 0x6700);
    const uint8_t maxAdjacent = pin.get(kPolicyMaxAdjacentChars);
    m_policyError = maxAdjacent != kRuleNotSet && longestRun(block) > maxAdjacent;
    demand(m_policyError == 0, 0x6A80);
    pin.block = block;
    pin.sessionPin.clear();
}

CardAnswer IasPins::status(uint8_t reference)
{
    const uint8_t tries = find(reference).get(kPinTriesLeft);
    if (m_access.verifiedPins.count(reference))
        return {};
    throw CardRefusal(tries == 0 ? 0x6983 : 0x63C0 | std::min<uint8_t>(tries, 0x0F));
}

CardAnswer IasPins::verifySessionPin(uint8_t reference, const Bytes& value)
{
    Pin& pin = find(reference);
    demand(pin.get(kPinTriesLeft) > 0, 0x6983);
    demand(!pin.sessionPin.empty(), 0x63C0);
    if (value != pin.sessionPin) {
        m_access.verifiedPins.erase(reference);
        if (--pin.sessionTries == 0)
            pin.sessionPin.clear();
        throw CardRefusal(0x63C0 | pin.sessionTries);
    }
    pin.sessionTries = kSessionTries;
    m_access.verifiedPins.insert(reference);
    return {};
}

CardAnswer IasPins::verify(const CardCommand& command)
{
    const uint8_t reference = command.p2;
    Pin& pin = find(reference);
    switch (command.p1) {
    case 0x00:
        if (command.data.empty())
            return status(reference);
        check(reference, command.data);
        m_access.verifiedPins.insert(reference);
        return {};
    case 0xFF:
        m_access.verifiedPins.erase(reference);
        return {};
    // The steps to a session PIN: a challenge, the PIN typed on the reader, the challenge again.
    case 0xFB:
        demand(command.data.size() == kSessionPinSize, 0x6700);
        pin.sessionChallenge = command.data;
        pin.sessionEntered = false;
        return {};
    case 0xFC:
        demand(!pin.sessionChallenge.empty(), 0x6985);
        pin.sessionEntered = false;
        check(reference, command.data);
        pin.sessionEntered = true;
        return {};
    case 0xFD:
        demand(pin.sessionEntered && command.data == pin.sessionChallenge, 0x6985);
        pin.sessionEntered = false;
        pin.sessionChallenge.clear();
        pin.sessionPin = m_random.draw(kSessionPinSize);
        pin.sessionTries = kSessionTries;
        return pin.sessionPin;
    case 0xFE:
        return verifySessionPin(reference, command.data);
    default:
        throw CardRefusal(0x6A86);
    }
}

CardAnswer IasPins::change(const CardCommand& command)
{
    demand(command.p1 == 0, 0x6A86);
    Pin& pin = find(command.p2);
    const size_t length = pin.get(kPinLength);
    demand(command.data.size() == 2 * length, 0x6700);
    check(command.p2, slice(command.data, 0, length));
    set(pin, slice(command.data, length, length));
    pin.object.set_byte(kPinChangedFlag, 1);
    return {};
}

CardAnswer IasPins::unblock(const CardCommand& command)
{
    demand(command.p1 == 0x00 || command.p1 == 0x10, 0x6A86);
    Pin& pin = find(command.p2);
    const uint8_t method = pin.get(kPinUnblockingMethod);
    size_t offset = 0;
    if (command.p1 == 0x10) {
        demand(m_access.administrator && (method & kUnblockedByAdministrator), 0x6982);
    } else {
        const uint8_t reference = (method & ~kUnblockedByAdministrator) | 0x80;
        demand(m_pins.count(reference) > 0, 0x6985);
        offset = find(reference).get(kPinLength);
        demand(command.data.size() >= offset, 0x6700);
        check(reference, slice(command.data, 0, offset));
    }
    set(pin, slice(command.data, offset, command.data.size() - offset));
    pin.object.set_byte(kPinTriesLeft, pin.get(kPolicyMaxTries));
    pin.object.set_byte(kPinUsageCounter, 0xFF);
    return {};
}

void IasPins::forgetSteps()
{
    m_policyError = 0;
    for (auto& [reference, pin] : m_pins) {
        pin.sessionChallenge.clear();
        pin.sessionEntered = false;
    }
}

void IasPins::forgetSessionPins()
{
    for (auto& [reference, pin] : m_pins)
        pin.sessionPin.clear();
}

std::map<uint8_t, Bytes> IasPins::save() const
{
    std::map<uint8_t, Bytes> saved;
    for (const auto& [reference, pin] : m_pins)
        saved[reference] = encodeObject(pin.object) + pin.block;
    return saved;
}

bool IasPins::load(uint8_t reference, const Bytes& saved)
{
    CBerElement element;
    uint8_t named = 0;
    Pin pin;
    if (!ReadBerElement(saved.data(), saved.size(), &element) || !pin.object.decode(saved.data(), element.size) ||
        !pin.object.get_byte(kObjectReference, &named) || named != reference)
        return false;
    pin.block = slice(saved, element.size, saved.size() - element.size);
    if (!pin.block.empty() && pin.block.size() != pin.get(kPinLength))
        return false;
    m_pins.erase(reference);
    m_pins.emplace(reference, pin);
    return true;
}
