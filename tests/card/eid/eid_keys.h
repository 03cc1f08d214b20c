/// The RSA keys of the eiD card: 16 containers, each with a signature key and an exchange key.
#pragma once

#include "tests/card/card_command.h"
#include "tests/card/card_rsa.h"
#include "tests/card/eid/eid_pins.h"

#include <memory>

class EidKeys
{
public:
    /// The container's index, and 0 for its signature key or 1 for its exchange key.
    using Id = std::pair<uint8_t, uint8_t>;

    static constexpr uint8_t kDeviceContainer = 0;
    static constexpr size_t kDeviceKeyBits = 1024;

    EidKeys(const EidProfile& profile, const EidPins& pins, CardRandom& random);

    CardAnswer create(const CardCommand& command);
    CardAnswer read(const CardCommand& command);
    CardAnswer remove(const CardCommand& command);
    CardAnswer importComponent(const CardCommand& command);
    /// Signing and deciphering are the same operation on a whole block.
    CardAnswer applyPrivateKey(const CardCommand& command);

    /// The number of containers and the key slots by size, as the information command tells them.
    static Bytes capacity();

    bool has(const Id& id) const { return m_keys.count(id) > 0; }

    /// Deletes every key but that of the device certificate.
    void erase();
    /// As after a reset.
    void forget();

    std::map<Id, Bytes> save() const;
    bool load(const Id& id, const Bytes& saved);

private:
    struct Key
    {
        uint8_t flags;
        uint16_t bits;
        uint8_t access1;
        uint8_t access2;              // the roles that may use it
        std::unique_ptr<CardRsa> rsa; // null while the key waits for its import
    };

    struct Import
    {
        Id id;
        RsaComponents components;
    };

    struct FirstHalf
    {
        Id id;
        Bytes block;
    };

    Key& keyAt(const Id& id);
    bool hasContainer(uint8_t index) const { return has({index, 0}) || has({index, 1}); }
    bool isDeviceContainer(uint8_t index) const { return m_hasDeviceKey && index == kDeviceContainer; }
    bool hasFreeSlot(uint16_t bits) const;
    void finishImport(const Import& import);

    const EidPins& m_pins;
    CardRandom& m_random;
    const bool m_hasDeviceKey;
    std::map<Id, Key> m_keys;
    std::optional<Import> m_import;
    std::optional<FirstHalf> m_firstHalf;
};
