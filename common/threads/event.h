/// An event that threads set and wait for.
#pragma once

#include "common/threads/mutex.h"

#include <cstdint>

constexpr uint64_t kWaitForever = ~uint64_t{0};
constexpr uint32_t kWaitObtained = 0;
constexpr uint32_t kWaitTimeout = 258;

class CTEvent
{
public:
    /// A manual event wakes all waiters and stays set; an automatic one wakes one waiter, who clears it.
    CTEvent(bool manualReset, bool initiallySignalled);
    // The condition is left as it is: destroying it frees nothing, and waits for ever in a forked child whose parent's
    // threads were waiting on it.
    ~CTEvent() = default;

    CTEvent(const CTEvent&) = delete;
    CTEvent& operator=(const CTEvent&) = delete;

    bool Set();
    bool Reset();

    /// kWaitObtained or kWaitTimeout. Milliseconds; 0 tests without waiting.
    uint32_t Wait(uint64_t timeout);

private:
    CTMutex m_lock;
    pthread_cond_t m_condition; // on the monotonic clock
    const bool m_manualReset;
    bool m_signalled;
};
