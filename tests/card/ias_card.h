/// The simulated IAS card.
#pragma once

#include "tests/card/ias_authentication.h"
#include "tests/card/ias_files.h"
#include "tests/card/ias_keys.h"
#include "tests/card/ias_pins.h"
#include "tests/card/simulated_card.h"

class IasCard final : public SimulatedCard
{
public:
    /// A new card, or the one that `save` has written; throws std::invalid_argument for a text that `save` hasn't.
    explicit IasCard(const IasProfile& profile, const std::string& state = "");

    Bytes atr() const override;
    void power(bool on) override;
    void reset() override;
    std::string save() const override;

    /// By which the applet is selected.
    Bytes applicationId() const;

private:
    enum class Applet
    {
        None,
        Ours,
        Other, // stands for another program's
    };

    // How commands and answers travel.
    Bytes answer(const Bytes& frame) override;
    CardAnswer runPlain(const CardCommand& command);
    CardAnswer runProtected(CardCommand command);
    CardAnswer collect(const CardCommand& command);
    Bytes nextPart(size_t size);

    // What the card itself does, not one of its parts.
    CardAnswer run(const CardCommand& command);
    CardAnswer selectByName(const CardCommand& command);
    CardAnswer getData(const CardCommand& command);
    CardAnswer getObject(const CardCommand& command);
    CardAnswer putObject(const CardCommand& command);
    CardAnswer generateKey(const CardCommand& command);
    CardAnswer performSecurityOperation(const CardCommand& command);

    void personalise();
    void load(const std::string& state);
    void forgetSelection();
    void forgetAll();

    IasProfile m_profile;
    CardRandom m_random;
    IasAccess m_access;
    IasFiles m_files;
    IasPins m_pins;
    IasKeys m_keys;
    IasAuthentication m_authentication;

    bool m_hasPower = true; // without a reader, too
    Applet m_applet = Applet::None;
    // Since the card was made, and since the last reset; two bytes each.
    Bytes m_resets = Bytes(2);
    Bytes m_selections = Bytes(2);

    std::optional<CardCommand> m_chain; // a command of several links
    Bytes m_waiting;                    // the rest of an answer
    uint16_t m_waitingStatus = 0;
};
