/// The applet's commands on a card in software.
#pragma once

#include "common/bytes/hex_text.h"
#include "ias/applet/ias_applet.h"
#include "ias/transport/aes_provider.h"
#include "tests/card/simulated_channel.h"
#include "tests/card/test_keys.h"

/// A card that gives the answers it is told, then 9000, and keeps what it was sent.
class ScriptedCard final : public SimulatedCard
{
public:
    explicit ScriptedCard(bool t0 = false) : m_t0(t0) {}

    Bytes atr() const override { return t0Atr(m_t0); }
    void power(bool) override {}
    void reset() override {}
    std::string save() const override { return {}; }

    std::vector<std::string> answers; // in hexadecimal; an empty one gets lost
    std::vector<std::string> commands;

private:
    static Bytes t0Atr(bool t0) { return t0 ? Bytes{0x3B, 0x00} : Bytes{0x3B, 0x80, 0x01, 0x81}; }

    Bytes answer(const Bytes& command) override
    {
        commands.push_back(ToHexText(command.data(), command.size()));
        const size_t number = commands.size() - 1;
        return FromHexText(number < answers.size() ? answers[number].c_str() : "9000");
    }

    const bool m_t0;
};

/// A card in a reader, and the keys for it.
struct ConnectedReader
{
    explicit ConnectedReader(std::shared_ptr<SimulatedCard> card) : connection(connect(std::move(card)))
    {
        const Bytes encryption = test_keys::encryption();
        const Bytes mac = test_keys::mac();
        for (int keySet = 1; keySet <= kIasKeySets; ++keySet) {
            provider.set_encryption_key(keySet, encryption.data(), encryption.size());
            provider.set_mac_key(keySet, mac.data(), mac.size());
        }
    }

    std::unique_ptr<CCardConnection> connect(std::shared_ptr<SimulatedCard> card)
    {
        channel.plug("reader", PinPadMode::Direct);
        channel.insert("reader", std::move(card));
        return channel.Connect("reader", CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
    }

    SimulatedChannel channel;
    const std::unique_ptr<CCardConnection> connection;
    c_ias_aes_provider provider;
};

struct ConnectedApplet : ConnectedReader
{
    explicit ConnectedApplet(std::shared_ptr<SimulatedCard> card) : ConnectedReader(std::move(card))
    {
        applet.set_sm_provider(&provider);
    }

    c_ias_applet applet{&channel, connection.get()};
};
