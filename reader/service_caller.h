/// Makes a connection's calls to the PC/SC service, so that its user doesn't hang with the service.
#pragma once

#include "reader/service_thread.h"

#include <functional>

class CServiceCaller final : public CServiceThread
{
public:
    /// Takes the context over, and releases it at the end.
    explicit CServiceCaller(long context) : m_context(context) {}

    /// Makes the call on this thread, and waits for its result, however long a card takes. When the service hangs, it
    /// is SCARD_E_NO_SERVICE, and the call is left behind: so it must own all that it uses. It runs in CallService,
    /// where the thread can be cancelled at any instruction: it may log or allocate only after a CallService of its
    /// own.
    long Make(std::function<long()> call);

    /// Waits for the event for as long as the service answers others. False without it.
    static bool Await(CTEvent& event, uint64_t timeout);
    /// As far as the last call has shown.
    static bool DoesServiceHang();
    /// Grows each time that the service is found to hang: connections have been lost then.
    static unsigned GetHangCount();

private:
    uint64_t Entry() override;
    void Wake() override { m_hasCall.Set(); }

    const long m_context;
    CTEvent m_hasCall{false, false};
    CTEvent m_hasResult{false, false};
    std::function<long()> m_call;
    long m_result = 0;
};
