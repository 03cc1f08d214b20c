#include "reader/service_caller.h"

#include "common/threads/no_cancel.h"
#include "reader/pcsc_call.h"

#include <unistd.h>
#include <winscard.h>

namespace {

// A card may take minutes for a command, or another program with the card. Then the service still answers others.
constexpr uint64_t kPatience = 3000;
constexpr uint64_t kLongestAnswer = 5000;

std::atomic<pid_t> g_hangingProcess{0}; // A forked child has to see for itself.
std::atomic<unsigned> g_hangCount{0};

/// Ends when the service has answered.
class CServiceProbe final : public CServiceThread
{
public:
    bool HasAnswer() const { return m_hasAnswer; }

private:
    uint64_t Entry() override
    {
        ForbidCancel();
        long context = 0;
        if (CallService([&] { return EstablishContext(SCARD_SCOPE_SYSTEM, &context); }) == SCARD_S_SUCCESS)
            CallService([&] { return ReleaseContext(context); });
        m_hasAnswer = true;
        g_hangingProcess = 0;
        return 0;
    }

    std::atomic<bool> m_hasAnswer{false};
};

bool DoesServiceAnswer()
{
    CServiceThread::Owner<CServiceProbe> probe(new CServiceProbe);
    if (!probe->Start())
        return true; // Who knows?
    probe->End(kLongestAnswer);
    if (probe->HasAnswer())
        return true;
    ++g_hangCount;
    g_hangingProcess = getpid();
    if (probe->HasAnswer()) // at this moment, and the probe may not have seen the process noted
        g_hangingProcess = 0;
    return false;
}

} // namespace

bool CServiceCaller::DoesServiceHang() { return g_hangingProcess == getpid(); }

unsigned CServiceCaller::GetHangCount() { return g_hangCount; }

bool CServiceCaller::Await(CTEvent& event, uint64_t timeout)
{
    for (uint64_t waited = 0; event.Wait(kPatience) != kWaitObtained; waited += kPatience)
        if (waited + kPatience >= timeout || DoesServiceHang() || !DoesServiceAnswer())
            return false;
    return true;
}

long CServiceCaller::Make(std::function<long()> call)
{
    CTNoCancel untilTheAnswer; // Nobody else would take it.
    if (!IsAtWork())
        return SCARD_E_NO_SERVICE; // The thread that was left behind still uses m_call.
    m_call = std::move(call);
    m_hasCall.Set();
    if (Await(m_hasResult, kWaitForever))
        return m_result;
    End(0);
    return SCARD_E_NO_SERVICE;
}

uint64_t CServiceCaller::Entry()
{
    ForbidCancel();
    for (m_hasCall.Wait(kWaitForever); !IsStopRequested(); m_hasCall.Wait(kWaitForever)) {
        m_result = CallService(m_call);
        m_call = nullptr;
        m_hasResult.Set();
    }
    LogPcscResult("SCardReleaseContext", CallService([this] { return ReleaseContext(m_context); }));
    return 0;
}
