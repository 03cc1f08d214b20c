#include "proxy/slot_event_waits.h"

#include <unistd.h>

namespace {

constexpr int kLongestWait = 2000; // milliseconds

} // namespace

void CSlotEventWaits::Finish()
{
    ++m_finishing;
    ++m_round;
    for (int i = 0; i < kLongestWait && m_visits > 0; ++i) {
        m_event.Set(); // wakes one
        usleep(1000);
    }
}

void CSlotEventWaits::Reopen()
{
    m_event.Reset();
    --m_finishing;
}
