/// A thread that calls the PC/SC library, and may hang there with the service.
#pragma once

#include "common/threads/thread.h"

#include <memory>

/// While the service hangs, the library comes back from no call, and holds locks of the whole process meanwhile. They
/// would stay locked if the thread were cancelled. So it is left behind, with its object, and ends when the service
/// answers at last. Once it has been asked to stop, it may touch only what it owns.
class CServiceThread : public CTThread
{
public:
    /// Asks the thread to stop, and leaves it behind when it doesn't within the time.
    void End(uint64_t timeout);

    /// False, too, for a thread that was left behind.
    bool IsAtWork() const { return IsRunning() && !m_isLeftBehind; }

    /// Frees those that were left behind and have ended since, or do so within the time. Keeps this module loaded while
    /// others need its code.
    static void FreeThoseLeftBehind(uint64_t timeout);
    /// When the module is being unloaded already.
    static void CancelThoseLeftBehind();

    /// Ends the thread. One that is left behind outlives its owner.
    struct Deleter
    {
        void operator()(CServiceThread* thread) const;
    };
    template <typename Thread>
    using Owner = std::unique_ptr<Thread, Deleter>;

private:
    /// For a thread that waits for work: it has been asked to stop.
    virtual void Wake() {}
    /// True when another program with the card may keep the thread, too, and for any time.
    virtual bool MayWaitForCard() const { return false; }

    void ListAsLeftBehind();
    /// The last one to release the thread deletes it.
    void Release();

    std::atomic<int> m_users{1}; // the owner, and the list of those that were left behind
    std::atomic<bool> m_isLeftBehind{false};
    CServiceThread* m_nextLeftBehind = nullptr;
};
