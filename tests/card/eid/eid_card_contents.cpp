/// What a new eiD card holds, and how its lasting state is written and read.
#include "tests/card/card_state.h"
#include "tests/card/eid/eid_card.h"

namespace {

constexpr char kTitle[] = "simcard eid 1";

std::string toHex(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

/// The record of "cmapfile" for the key of the device certificate.
Bytes deviceContainerRecord(const Bytes& serial)
{
    constexpr size_t kNameSize = 80;
    constexpr uint8_t kValid = 0x01;
    Bytes record;
    for (const char letter : "Talvo+ certificate " + toHex(serial))
        record += {static_cast<uint8_t>(letter), 0};
    record.resize(kNameSize);
    // The sizes of the signature key and the exchange key are little-endian.
    return record + Bytes{kValid, 0, EidKeys::kDeviceKeyBits & 0xFF, EidKeys::kDeviceKeyBits >> 8, 0, 0};
}

} // namespace

EidCard::EidCard(const EidProfile& profile, const std::string& state)
    : m_profile(restoreProfile(profile, kTitle, state)), m_random(profile.seed, profile.firstRandom),
      m_pins(m_profile, m_random), m_files(m_profile.memory * size_t{1024}, m_pins), m_keys(m_profile, m_pins, m_random)
{
    if (!state.empty())
        load(state);
    else if (m_profile.deviceCertificate)
        m_files.put("mscp", "cmapfile", deviceContainerRecord(m_profile.serial));
}

std::string EidCard::save() const
{
    CardState state(kTitle);
    for (const auto& [name, value] : lastingProfileFields(m_profile))
        state.add("profile." + name, value);
    state.add("counter", m_sequenceCounter);
    for (uint8_t index = 0; index < EidPins::kCount; ++index)
        state.add("pin." + std::to_string(index), m_pins.save(index));
    for (const auto& [id, key] : m_keys.save())
        state.add("key." + toHex({id.first}) + "." + toHex({id.second}), key);
    for (const auto& [directoryName, directory] : m_files.all()) {
        state.add("file." + toHex(directoryName), {});
        for (const auto& [name, file] : directory)
            state.add("file." + toHex(directoryName) + "." + toHex(name), EidFiles::save(file));
    }
    return state.text();
}

void EidCard::load(const std::string& text)
{
    m_files.removeAll(); // the card has those that are named
    CardState(kTitle, text)
        .load({
            {"counter", [this](const Bytes&, const Bytes& value) { return replace(m_sequenceCounter, value); }},
            {"pin",
             [this](const Bytes& id, const Bytes& value) { return id.size() == 1 && m_pins.load(id[0], value); }},
            {"key",
             [this](const Bytes& id, const Bytes& value) {
                 return id.size() == 2 && m_keys.load({id[0], id[1]}, value);
             }},
            {"file", [this](const Bytes& id, const Bytes& value) { return m_files.load(id, value); }},
        });
}
