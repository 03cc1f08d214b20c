#include "reader/fork_delay.h"

#include "common/threads/no_cancel.h"

#include <atomic>
#include <chrono>
#include <pthread.h>
#include <thread>
#include <unistd.h>

namespace {

using clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLongestDelay(1);
constexpr std::chrono::milliseconds kMoment(3);
constexpr useconds_t kGlance = 100;

// Counters serve in the place of a mutex, because the child can simply reset them.
std::atomic<int> g_calls{0};
std::atomic<int> g_forks{0};
std::atomic<bool> g_hasInheritedLock{false};
std::atomic<clock::time_point> g_endOfMoment{clock::time_point()};
thread_local bool t_hasGivenUp = false;

void BeforeFork()
{
    CTNoCancel untilTheFork;
    ++g_forks;
    const auto end = clock::now() + kLongestDelay;
    while ((t_hasGivenUp = g_calls > 0) && clock::now() < end)
        usleep(kGlance);
    std::this_thread::sleep_until(g_endOfMoment.load());
}

void InParent() { --g_forks; }

void InChild()
{
    if (t_hasGivenUp)
        g_hasInheritedLock = true;
    g_calls = 0;
    g_forks = 0;
}

__attribute__((constructor)) void RegisterForkHandlers() { pthread_atfork(BeforeFork, InParent, InChild); }

} // namespace

CForkDelay::CForkDelay()
{
    for (++g_calls; g_forks > 0; ++g_calls) {
        --g_calls;
        while (g_forks > 0)
            usleep(kGlance);
    }
}

CForkDelay::~CForkDelay() { --g_calls; }

void DelayForksForAMoment()
{
    const CForkDelay untilItIsNoted;
    g_endOfMoment = clock::now() + kMoment;
}

bool HasInheritedPcscLock() { return g_hasInheritedLock; }
