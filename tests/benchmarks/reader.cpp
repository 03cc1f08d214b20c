/// What the reader and card layers cost beside the same PC/SC calls made by hand. Starts a PC/SC service of its own.
#include "ias/applet/ias_applet.h"
#include "reader/channel_pcsc.h"
#include "tests/benchmarks/quick_card.h"
#include "tests/card/pcsc_service.h"

#include <benchmark/benchmark.h>
#include <winscard.h>

namespace {

/// One service for all measurements.
struct CardInReader
{
    CardInReader()
    {
        reader = service.plug();
        service.insert(plug);
    }
    PcscService service;
    std::string reader;
    QuickCard card;
    CardPlug plug{card};
};

const std::string& GetReader()
{
    static CardInReader there;
    return there.reader;
}

struct ByHand
{
    ByHand()
    {
        const char* reader = GetReader().c_str();
        Require(SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context) == SCARD_S_SUCCESS);
        Require(SCardConnect(context, reader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, &card, &protocol) ==
                SCARD_S_SUCCESS);
    }
    ~ByHand()
    {
        SCardDisconnect(card, SCARD_LEAVE_CARD);
        SCardReleaseContext(context);
    }
    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
    DWORD protocol = 0;
};

struct OpenChannel
{
    OpenChannel()
    {
        GetReader();
        manager.RegisterChannel(&channel, false);
        Require(channel.Open(CHANNEL_SCOPE_USER));
    }
    std::unique_ptr<CCardConnection> Connect()
    {
        return channel.Connect(GetReader().c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T1);
    }
    CChannelManager manager;
    CChannelPCSC channel;
};

void TransmitByHand(benchmark::State& state)
{
    ByHand hand;
    for (auto _ : state) {
        uint8_t answer[258];
        DWORD size = sizeof answer;
        Require(SCardTransmit(hand.card, SCARD_PCI_T1, kPinState, sizeof kPinState, nullptr, answer, &size) ==
                SCARD_S_SUCCESS);
    }
}

void Transmit(benchmark::State& state)
{
    OpenChannel open;
    const auto connection = open.Connect();
    for (auto _ : state) {
        CBuffer answer;
        Require(open.channel.Transmit(connection.get(), CBuffer(kPinState, sizeof kPinState, true), answer));
    }
}

void AppletCommand(benchmark::State& state)
{
    OpenChannel open;
    const auto connection = open.Connect();
    c_ias_applet applet(&open.channel, connection.get());
    bool verified = false;
    for (auto _ : state)
        Require(applet.pin_verify_status(0x81, &verified));
}

void TransactionByHand(benchmark::State& state)
{
    ByHand hand;
    for (auto _ : state)
        Require(SCardBeginTransaction(hand.card) == SCARD_S_SUCCESS &&
                SCardEndTransaction(hand.card, SCARD_LEAVE_CARD) == SCARD_S_SUCCESS);
}

void Transaction(benchmark::State& state)
{
    OpenChannel open;
    const auto connection = open.Connect();
    for (auto _ : state)
        Require(CChannelLocker(&open.channel, connection.get()).IsHeld());
}

void ConnectByHand(benchmark::State& state)
{
    for (auto _ : state)
        ByHand hand;
}

void Connect(benchmark::State& state)
{
    OpenChannel open;
    for (auto _ : state) {
        const auto connection = open.Connect();
        Require(open.channel.Disconnect(connection.get(), CHANNEL_CARD_LEAVE));
    }
}

void OpenAndClose(benchmark::State& state)
{
    for (auto _ : state)
        OpenChannel open;
}

BENCHMARK(TransmitByHand)->UseRealTime();
BENCHMARK(Transmit)->UseRealTime();
BENCHMARK(AppletCommand)->UseRealTime();
BENCHMARK(TransactionByHand)->UseRealTime();
BENCHMARK(Transaction)->UseRealTime();
BENCHMARK(ConnectByHand)->UseRealTime();
BENCHMARK(Connect)->UseRealTime();
BENCHMARK(OpenAndClose)->UseRealTime();

} // namespace
