/// Notices that the program which asked for the PIN has gone.
#pragma once

#include "common/threads/thread.h"

#include <functional>
#include <sys/types.h>

/// Looks once a second. Ends this program by force when it still runs 5 seconds after its caller: nobody else is left
/// to do it.
class CCallerWatch final : public CTThread
{
public:
    /// `onGone` is called once, on the watch's thread. It asks the conversation to end.
    CCallerWatch(pid_t caller, std::function<void()> onGone);
    ~CCallerWatch() override;

private:
    uint64_t Entry() override;
    bool IsGone() const;

    const pid_t m_caller;
    const int m_process; // a handle of the caller; -1 when there is none
    const std::function<void()> m_onGone;
    CTEvent m_stop{true, false};
};
