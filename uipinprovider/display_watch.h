/// Ends this program when its dialog doesn't close in time, because its display has stalled.
#pragma once

#include "common/threads/thread.h"

#include <atomic>

/// A display far away may fall asleep. The thread that shows the dialog then waits for it, and no timer of it runs.
class CDisplayWatch final : public CTThread
{
public:
    ~CDisplayWatch() override;

    /// The dialog closes by itself after these milliseconds; it gets 5 seconds more.
    void Expect(uint64_t timeout);
    void ExpectNothing() { m_secondsLeft = 0; }

private:
    uint64_t Entry() override;

    std::atomic<int64_t> m_secondsLeft{0}; // The thread counts them: the program itself may have been stopped.
    CTEvent m_stop{true, false};
};
