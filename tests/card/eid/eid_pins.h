/// The PINs of the eiD card, and the roles that they have authenticated.
#pragma once

#include "tests/card/card_command.h"
#include "tests/card/card_crypto.h"
#include "tests/card/eid/eid_profile.h"

#include <array>

class EidPins
{
public:
    /// By which commands name them.
    enum Index : uint8_t
    {
        kUser,
        kAdmin,
        kAdminKey,
        kCount,
    };
    static constexpr uint8_t kUserRole = 0x02;
    static constexpr uint8_t kAdminRole = 0x04;
    static constexpr size_t kBlockLength = 15; // a PIN travels padded with FF
    static constexpr size_t kSessionPinLength = 8;
    static constexpr uint8_t kMaxTries = 3;

    EidPins(const EidProfile& profile, CardRandom& random);

    CardAnswer verify(const CardCommand& command);
    CardAnswer change(const CardCommand& command);
    CardAnswer deauthenticate(const CardCommand& command);
    CardAnswer challenge(const CardCommand& command);

    // What the information command tells, one entry for each PIN.
    Bytes descriptors() const;
    Bytes counters() const;
    Bytes sessionPinStates() const;
    Bytes lengthLimits() const;

    /// The masks of the authenticated roles; 0 when there is none.
    uint8_t roles() const { return m_roles; }
    uint8_t triesLeft(Index index) const { return m_pins[index].tries; }
    /// Then a wrong session PIN costs a try of the PIN, and whoever proves a PIN to change one is authenticated.
    bool isStrict() const { return m_isStrict; }

    /// The user and administrator PINs become never set.
    void erase();
    /// As after a reset.
    void forget();

    /// The tries left, then the value.
    Bytes save(uint8_t index) const;
    bool load(uint8_t index, const Bytes& saved);

private:
    struct Pin
    {
        Bytes value; // empty: never set
        uint8_t tries = kMaxTries;
        Bytes sessionPin; // empty: none is valid
        uint8_t sessionTries = 0;
    };

    void check(uint8_t index, const Bytes& presented);
    void checkSessionPin(uint8_t index, const Bytes& presented);
    Bytes makeSessionPin(uint8_t index);

    CardRandom& m_random;
    const bool m_offersSessionPins;
    const bool m_isStrict;
    std::array<Pin, kCount> m_pins;
    uint8_t m_roles = 0;
    Bytes m_challenge;
};
