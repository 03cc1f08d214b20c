#include "uipinprovider/caller_watch.h"

#include "common/log/log.h"

#include <cerrno>
#include <csignal>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

constexpr uint64_t kInterval = 1000;  // ms
constexpr uint64_t kGraceTime = 5000; // ms
constexpr int kExitStatus = 255;      // The program always ends with this status.

} // namespace

CCallerWatch::CCallerWatch(pid_t caller, std::function<void()> onGone)
    : m_caller(caller), m_process(static_cast<int>(syscall(SYS_pidfd_open, caller, 0))), m_onGone(std::move(onGone))
{}

CCallerWatch::~CCallerWatch()
{
    m_stop.Set();
    Wait(kWaitForever);
    if (m_process >= 0)
        close(m_process);
}

bool CCallerWatch::IsGone() const
{
    if (m_process < 0)
        return kill(m_caller, 0) != 0 && errno == ESRCH;
    // Unlike its number, the handle also knows a process that its parent hasn't collected yet.
    pollfd wait = {m_process, POLLIN, 0};
    return poll(&wait, 1, 0) > 0;
}

uint64_t CCallerWatch::Entry()
{
    while (!IsGone())
        if (m_stop.Wait(kInterval) == kWaitObtained)
            return 0;
    LogPrint(LOG_WARNING, "The caller %d has gone.\n", m_caller);
    m_onGone();
    if (m_stop.Wait(kGraceTime) == kWaitTimeout)
        _exit(kExitStatus);
    return 0;
}
