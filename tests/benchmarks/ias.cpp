/// What the card layers cost beside the same command sent by hand, in process, where nothing else takes time.
#include "tests/benchmarks/quick_card.h"
#include "tests/card/ias_card.h"
#include "tests/ias/connected_applet.h"

#include <benchmark/benchmark.h>

namespace {

void InProcessByHand(benchmark::State& state)
{
    ConnectedApplet on(std::make_shared<QuickCard>());
    for (auto _ : state) {
        CBuffer answer;
        Require(on.channel.Transmit(on.connection.get(), CBuffer(kPinState, sizeof kPinState, true), answer));
    }
}

void InProcess(benchmark::State& state)
{
    ConnectedApplet on(std::make_shared<QuickCard>());
    bool verified = false;
    for (auto _ : state)
        Require(on.applet.pin_verify_status(0x81, &verified));
}

/// Both sides of secure messaging, the card's too.
void InProcessProtected(benchmark::State& state)
{
    const auto card = std::make_shared<IasCard>(IasProfile());
    const Bytes id = card->applicationId();
    ConnectedApplet on(card);
    bool verified = false;
    Require(on.applet.select_file_name(id.data(), id.size()) && on.applet.mutual_authenticate(1));
    on.provider.set_flags(kSmOn);
    for (auto _ : state)
        Require(on.applet.pin_verify_status(0x81, &verified));
}

BENCHMARK(InProcessByHand);
BENCHMARK(InProcess);
BENCHMARK(InProcessProtected);

} // namespace
