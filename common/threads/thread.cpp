#include "common/threads/thread.h"

#include "common/threads/no_cancel.h"

#include <csignal>
#include <initializer_list>
#include <unistd.h>

namespace {

constexpr uint64_t kGraceTime = 5000;

/// A thread without signals: they are the host's, who may wait for them on a thread of its own. Only those that tell
/// of the thread's own faults still come.
bool CreateQuietThread(void* (*run)(void*), void* argument)
{
    sigset_t others;
    sigset_t former;
    sigfillset(&others);
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT, SIGSYS})
        sigdelset(&others, fault);
    pthread_sigmask(SIG_SETMASK, &others, &former);
    pthread_t thread;
    const bool created = pthread_create(&thread, nullptr, run, argument) == 0;
    pthread_sigmask(SIG_SETMASK, &former, nullptr);
    return created;
}

} // namespace

/// Lives on the stack of the starter, who doesn't touch the thread's object once it may have deleted itself.
struct CTThread::Launch
{
    CTThread* thread;
    CTEvent begun{false, false};
};

CTThread::CTThread() : m_stopEvent(true, false) {}

CTThread::~CTThread()
{
    if (m_joinable && IsRunning() && pthread_equal(m_thread, pthread_self())) {
        pthread_detach(m_thread);
        *m_deleted = true;
        return;
    }
    Wait(kGraceTime);
    Terminate();
    JoinEnded(); // the thread may still be inside Set of the stop event
}

bool CTThread::Start()
{
    if (IsRunning())
        return false;
    JoinEnded();
    m_stopEvent.Reset();
    m_stopRequested = false;
    m_process = getpid();
    m_running = true;

    Launch launch{this};
    if (!CreateQuietThread(&CTThread::Run, &launch)) {
        m_running = false;
        return false;
    }
    CTNoCancel untilItHasBegun; // The new thread uses `launch`, which is on this stack.
    launch.begun.Wait(kWaitForever);
    return true;
}

bool CTThread::IsRunning() const { return m_running && m_process == getpid(); }

bool CTThread::Wait(uint64_t timeout)
{
    if (!IsRunning())
        return false;
    if (timeout != kWaitForever)
        RequestStop();
    CTNoCancel untilItEnds;
    m_stopEvent.Wait(timeout);
    return true;
}

bool CTThread::Terminate()
{
    CTNoCancel untilItEnds;
    if (!IsRunning() || pthread_cancel(m_thread) != 0 || pthread_join(m_thread, nullptr) != 0)
        return false;
    m_joinable = false;
    m_running = false;
    m_stopEvent.Set();
    return true;
}

uint64_t CTThread::Entry() { return m_result; }

void CTThread::Leave() {}

void* CTThread::Run(void* launch)
{
    CTThread* self = static_cast<Launch*>(launch)->thread;
    bool deleted = false;
    self->m_deleted = &deleted;
    self->m_thread = pthread_self();
    self->m_joinable = true;
    static_cast<Launch*>(launch)->begun.Set();

    uint64_t result = self->Entry();
    if (!deleted) {
        self->m_result = result;
        self->Leave();
    }
    if (!deleted) {
        self->m_running = false;
        self->m_stopEvent.Set();
    }
    return reinterpret_cast<void*>(result);
}

void CTThread::JoinEnded()
{
    CTNoCancel untilItEnds;
    if (m_joinable && m_process == getpid())
        pthread_join(m_thread, nullptr);
    m_joinable = false;
}
