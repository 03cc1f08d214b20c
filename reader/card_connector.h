/// Connects to a card on a thread of its own: the service lets a caller wait for as long as another program holds the
/// card.
#pragma once

#include "reader/card_connection_pcsc.h"
#include "reader/channel_pcsc.h"
#include "reader/service_thread.h"

struct CPCSCRequest
{
    std::string readerName;
    unsigned long share;
    unsigned long protocols;
    bool inTransaction;

    bool operator==(const CPCSCRequest& other) const
    {
        return readerName == other.readerName && share == other.share && protocols == other.protocols &&
               inTransaction == other.inTransaction;
    }
};

class CChannelPCSC::CChannelCardConnector final : public CServiceThread
{
public:
    CChannelCardConnector(const CPCSCRequest& request, bool forEvent);

    /// True when there is a result within the time.
    bool WaitForResult(uint64_t timeout) { return m_done.Wait(timeout) == kWaitObtained; }

    /// 0 and the card, or the PC/SC error. Without a result yet it is a time-out, and the thread goes on alone. When it
    /// gets the card at last, it gives it back, but for an event handler it first keeps it a moment for a second call.
    long TakeCard(CPCSCCard& card);

    const CPCSCRequest& GetRequest() const { return m_request; }
    bool IsForEvent() const { return m_forEvent; }
    // Once there is a result.
    bool HasReachedCard() const { return m_card.handle != 0; }
    /// Another program uses the card exclusively.
    bool IsRefused() const;

private:
    uint64_t Entry() override;
    bool MayWaitForCard() const override { return true; }
    long ConnectCard(CPCSCCard& card) const;
    void KeepCard(const CPCSCCard& card);

    const CPCSCRequest m_request;
    const bool m_forEvent;

    CTEvent m_done{true, false};
    CTEvent m_taken{true, false};
    std::atomic<bool> m_isLate{false}; // The caller has gone on without the card.
    std::mutex m_resultLock;
    long m_result = -1; // There is no result yet.
    CPCSCCard m_card;
};
