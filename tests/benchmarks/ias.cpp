/// What the card layers cost beside the same command sent by hand: in process, where nothing else takes time, and
/// through the PC/SC service, where the card in the first reader is asked (see tests/card/README.md for one in
/// software).
#include "reader/channel_pcsc.h"
#include "tests/card/ias_card.h"
#include "tests/ias/connected_applet.h"

#include <benchmark/benchmark.h>
#include <winscard.h>

namespace {

constexpr uint8_t kPinState[] = {0x00, 0x20, 0x00, 0x81, 0x00};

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

struct CardInReader
{
    explicit CardInReader(benchmark::State& state)
    {
        DWORD size = sizeof name;
        if (SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context) != SCARD_S_SUCCESS ||
            SCardListReaders(context, nullptr, name, &size) != SCARD_S_SUCCESS ||
            SCardConnect(context, name, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, &card, &protocol) != SCARD_S_SUCCESS)
            state.SkipWithError("no card in the first reader");
    }
    ~CardInReader()
    {
        SCardDisconnect(card, SCARD_LEAVE_CARD);
        SCardReleaseContext(context);
    }

    char name[1024] = "";
    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
    DWORD protocol = 0;
};

void ThroughServiceByHand(benchmark::State& state)
{
    CardInReader reader(state);
    for (auto _ : state) {
        uint8_t answer[258];
        DWORD size = sizeof answer;
        Require(SCardTransmit(reader.card, SCARD_PCI_T1, kPinState, sizeof kPinState, nullptr, answer, &size) ==
                SCARD_S_SUCCESS);
    }
}

void ThroughService(benchmark::State& state)
{
    CardInReader reader(state);
    CChannelPCSC channel;
    CChannelManager manager;
    manager.RegisterChannel(&channel, false);
    channel.Open(CHANNEL_SCOPE_USER);
    const std::unique_ptr<CCardConnection> connection(
        channel.Connect(reader.name, CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T1));
    c_ias_applet applet(&channel, connection.get());
    bool verified = false;
    for (auto _ : state) {
        applet.pin_verify_status(0x81, &verified);
        Require(applet.get_last_sw() != 0);
    }
    channel.Disconnect(connection.get(), CHANNEL_CARD_LEAVE);
}

BENCHMARK(InProcessByHand);
BENCHMARK(InProcess);
BENCHMARK(InProcessProtected);
BENCHMARK(ThroughServiceByHand)->UseRealTime();
BENCHMARK(ThroughService)->UseRealTime();

} // namespace
