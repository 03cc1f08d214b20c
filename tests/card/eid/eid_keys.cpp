#include "tests/card/eid/eid_keys.h"

#include "common/bytes/hex_text.h"
#include "tests/card/eid/eid_status.h"
#include "tests/card/test_keys.h"

#include <algorithm>
#include <iterator>

using namespace eid_status;

namespace {

constexpr uint8_t kContainers = 16;
constexpr uint8_t kSlotsOfEachSize = 8;
constexpr uint16_t kKeySizes[] = {1024, 2048};
constexpr uint16_t kSizeUnit = 512;

/// By P1 of the import command, and in the order in which a key is saved.
constexpr Bytes RsaComponents::*kComponents[] = {
    &RsaComponents::modulus,   &RsaComponents::prime1,      &RsaComponents::prime2,         &RsaComponents::exponent1,
    &RsaComponents::exponent2, &RsaComponents::coefficient, &RsaComponents::publicExponent,
};
constexpr uint8_t kLastComponent = 6;
constexpr uint8_t kModulusInHalves = 7;

// The high half of P2 of the private-key commands.
constexpr uint8_t kWholeBlock = 0x5;
constexpr uint8_t kFirstHalf = 0x9;
constexpr uint8_t kSecondHalf = 0xC;

// A block that is too long for one command comes in two, each behind its offset and its number.
constexpr uint16_t kFirstHalfMark = 0x0000;
constexpr uint16_t kSecondHalfMark = 0x8001;
constexpr size_t kFirstHalfSize = 128;

Bytes halfIn(const Bytes& data, uint16_t mark)
{
    demand(data.size() > 2 && twoBytesAt(data, 0) == mark, kBadData);
    demand(mark != kFirstHalfMark || data.size() == 2 + kFirstHalfSize, kWrongLength);
    return tail(data, 2);
}

/// For P2 whose high half has another meaning.
EidKeys::Id idIn(const CardCommand& command) { return {command.p1, command.p2 & 0x0F}; }

int toExponent(const Bytes& bytes)
{
    demand(!bytes.empty() && bytes.size() <= 3 && (bytes.back() & 1), kBadData);
    int exponent = 0;
    for (uint8_t byte : bytes)
        exponent = exponent << 8 | byte;
    return exponent;
}

} // namespace

EidKeys::EidKeys(const EidProfile& profile, const EidPins& pins, CardRandom& random)
    : m_pins(pins), m_random(random), m_hasDeviceKey(profile.deviceCertificate)
{
    if (!m_hasDeviceKey)
        return;
    constexpr uint8_t kSignsOnly = 0x03;
    auto rsa = std::make_unique<CardRsa>();
    rsa->loadPrimes(FromHexText(test_keys::kEidDevicePrime1), FromHexText(test_keys::kEidDevicePrime2));
    m_keys[{kDeviceContainer, 0}] = {kSignsOnly, kDeviceKeyBits, EidPins::kUserRole,
                                     EidPins::kUserRole | EidPins::kAdminRole, std::move(rsa)};
}

Bytes EidKeys::capacity()
{
    Bytes bytes{0, kContainers, 0};
    for (uint16_t bits : kKeySizes)
        bytes += {static_cast<uint8_t>(bits / kSizeUnit), kSlotsOfEachSize};
    return bytes;
}

EidKeys::Key& EidKeys::keyAt(const Id& id)
{
    demand(hasContainer(id.first), kNoContainer);
    demand(has(id), kNoKey);
    return m_keys.at(id);
}

bool EidKeys::hasFreeSlot(uint16_t bits) const
{
    const auto used = std::count_if(m_keys.begin(), m_keys.end(), [&](auto& key) { return key.second.bits == bits; });
    return std::count(std::begin(kKeySizes), std::end(kKeySizes), bits) == 1 && used < kSlotsOfEachSize;
}

CardAnswer EidKeys::create(const CardCommand& command)
{
    constexpr size_t kFixedPart = 6; // flags, bits, import flag, two access bytes; the exponent follows
    const Bytes& data = command.data;
    const Id id{command.p1, command.p2};
    m_import.reset();
    demand(m_pins.roles() != 0, kNotAllowed);
    demand(id.first < kContainers, kNoContainer);
    demand(id.second <= 1, kWrongParameters);
    demand(data.size() >= kFixedPart, kWrongLength);
    demand(!has(id), kNotAllowed);

    Key key{data[0], twoBytesAt(data, 1), data[4], data[5], nullptr};
    demand(hasFreeSlot(key.bits), kNoRoom);
    if (const bool isImported = data[3] != 0; isImported) {
        m_import = {id, {}};
    } else {
        key.rsa = std::make_unique<CardRsa>();
        demand(key.rsa->generate(key.bits, toExponent(tail(data, kFixedPart)), m_random), kBadData);
    }
    m_keys[id] = std::move(key);
    return {};
}

