/// Keeps the host from forking while the PC/SC library holds its lock for the whole process. The child would inherit
/// that lock without the thread that owns it, and wait for ever in its first PC/SC call.
#pragma once

/// A fork waits for the end of these scopes, for a second at most, and none begins during a fork. For the calls that
/// make or release a context, which hold the lock while the service answers.
class CForkDelay
{
public:
    CForkDelay();
    ~CForkDelay();

    CForkDelay(const CForkDelay&) = delete;
    CForkDelay& operator=(const CForkDelay&) = delete;
};

/// All other calls hold the lock only at their start, and may then wait for a card for minutes. So a fork waits only
/// for a moment after this.
void DelayForksForAMoment();

/// True in a child whose parent could not wait any longer, because the service hangs. PC/SC must not be called there.
bool HasInheritedPcscLock();
