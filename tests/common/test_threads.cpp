/*
 * Checks events, mutexes and threads with real threads, signals, cancellation and forks. CWorker
 * runs a function that the test hands over, and gives it the worker itself so that it can ask for
 * the stop request. A test ends its worker by waiting, by cancelling after a time or, on purpose,
 * by the destructor alone. Time limits are wide, and a child that hangs is ended by an alarm.
 */
#include "common/threads/thread.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <cxxabi.h>
#include <functional>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;

int64_t MillisecondsSince(Clock::time_point start)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

/// Runs what it is given. The tests end it by themselves, or leave it to the destructor on purpose.
class CWorker : public CTThread
{
public:
    explicit CWorker(std::function<void(CWorker&)> work) : m_work(std::move(work)) {}
    using CTThread::IsStopRequested;

private:
    uint64_t Entry() override
    {
        m_work(*this);
        return 0;
    }

    std::function<void(CWorker&)> m_work;
};

/// As every thread of the product does it.
class CWaitingWorker final : public CWorker
{
public:
    using CWorker::CWorker;
    // Waits here, while m_work and the base still exist, so that the thread finds its object
    // whole.
    ~CWaitingWorker() override { Wait(1000); }
};

} // namespace

TEST(Event, IsConsumedByOneWaitOrStaysSet)
{
    CTEvent automatic(false, false), manual(true, false);
    for (CTEvent* event : {&automatic, &manual}) {
        EXPECT_EQ(kWaitTimeout, event->Wait(0));
        event->Set();
        EXPECT_EQ(kWaitObtained, event->Wait(0));
    }
    // The wait before has consumed the automatic event, while the manual one stays set until
    // Reset.
    EXPECT_EQ(kWaitTimeout, automatic.Wait(0));
    EXPECT_EQ(kWaitObtained, manual.Wait(kWaitForever));
    manual.Reset();
    EXPECT_EQ(kWaitTimeout, manual.Wait(0));
}

TEST(Event, WaitsAsLongAsAsked)
{
    CTEvent event(false, false);
    // Starts spread over a second, so that some deadlines carry into the next one.
    for (int i = 0; i < 5; ++i) {
        auto start = Clock::now();
        EXPECT_EQ(kWaitTimeout, event.Wait(200));
        // The conversion cuts off fractions of a millisecond, hence 199 for a wait of 200.
        EXPECT_GE(MillisecondsSince(start), 199);
        EXPECT_LT(MillisecondsSince(start), 5000);
    }
}

TEST(Event, WakesOneWaiterOrAll)
{
    for (bool manual : {false, true}) {
        SCOPED_TRACE(manual);
        CTEvent event(manual, false);
        std::atomic<int> woken{0};
        std::thread waiters[3];
        for (std::thread& waiter : waiters)
            waiter = std::thread([&] { woken += event.Wait(1000) == kWaitObtained; });
        // Gives the three threads time to begin waiting. An automatic event then wakes one, and
        // the others run into their timeout.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        event.Set();
        for (std::thread& waiter : waiters)
            waiter.join();
        EXPECT_EQ(manual ? 3 : 1, woken);
    }
}

TEST(Mutex, CountsLocksAndIsFreeAfterEach)
{
    CTMutex mutex;
    {
        CTMutexLocker outer(mutex), inner(mutex), notAgain(mutex, 1), never(mutex, 2);
        EXPECT_TRUE(mutex.IsLocked());
        // Has to be another thread, since the owner could lock the mutex again.
        std::thread([&] { EXPECT_FALSE(mutex.TryLock()); }).join();
    }
    EXPECT_FALSE(mutex.IsLocked());
    std::thread([&] { EXPECT_TRUE(mutex.TryLock() && mutex.Unlock()); }).join();
}

TEST(Thread, StartsAgainAfterItsEnd)
{
    int runs = 0;
    CWorker worker([&](CWorker&) { ++runs; });
    EXPECT_FALSE(worker.Wait(kWaitForever)) << "never started";
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(worker.Start());
        worker.Wait(kWaitForever);
        EXPECT_FALSE(worker.IsRunning());
    }
    EXPECT_EQ(3, runs);
}

TEST(Thread, RunsOnceAtATimeAndEndsWhenAsked)
{
    CWorker worker([](CWorker& self) {
        while (!self.IsStopRequested())
            usleep(1000);
    });
    EXPECT_TRUE(worker.Start());
    EXPECT_FALSE(worker.Start());
    // Nothing else in this test asks the worker to stop, so Wait itself must make the request.
    EXPECT_TRUE(worker.Wait(5000));
    EXPECT_FALSE(worker.IsRunning());
}

