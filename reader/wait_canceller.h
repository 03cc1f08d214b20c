/// Ends a wait for changes of readers early.
#pragma once

#include "reader/pcsc_call.h"
#include "reader/service_thread.h"

#include <unistd.h>

/// On a thread of its own: it asks the service, which may hang.
class CWaitCanceller final : public CServiceThread
{
public:
    /// The function calls SCardCancel. During a fork it must be that function itself, because CallPcsc waits for the
    /// fork's end.
    CWaitCanceller(long context, long (*cancel)(long)) : m_context(context), m_cancel(cancel) {}

private:
    uint64_t Entry() override
    {
        ForbidCancel();
        // Does nothing when nobody is waiting yet, hence again and again.
        while (!IsStopRequested()) {
            CallService([&] { return m_cancel(m_context); });
            for (int i = 0; i < kGlances && !IsStopRequested(); ++i)
                usleep(kGlance);
        }
        return 0;
    }

    static constexpr int kGlances = 10;
    static constexpr useconds_t kGlance = 100;

    const long m_context;
    long (*const m_cancel)(long);
};
