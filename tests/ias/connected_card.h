/// The card object on a card in software, which tells what it is asked.
#pragma once

#include "ias/card/ias_card.h"
#include "tests/card/ias_card.h"
#include "tests/ias/connected_applet.h"

#include <gtest/gtest.h>

/// Notes the instruction byte of each command. Faults are ordered here, not from the card behind it.
class WatchedCard final : public SimulatedCard
{
public:
    explicit WatchedCard(const IasProfile& profile, const std::string& state = "") : m_card(profile, state) {}

    Bytes atr() const override { return m_card.atr(); }
    void power(bool on) override { m_card.power(on); }
    void reset() override { m_card.reset(); }
    std::string save() const override { return m_card.save(); }
    Bytes applicationId() const { return m_card.applicationId(); }

    /// Since the last call: "A4 B0".
    std::string takeCommands() { return std::exchange(m_commands, {}); }

    /// Somebody between card and host, who changes answers.
    std::function<void(const Bytes& command, Bytes& answer)> forge;

private:
    Bytes answer(const Bytes& command) override
    {
        m_commands += (m_commands.empty() ? "" : " ") + ToHexText(&command[1], 1);
        Bytes answer = m_card.transmit(command);
        if (forge)
            forge(command, answer);
        return answer;
    }

    IasCard m_card;
    std::string m_commands;
};

/// With the applet selected, as the card object expects it.
struct ConnectedCard : ConnectedReader
{
    explicit ConnectedCard(const IasProfile& profile = {}, const std::string& state = "")
        : ConnectedCard(std::make_shared<WatchedCard>(profile, state))
    {}

    explicit ConnectedCard(std::shared_ptr<WatchedCard> watched_card)
        : ConnectedReader(watched_card), watched(std::move(watched_card))
    {
        const Bytes id = watched->applicationId();
        applet.set_sm_provider(&provider);
        EXPECT_TRUE(applet.select_file_name(id.data(), id.size()));
        card.set_value_bytes(kCardAppletId, id.data(), id.size());
        watched->takeCommands();
    }

    bool verifyPin()
    {
        Bytes pin = bytesOf("1234");
        pin.resize(kIasPinBlock, 0xFF);
        return applet.pin_verify(0x81, pin.data(), pin.size());
    }

    const std::shared_ptr<WatchedCard> watched;
    c_ias_card card{&channel, connection.get()};
    c_ias_applet& applet = *card.get_applet();
};