TEST(Thread, IsCancelledOnlyWhenItDoesNotEndInTime)
{
    CTEvent never(false, false);
    bool hasEnded = false;
    CWorker obedient([&](CWorker& self) {
        while (!self.IsStopRequested())
            usleep(1000);
        hasEnded = true;
    });
    CWorker stubborn([&](CWorker&) { never.Wait(kWaitForever); });

    ASSERT_TRUE(obedient.Start());
    obedient.WaitOrCancel(5000);
    EXPECT_TRUE(hasEnded);
    // The second round shows that a cancelled thread can be started again.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(stubborn.Start());
        stubborn.WaitOrCancel(10);
        EXPECT_FALSE(stubborn.IsRunning());
    }
}

TEST(Thread, LeavesSignalsToTheHost)
{
    CTEvent end(false, false);
    CWorker worker([&](CWorker&) { end.Wait(kWaitForever); });
    worker.Start();
    sigset_t waited;
    sigemptyset(&waited);
    sigaddset(&waited, SIGTERM);
    // Blocked only after the start, so the worker cannot have inherited this mask. If it did not
    // block signals by itself, it would take SIGTERM and end the process.
    pthread_sigmask(SIG_BLOCK, &waited, nullptr);
    kill(getpid(), SIGTERM); // ends the process when a thread takes it
    int taken = 0;
    sigwait(&waited, &taken);
    EXPECT_EQ(SIGTERM, taken);
    pthread_sigmask(SIG_UNBLOCK, &waited, nullptr);
    end.Set();
    worker.Wait(kWaitForever);
}

TEST(Thread, MayBeDestroyedWhileItEnds)
{
    // Many rounds, to meet the moment when Wait has returned but the thread is still on its last
    // steps.
    for (int i = 0; i < 10000; ++i) {
        CWorker worker([](CWorker&) {});
        ASSERT_TRUE(worker.Start());
        worker.Wait(kWaitForever);
    }
}

TEST(Thread, MayBeDestroyedByAThreadThatIsCancelled)
{
    std::thread([] {
        CWaitingWorker worker([](CWorker&) { usleep(10000); });
        worker.Start();
        pthread_cancel(pthread_self()); // would end the process inside the destructor
    }).join();
}

TEST(Thread, MayDeleteItsOwnObject)
{
    static std::atomic<int> deleted;
    for (int i = 1; i <= 1000; ++i) {
        // The function object is deleted together with its worker. The lambda captures nothing and
        // the counter is static, so what follows the delete touches nothing of it.
        auto* worker = new CWorker([](CWorker& self) {
            delete &self;
            ++deleted;
        });
        ASSERT_TRUE(worker->Start());
        while (deleted < i)
            usleep(10);
    }
}

TEST(Thread, ThatNeverEndsIsCancelledAfterTheGraceTime)
{
    CTEvent entered(false, false), never(false, false);
    auto start = Clock::now();
    {
        CWorker worker([&](CWorker&) {
            entered.Set();
            try {
                never.Wait(kWaitForever);
            } catch (abi::__forced_unwind&) {
                // glibc cancels a thread by unwinding it with this exception and ends the process
                // if a handler swallows it, so it must be passed on.
                throw;
            } catch (...) {
            }
        });
        worker.Start();
        // Makes sure that the thread is past its start when the block ends and the destructor
        // begins its grace time of about five seconds.
        entered.Wait(kWaitForever);
    }
    EXPECT_GE(MillisecondsSince(start), 4900);
    // Would hang if the cancelled thread had kept the lock.
    EXPECT_EQ(kWaitTimeout, never.Wait(0)) << "the event's lock is free again";
}

TEST(Thread, OfTheParentDoesNotHoldUpAForkedChild)
{
    CTEvent end(false, false);
    auto* worker = new CWorker([&](CWorker&) { end.Wait(kWaitForever); });
    worker->Start();
    usleep(10000);
    pid_t child = fork();
    if (child == 0) {
        // A fork copies just the calling thread, so the worker's object says running while its
        // thread does not exist here. Three seconds are less than the grace time, so a destructor
        // that waits for it fails the test.
        alarm(3);
        delete worker;
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    end.Set();
    worker->Wait(kWaitForever);
    delete worker;
}
