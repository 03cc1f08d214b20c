#include "reader/fork_delay.h"

#include "common/threads/no_cancel.h"
#include "reader/wait_canceller.h"

#include <atomic>
#include <chrono>
#include <pthread.h>
#include <thread>
#include <unistd.h>
#include <winscard.h>

namespace {

using clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLongestDelay(1);
constexpr std::chrono::milliseconds kMoment(3);
constexpr useconds_t kGlance = 100;

// Counters serve in the place of a mutex, because the child can simply reset them.
std::atomic<int> g_calls{0};
std::atomic<unsigned> g_endedCalls{0};
std::atomic<unsigned> g_endedWhenGivenUp{~0U};
std::atomic<int> g_forks{0};
std::atomic<long> g_waitingContext{0}; // of the reader monitor, of which a module has one
std::atomic<bool> g_hasInheritedLock{false};
std::atomic<clock::time_point> g_endOfMoment{clock::time_point()};
thread_local bool t_hasGivenUp = false;

void BeforeFork()
{
    CTNoCancel untilTheFork;
    ++g_forks;
    // When none has ended since the last fork gave up, they hang still.
    const bool isHopeless = g_endedCalls == g_endedWhenGivenUp;
    const auto end = clock::now() + (isHopeless ? clock::duration::zero() : kLongestDelay);
    CServiceThread::Owner<CWaitCanceller> canceller;
    while ((t_hasGivenUp = g_calls > 0) && clock::now() < end) {
        const long context = g_waitingContext;
        if (context != 0 && canceller == nullptr) {
            canceller.reset(new CWaitCanceller(context, SCardCancel));
            canceller->Start();
        }
        usleep(kGlance);
    }
    canceller.reset();
    if (t_hasGivenUp)
        g_endedWhenGivenUp = g_endedCalls.load();
    std::this_thread::sleep_until(g_endOfMoment.load());
}

void InParent() { --g_forks; }

void InChild()
{
    if (t_hasGivenUp)
        g_hasInheritedLock = true;
    g_calls = 0;
    g_forks = 0;
    g_waitingContext = 0;
}

__attribute__((constructor)) void RegisterForkHandlers() { pthread_atfork(BeforeFork, InParent, InChild); }

} // namespace

CForkDelay::CForkDelay(long waitingContext) : m_waits(waitingContext != 0)
{
    for (++g_calls; g_forks > 0; ++g_calls) {
        --g_calls;
        while (g_forks > 0)
            usleep(kGlance);
    }
    if (m_waits)
        g_waitingContext = waitingContext;
}

CForkDelay::~CForkDelay()
{
    if (m_waits)
        g_waitingContext = 0;
    ++g_endedCalls;
    --g_calls;
}

void DelayForksForAMoment()
{
    const CForkDelay untilItIsNoted;
    g_endOfMoment = clock::now() + kMoment;
}

bool HasInheritedPcscLock() { return g_hasInheritedLock; }
