/// What the card layers cost beside the same command sent by hand. A card in a reader takes far longer: some 80 us for
/// the way through the service alone.
#include "tests/card/ias_card.h"
#include "tests/ias/connected_applet.h"

#include <benchmark/benchmark.h>

namespace {

/// Answers at once, so that only the layers count.
class QuickCard final : public SimulatedCard
{
public:
    Bytes atr() const override { return {0x3B, 0x80, 0x01, 0x81}; }
    void power(bool) override {}
    void reset() override {}
    std::string save() const override { return {}; }

private:
    Bytes answer(const Bytes&) override { return m_answer; }

    const Bytes m_answer{0x90, 0x00};
};

void Require(bool good)
{
    if (!good)
        abort(); // a failure would be fast
}

void CommandByHand(benchmark::State& state)
{
    ConnectedApplet on(std::make_shared<QuickCard>());
    for (auto _ : state) {
        const uint8_t bytes[] = {0x00, 0x20, 0x00, 0x81, 0x00};
        const CBuffer command(bytes, sizeof bytes, true);
        CBuffer answer;
        Require(on.channel.Transmit(on.connection.get(), command, answer) && answer.GetData()[0] == 0x90);
    }
}

void Command(benchmark::State& state)
{
    ConnectedApplet on(std::make_shared<QuickCard>());
    bool verified = false;
    for (auto _ : state)
        Require(on.applet.pin_verify_status(0x81, &verified));
}

/// Most of it is the card's own work, which is the same.
void CardCommand(benchmark::State& state)
{
    const auto card = std::make_shared<IasCard>(IasProfile());
    const Bytes id = card->applicationId();
    ConnectedApplet on(card);
    Require(on.applet.select_file_name(id.data(), id.size()) && on.applet.select_file(0x0010));
    if (state.range(0) != 0) {
        Require(on.applet.mutual_authenticate(1));
        on.provider.set_flags(kSmOn);
    }
    CBuffer data;
    for (auto _ : state)
        Require(on.applet.read_binary(0, 12, data));
}

void Protect(benchmark::State& state)
{
    c_ias_aes_provider provider;
    const uint8_t data[220] = {};
    CBuffer frame;
    Require(provider.begin_session("agreed", 6, 16, 0));
    for (auto _ : state)
        Require(provider.wrap({0x00, 0xD6, 0x00, 0x00, {data, sizeof data}}, frame));
}

BENCHMARK(CommandByHand);
BENCHMARK(Command);
BENCHMARK(CardCommand)->ArgName("protected")->Arg(0)->Arg(1);
BENCHMARK(Protect);

} // namespace
