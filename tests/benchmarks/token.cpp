/// What the card module itself adds to a signature, and what a browser's searches cost. Starts a PC/SC service of its
/// own.
#include "tests/benchmarks/quick_card.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/test_key.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <winscard.h>

namespace {

using Clock = std::chrono::steady_clock;

/// Tells how long it has worked, and can give its answers a second time.
class TimedCard final : public SimulatedCard
{
public:
    Bytes atr() const override { return m_card.atr(); }
    void power(bool on) override { m_card.power(on); }
    void reset() override { m_card.reset(); }
    std::string save() const override { return m_card.save(); }

    Clock::duration busy{};
    std::vector<std::pair<Bytes, Bytes>> exchanges;
    /// Commands under secure messaging are good only once, so they then get the answers of `exchanges`, in turn.
    bool isReplaying = false;

private:
    Bytes answer(const Bytes& command) override
    {
        const Clock::time_point start = Clock::now();
        if (!isReplaying)
            exchanges.emplace_back(command, m_card.transmit(command));
        const Bytes answer = (isReplaying ? exchanges[m_replayed++ % exchanges.size()] : exchanges.back()).second;
        busy += Clock::now() - start;
        return answer;
    }

    IasCard m_card{IasProfile()};
    size_t m_replayed = 0;
};

/// A user who is logged in to a card with an RSA key, among 50 objects.
struct Desk
{
    Desk() : session(start())
    {
        Require(session.login() == CKR_OK);
        key = session.add(TestKey::rsa(1).privateKey("key"));
        for (int i = 0; session.find().size() < 50; ++i)
            session.add(with(TestKey::rsa(1).certificate(std::to_string(i).c_str()), {{CKA_TOKEN, false}}));
    }
    ~Desk() { module->C_Finalize(nullptr); }

    Session start()
    {
        service.insert(plug);
        Require(module->C_Initialize(nullptr) == CKR_OK);
        return Session(module.GetFunctions(), module.GetSlots(CK_TRUE).at(0));
    }

    template <typename Work>
    auto withCard(const Work& work)
    {
        const std::lock_guard<std::mutex> lock(plug.cardLock());
        return work(card);
    }

    /// Leaves its commands with the card.
    void sign()
    {
        withCard([](TimedCard& timed) { timed.exchanges.clear(); });
        Require(session.sign(key, CKM_SHA256_RSA_PKCS, bytesOf("text")).code == CKR_OK);
    }

    /// All the time of the work but the card's own, in seconds.
    template <typename Work>
    double measureHost(bool isReplay, const Work& work)
    {
        withCard([&](TimedCard& timed) {
            timed.busy = {};
            timed.isReplaying = isReplay;
        });
        const Clock::time_point start = Clock::now();
        work();
        const Clock::duration whole = Clock::now() - start;
        const Clock::duration ofCard = withCard([](TimedCard& timed) {
            timed.isReplaying = false;
            return timed.busy;
        });
        return std::chrono::duration<double>(whole - ofCard).count();
    }

    PcscService service;
    const std::string reader = service.plug();
    TimedCard card;
    CardPlug plug{card};
    CLoadedModule module{CARD_MODULE};
    const Session session;
    CK_OBJECT_HANDLE key = 0;
};

void sendByHand(SCARDHANDLE handle, const std::vector<std::pair<Bytes, Bytes>>& exchanges)
{
    Require(SCardBeginTransaction(handle) == SCARD_S_SUCCESS);
    for (const auto& [command, expected] : exchanges) {
        uint8_t answer[262];
        DWORD length = sizeof answer;
        Require(SCardTransmit(handle, SCARD_PCI_T1, command.data(), command.size(), nullptr, answer, &length) ==
                    SCARD_S_SUCCESS &&
                length == expected.size());
    }
    Require(SCardEndTransaction(handle, SCARD_LEAVE_CARD) == SCARD_S_SUCCESS);
}

/// Each signature is followed by the same commands sent by hand, so that the machine's load weighs on both alike.
void Signature(benchmark::State& state)
{
    Desk desk;
    SCARDCONTEXT context = 0;
    SCARDHANDLE handle = 0;
    DWORD protocol = 0;
    Require(SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context) == SCARD_S_SUCCESS);
    Require(SCardConnect(context, desk.reader.c_str(), SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, &handle, &protocol) ==
            SCARD_S_SUCCESS);
    double byModule = 0, byHand = 0;
    for (auto _ : state) {
        const double time = desk.measureHost(false, [&] { desk.sign(); });
        state.SetIterationTime(time);
        byModule += time;
        const auto exchanges = desk.withCard([](TimedCard& card) { return card.exchanges; });
        byHand += desk.measureHost(true, [&] { sendByHand(handle, exchanges); });
    }
    state.counters["times_by_hand"] = byModule / byHand;
    SCardReleaseContext(context);
}

void SearchAmong50Objects(benchmark::State& state)
{
    Desk desk;
    const Attributes wanted = {{CKA_CLASS, CKO_CERTIFICATE}, {CKA_LABEL, "40"}};
    std::vector<CK_ATTRIBUTE> entries = templateOf(wanted);
    for (auto _ : state) {
        CK_OBJECT_HANDLE found[10];
        CK_ULONG count = 0;
        desk.module->C_FindObjectsInit(desk.session, entries.data(), entries.size());
        desk.module->C_FindObjects(desk.session, found, std::size(found), &count);
        Require(desk.module->C_FindObjectsFinal(desk.session) == CKR_OK && count == 1);
    }
}

void GetSessionInfo(benchmark::State& state)
{
    Desk desk;
    CK_SESSION_INFO info;
    for (auto _ : state)
        Require(desk.module->C_GetSessionInfo(desk.session, &info) == CKR_OK);
}

// With given counts each makes its card only once.
BENCHMARK(Signature)->UseManualTime()->Iterations(500)->Unit(benchmark::kMicrosecond);
BENCHMARK(SearchAmong50Objects)->Iterations(100000)->Unit(benchmark::kMicrosecond);
BENCHMARK(GetSessionInfo)->Iterations(1000000)->Unit(benchmark::kMicrosecond);

} // namespace
