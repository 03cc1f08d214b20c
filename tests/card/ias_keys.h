/// The key slots of the IAS card, and what can be done with the keys.
#pragma once

#include "tests/card/ias_access.h"
#include "tests/card/ias_key.h"
#include "tests/card/ias_profile.h"

#include <map>

class IasKeys
{
public:
    IasKeys(IasAccess& access, CardRandom& random, const IasProfile& profile);

    /// The key information file.
    Bytes information() const;

    // Key objects, encoded.
    Bytes read(const Bytes& request) const;
    void write(const Bytes& object);
    /// The reference of the new key.
    uint8_t generate(const Bytes& object);
    const IasKey& get(uint8_t reference) const { return *m_keys.at(reference); }

    // Commands.
    CardAnswer manageEnvironment(const CardCommand& command);
    CardAnswer setHash(const CardCommand& command);
    CardAnswer sign(const CardCommand& command);
    CardAnswer decipher(const CardCommand& command);

    void forgetTemplates();

    std::map<uint8_t, Bytes> save() const;
    bool load(uint8_t reference, const Bytes& saved);

private:
    struct Template
    {
        uint8_t algorithm = 0;
        uint8_t key = 0; // 0: not set
    };

    const IasKeySlot& slotOf(uint8_t reference) const;
    const IasKeySlot& slotOf(const Bytes& object) const;
    IasKey& chosenKey(const Template& chosen, uint8_t usage);

    IasAccess& m_access;
    CardRandom& m_random;
    const uint8_t m_layout;
    const bool m_generatesLongRsa;
    const std::vector<IasKeySlot> m_slots;
    std::map<uint8_t, std::unique_ptr<IasKey>> m_keys;
    Template m_signature;
    Template m_confidentiality;
    Bytes m_hash;
};
