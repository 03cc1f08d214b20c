/// The threads that wait for slot events, and the way C_Finalize gets them out.
#pragma once

#include "common/threads/event.h"

#include <atomic>
#include <unistd.h>

class CSlotEventWaits
{
public:
    /// One call of C_WaitForSlotEvent.
    class CVisit
    {
    public:
        explicit CVisit(CSlotEventWaits& waits) : m_waits(waits), m_round(waits.m_round) { ++waits.m_visits; }
        ~CVisit() { --m_waits.m_visits; }

        CVisit(const CVisit&) = delete;
        CVisit& operator=(const CVisit&) = delete;

        void Wait(uint64_t timeout)
        {
            if (!IsOver())
                m_waits.m_event.Wait(timeout);
        }
        /// C_Finalize runs, or has run meanwhile.
        bool IsOver() const { return m_waits.IsFinishing() || m_round != m_waits.m_round; }

    private:
        CSlotEventWaits& m_waits;
        const uint64_t m_round;
    };

    /// Wakes one visit, or the next one that comes.
    void Signal() { m_event.Set(); }

    /// Ends all visits and waits until they are gone, for at most 2 seconds. New ones end at once until Reopen.
    void Finish()
    {
        constexpr int kLongestWait = 2000; // milliseconds
        ++m_finishing;
        ++m_round;
        for (int i = 0; i < kLongestWait && m_visits > 0; ++i) {
            m_event.Set(); // Each signal wakes one waiter.
            usleep(1000);
        }
    }
    void Reopen()
    {
        m_event.Reset();
        --m_finishing;
    }
    bool IsFinishing() const { return m_finishing > 0; }

private:
    CTEvent m_event{false, false};
    std::atomic<int> m_visits{0};
    std::atomic<uint64_t> m_round{0}; // It grows with each finalisation, so that a waiter notices one.
    std::atomic<int> m_finishing{0};  // So many threads are between Finish and Reopen.
};
