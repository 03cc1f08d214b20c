/// Connects to a card on a thread of its own: the service lets a caller wait for as long as another program holds the
/// card.
#pragma once

#include "reader/card_connection_pcsc.h"
#include "reader/channel_pcsc.h"
#include "reader/service_thread.h"

class CChannelPCSC::CChannelCardConnector final : public CServiceThread
{
public:
    CChannelCardConnector(const char* readerName, unsigned long share, unsigned long protocols, bool forEvent);

    /// True when there is a result within the time.
    bool WaitForResult(uint64_t timeout) { return m_done.Wait(timeout) == kWaitObtained; }

    /// 0 and the card, or the PC/SC error. Without a result yet it is a time-out, and the thread goes on alone: it
    /// gives the card back as soon as it gets it.
    long TakeCard(CPCSCCard& card);

    const std::string& GetReaderName() const { return m_readerName; }
    /// After the end of a thread that was left alone.
    bool HasReachedCardForEvent() const { return m_forEvent && m_result == 0; }

private:
    uint64_t Entry() override;
    long ConnectCard(CPCSCCard& card) const;

    const std::string m_readerName;
    const unsigned long m_share;
    const unsigned long m_protocols;
    const bool m_forEvent;

    CTEvent m_done{true, false};
    std::mutex m_resultLock;
    bool m_givenUp = false;
    long m_result = -1; // There is no result yet.
    CPCSCCard m_card;
};
