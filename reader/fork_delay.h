/// Keeps the host from forking while the PC/SC library holds a lock for the whole process. The child would inherit that
/// lock without the thread that owns it, and wait for ever in its first PC/SC call.
#pragma once

/// A fork waits for the end of these scopes, for a second at most, and none begins during a fork. For the calls that
/// make or release a context, or ask about readers: they hold a lock while the service answers.
class CForkDelay
{
public:
    /// With a context, the call waits for changes in it, and is ended early by a fork.
    explicit CForkDelay(long waitingContext = 0);
    ~CForkDelay();

    CForkDelay(const CForkDelay&) = delete;
    CForkDelay& operator=(const CForkDelay&) = delete;

private:
    const bool m_waits;
};

/// All other calls hold a lock only at their start, and may then wait for a card for minutes. So a fork waits only for
/// a moment after this.
void DelayForksForAMoment();

/// True in a child whose parent could not wait any longer, because the service hangs. PC/SC must not be called there.
bool HasInheritedPcscLock();
