#include "reader/card_connector.h"

#include "reader/pcsc_call.h"

#include <unistd.h>
#include <winscard.h>

namespace {

void GiveBack(const CPCSCCard& card)
{
    LogPcscResult("SCardDisconnect",
                  CallService([&] { return CallPcsc(SCardDisconnect, card.handle, SCARD_LEAVE_CARD); }));
    LogPcscResult("SCardReleaseContext", CallService([&] { return ReleaseContext(card.context); }));
}

} // namespace

CChannelPCSC::CChannelCardConnector::CChannelCardConnector(const char* readerName, unsigned long share,
                                                           unsigned long protocols, bool forEvent)
    : m_readerName(readerName), m_share(GetPcscShareMode(share)), m_protocols(GetPcscProtocols(protocols)),
      m_forEvent(forEvent)
{}

long CChannelPCSC::CChannelCardConnector::TakeCard(CPCSCCard& card)
{
    std::lock_guard<std::mutex> lock(m_resultLock);
    if (m_done.Wait(0) != kWaitObtained) {
        m_givenUp = true;
        RequestStop();
        return SCARD_E_TIMEOUT;
    }
    card = m_card;
    return m_result;
}

uint64_t CChannelPCSC::CChannelCardConnector::Entry()
{
    ForbidCancel();
    CPCSCCard card;
    const long result = ConnectCard(card);

    std::unique_lock<std::mutex> lock(m_resultLock);
    m_result = result;
    if (!m_givenUp) {
        m_card = card;
        m_done.Set();
        return 0;
    }
    lock.unlock();
    if (result == SCARD_S_SUCCESS)
        GiveBack(card);
    return 0;
}

long CChannelPCSC::CChannelCardConnector::ConnectCard(CPCSCCard& card) const
{
    long result = LogPcscResult("SCardEstablishContext",
                                CallService([&] { return EstablishContext(SCARD_SCOPE_SYSTEM, &card.context); }));
    if (result != SCARD_S_SUCCESS)
        return result;

    for (unsigned i = 0; i < kSharingTries; ++i) {
        result = LogPcscResult("SCardConnect", CallService([&] {
                                   return CallPcsc(SCardConnect, card.context, m_readerName.c_str(), m_share,
                                                   m_protocols, &card.handle, &card.protocol);
                               }));
        if (result != SCARD_E_SHARING_VIOLATION || IsStopRequested())
            break;
        usleep(kSharingWait * 1000);
    }
    if (result == SCARD_S_SUCCESS)
        card.reader = AskReader(card.context, m_readerName.c_str());
    else
        LogPcscResult("SCardReleaseContext", CallService([&] { return ReleaseContext(card.context); }));
    return result;
}
