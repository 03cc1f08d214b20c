/// What a call costs through the proxy, beside the same call to the card module itself.
#include "tests/proxy/proxy_host.h"

#include <benchmark/benchmark.h>

namespace {

void CallModule(benchmark::State& state)
{
    CLoadedModule module(FIRST_MODULE);
    for (auto _ : state)
        benchmark::DoNotOptimize(module->C_SeedRandom(1, nullptr, 0));
}
BENCHMARK(CallModule);

/// With so many sessions open, the last of which is used.
void CallThroughProxy(benchmark::State& state)
{
    CProxyHost proxy;
    proxy.first->SetSlots({{0, "Desk", "Card"}});
    proxy->C_Initialize(nullptr);
    CK_SESSION_HANDLE session = 0;
    for (int i = 0; i < state.range(0); ++i)
        proxy->C_OpenSession(1, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
    for (auto _ : state)
        if (proxy->C_SeedRandom(session, nullptr, 0) != CKR_OK)
            state.SkipWithError("refused");
}
BENCHMARK(CallThroughProxy)->Arg(1)->Arg(100);

} // namespace
