/// What the questions cost that programs ask all the time. None touches a card.
#include "tests/pkcs11/module/scripted_host.h"

#include <benchmark/benchmark.h>

namespace {

/// One reader with a card, and a session.
struct OpenModule : CScriptedHost
{
    OpenModule()
    {
        (*this)->C_Initialize(nullptr);
        (*this)->C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
    }
    CK_SESSION_HANDLE session = 0;
};

void GetSlotList(benchmark::State& state)
{
    OpenModule module;
    CK_SLOT_ID slots[8];
    for (auto _ : state) {
        CK_ULONG count = std::size(slots);
        if (module->C_GetSlotList(CK_TRUE, slots, &count) != CKR_OK || count != 1)
            state.SkipWithError("no slot");
    }
}
BENCHMARK(GetSlotList);

void GetSessionInfo(benchmark::State& state)
{
    OpenModule module;
    CK_SESSION_INFO info;
    for (auto _ : state)
        if (module->C_GetSessionInfo(module.session, &info) != CKR_OK)
            state.SkipWithError("no session");
}
BENCHMARK(GetSessionInfo);

void PollForSlotEvent(benchmark::State& state)
{
    OpenModule module;
    CK_SLOT_ID slot;
    for (auto _ : state)
        if (module->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) != CKR_NO_EVENT)
            state.SkipWithError("an event");
}
BENCHMARK(PollForSlotEvent);

} // namespace
