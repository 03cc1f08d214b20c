/// The PINs of the IAS card, with their tries and session PINs.
#pragma once

#include "ias/records/applet_object.h"
#include "tests/card/card_command.h"
#include "tests/card/card_crypto.h"
#include "tests/card/ias_access.h"
#include "tests/card/ias_profile.h"

#include <map>

class IasPins
{
public:
    IasPins(IasAccess& access, CardRandom& random, const IasProfile& profile);

    // Commands.
    CardAnswer verify(const CardCommand& command);
    CardAnswer change(const CardCommand& command);
    CardAnswer unblock(const CardCommand& command);

    /// Encoded, without the PIN; refuses an unknown reference.
    Bytes object(uint8_t reference) const;
    /// 1 after a new PIN that was too simple.
    uint8_t policyError() const { return m_policyError; }

    /// What a selection of another applet ends, and what only a reset ends, too.
    void forgetSteps();
    void forgetSessionPins();

    /// The encoded object, then the block in which the PIN travels.
    std::map<uint8_t, Bytes> save() const;
    bool load(uint8_t reference, const Bytes& saved);
    void removeAll() { m_pins.clear(); }

private:
    struct Pin
    {
        uint8_t get(uint32_t id) const;

        c_ias_applet_pin object;
        Bytes block; // empty: never set

        // A session PIN stands in for the PIN. Host and card agree on it around an entry on the reader's keypad.
        Bytes sessionChallenge;
        bool sessionEntered = false;
        Bytes sessionPin;
        uint8_t sessionTries = 0;
    };

    Pin& find(uint8_t reference);
    void check(uint8_t reference, const Bytes& block);
    void set(Pin& pin, const Bytes& block);
    CardAnswer status(uint8_t reference);
    CardAnswer verifySessionPin(uint8_t reference, const Bytes& value);

    IasAccess& m_access;
    CardRandom& m_random;
    std::map<uint8_t, Pin> m_pins;
    uint8_t m_policyError = 0;
};
