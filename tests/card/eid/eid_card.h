/// The simulated eiD card, which the older generation of the module serves.
#pragma once

#include "tests/card/eid/eid_files.h"
#include "tests/card/eid/eid_keys.h"
#include "tests/card/eid/eid_session.h"
#include "tests/card/simulated_card.h"

class EidCard final : public SimulatedCard
{
public:
    /// A new card, or the one that `save` has written; throws std::invalid_argument for a text that `save` hasn't.
    explicit EidCard(const EidProfile& profile, const std::string& state = "");

    Bytes atr() const override;
    void power(bool on) override;
    void reset() override;
    std::string save() const override;

    /// By which the applet is selected.
    Bytes applicationId() const;

    // For tests that look at the card, or damage it, without a command.
    const EidPins& pins() const { return m_pins; }
    const EidKeys& keys() const { return m_keys; }
    EidFiles& files() { return m_files; }

private:
    // How commands and answers travel.
    Bytes answer(const Bytes& frame) override;
    CardAnswer runProtected(CardCommand command);
    Bytes getResponse(size_t size);
    Bytes nextPart(size_t size, bool announcesRest);

    // What the card itself does, not one of its parts. The level is that of the command's protection; 0 for none.
    CardAnswer run(const CardCommand& command, uint8_t level);
    CardAnswer select(const CardCommand& command);
    CardAnswer beginSession(const CardCommand& command);
    CardAnswer recycle(const CardCommand& command);
    CardAnswer getInformation(const CardCommand& command);
    CardAnswer readDeviceObject(const CardCommand& command);
    const Bytes& deviceObject();

    void load(const std::string& state);
    void forgetAll();

    EidProfile m_profile;
    CardRandom m_random;
    EidPins m_pins;
    EidFiles m_files;
    EidKeys m_keys;
    Bytes m_sequenceCounter = Bytes(2); // counts the sessions of secure messaging
    Bytes m_deviceObject;               // signed when it is first read

    bool m_hasPower = true; // without a reader, too
    bool m_isSelected = false;
    std::optional<EidSession> m_session;
    Bytes m_waiting; // the rest of an answer
};