CardAnswer EidKeys::read(const CardCommand& command)
{
    const Key& key = keyAt(idIn(command));
    const Bytes access{key.access1, key.access2};
    const RsaComponents components = key.rsa ? key.rsa->components() : RsaComponents{};
    const Bytes parts[] = {components.modulus, components.publicExponent,
                           access + twoBytes(key.bits) + Bytes{0, key.flags}, access};
    const size_t part = command.p2 >> 4;
    demand(part < std::size(parts), kWrongParameters);
    return parts[part];
}

CardAnswer EidKeys::remove(const CardCommand& command)
{
    demand(m_pins.roles() != 0 && !isDeviceContainer(command.p1), kNotAllowed);
    demand(hasContainer(command.p1), kNoContainer);
    forget();
    m_keys.erase({command.p1, 0});
    m_keys.erase({command.p1, 1});
    return {};
}

CardAnswer EidKeys::importComponent(const CardCommand& command)
{
    demand(m_import && m_pins.roles() != 0, kNotAllowed);
    demand(command.p1 <= kModulusInHalves && command.p2 == 0, kWrongParameters);
    RsaComponents& components = m_import->components;
    if (command.p1 == kModulusInHalves)
        components.modulus += halfIn(command.data, components.modulus.empty() ? kFirstHalfMark : kSecondHalfMark);
    else
        components.*kComponents[command.p1] = command.data;
    if (command.p1 == kLastComponent)
        finishImport(*std::exchange(m_import, std::nullopt));
    return {};
}

void EidKeys::finishImport(const Import& import)
{
    Key& key = keyAt(import.id);
    auto rsa = std::make_unique<CardRsa>();
    demand(import.components.modulus.size() * 8 == key.bits && rsa->load(import.components), kBadData);
    key.rsa = std::move(rsa);
}

CardAnswer EidKeys::applyPrivateKey(const CardCommand& command)
{
    const Id id = idIn(command);
    const std::optional<FirstHalf> first = std::exchange(m_firstHalf, std::nullopt);
    const Key& key = keyAt(id);
    demand(key.rsa != nullptr, kNoKey);
    demand(m_pins.roles() & key.access2, kNotAllowed);

    Bytes block = command.data;
    switch (command.p2 >> 4) {
    case kWholeBlock:
        break;
    case kFirstHalf:
        m_firstHalf = {id, halfIn(command.data, kFirstHalfMark)};
        return {};
    case kSecondHalf:
        demand(first && first->id == id, kNotAllowed);
        block = first->block + halfIn(command.data, kSecondHalfMark);
        break;
    default:
        throw CardRefusal(kWrongParameters);
    }
    demand(block.size() * 8 == key.bits, kWrongLength);
    const Bytes result = key.rsa->applyPrivateKey(block, m_random);
    demand(!result.empty(), kBadData);
    return result;
}

void EidKeys::erase()
{
    forget();
    for (auto key = m_keys.begin(); key != m_keys.end();)
        key = isDeviceContainer(key->first.first) && key->first.second == 0 ? std::next(key) : m_keys.erase(key);
}

void EidKeys::forget()
{
    m_import.reset();
    m_firstHalf.reset();
}

/// Flags, bits and access bytes, then each component behind its length.
std::map<EidKeys::Id, Bytes> EidKeys::save() const
{
    std::map<Id, Bytes> saved;
    for (const auto& [id, key] : m_keys) {
        Bytes& bytes = saved[id] = Bytes{key.flags} + twoBytes(key.bits) + Bytes{key.access1, key.access2};
        if (!key.rsa)
            continue;
        const RsaComponents components = key.rsa->components();
        for (const auto component : kComponents)
            bytes += twoBytes((components.*component).size()) + components.*component;
    }
    return saved;
}

bool EidKeys::load(const Id& id, const Bytes& saved)
{
    size_t offset = 5;
    if (id.first >= kContainers || id.second > 1 || saved.size() < offset)
        return false;
    Key& key = m_keys[id] = {saved[0], twoBytesAt(saved, 1), saved[3], saved[4], nullptr};
    if (saved.size() == offset)
        return true;

    RsaComponents components;
    for (const auto component : kComponents) {
        if (saved.size() < offset + 2 || saved.size() < offset + 2 + twoBytesAt(saved, offset))
            return false;
        components.*component = slice(saved, offset + 2, twoBytesAt(saved, offset));
        offset += 2 + (components.*component).size();
    }
    key.rsa = std::make_unique<CardRsa>();
    return offset == saved.size() && key.rsa->load(components);
}
