#include "reader/card_connector.h"

#include "reader/pcsc_call.h"

#include <unistd.h>
#include <winscard.h>

namespace {

constexpr unsigned kKeepTime = 2000;
constexpr unsigned kKeepStep = 50; // After each step the thread looks whether it is to stop.

/// And its transaction.
void EndConnection(const CPCSCCard& card)
{
    LogPcscResult("SCardDisconnect",
                  CallService([&] { return CallPcsc(SCardDisconnect, card.handle, SCARD_LEAVE_CARD); }));
}

void EndContext(const CPCSCCard& card)
{
    LogPcscResult("SCardReleaseContext", CallService([&] { return ReleaseContext(card.context); }));
}

} // namespace

CChannelPCSC::CChannelCardConnector::CChannelCardConnector(const CPCSCRequest& request, bool forEvent)
    : m_request(request), m_forEvent(forEvent)
{}

long CChannelPCSC::CChannelCardConnector::TakeCard(CPCSCCard& card)
{
    std::lock_guard<std::mutex> lock(m_resultLock);
    if (!WaitForResult(0)) {
        m_isLate = true;
        if (!m_forEvent)
            RequestStop();
        return SCARD_E_TIMEOUT;
    }
    card = m_card;
    m_taken.Set();
    return m_result;
}

bool CChannelPCSC::CChannelCardConnector::IsRefused() const
{
    return !HasReachedCard() && m_result == SCARD_E_SHARING_VIOLATION;
}

uint64_t CChannelPCSC::CChannelCardConnector::Entry()
{
    ForbidCancel();
    CPCSCCard card;
    const long result = ConnectCard(card);
    {
        std::lock_guard<std::mutex> lock(m_resultLock);
        m_result = result;
        if (result == SCARD_S_SUCCESS)
            m_card = card;
        m_done.Set();
    }
    if (result == SCARD_S_SUCCESS)
        KeepCard(card);
    return 0;
}

/// Until it is taken. Nobody else can use it meanwhile, so not for long.
void CChannelPCSC::CChannelCardConnector::KeepCard(const CPCSCCard& card)
{
    for (unsigned kept = 0; kept < kKeepTime && !IsStopRequested(); kept += kKeepStep)
        if (m_taken.Wait(kKeepStep) == kWaitObtained)
            return;
    {
        std::lock_guard<std::mutex> lock(m_resultLock);
        if (m_taken.Wait(0) == kWaitObtained)
            return;
        m_result = SCARD_E_TIMEOUT;
    }
    EndConnection(card);
    EndContext(card);
}

long CChannelPCSC::CChannelCardConnector::ConnectCard(CPCSCCard& card) const
{
    long result = LogPcscResult("SCardEstablishContext",
                                CallService([&] { return EstablishContext(SCARD_SCOPE_SYSTEM, &card.context); }));
    if (result != SCARD_S_SUCCESS)
        return result;

    for (unsigned i = 0; i < kSharingTries; ++i) {
        result = LogPcscResult("SCardConnect", CallService([&] {
                                   return CallPcsc(SCardConnect, card.context, m_request.readerName.c_str(),
                                                   GetPcscShareMode(m_request.share),
                                                   GetPcscProtocols(m_request.protocols), &card.handle, &card.protocol);
                               }));
        if (result == SCARD_S_SUCCESS && m_request.inTransaction) {
            result = LogPcscResult("SCardBeginTransaction",
                                   CallService([&] { return CallPcsc(SCardBeginTransaction, card.handle); }));
            if (result != SCARD_S_SUCCESS)
                EndConnection(card);
            const bool wasReset = result == SCARD_W_RESET_CARD || result == SCARD_W_UNPOWERED_CARD;
            if (wasReset && !IsStopRequested())
                continue; // with a new handle
        }
        if (result != SCARD_E_SHARING_VIOLATION || m_isLate)
            break;
        usleep(kSharingWait * 1000);
    }
    card.isInTransaction = m_request.inTransaction;
    if (result == SCARD_S_SUCCESS)
        card.reader = AskReader(card.context, m_request.readerName.c_str());
    else
        EndContext(card);
    return result;
}
