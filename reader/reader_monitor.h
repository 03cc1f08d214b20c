/// The thread that hears of readers and cards, and tells the channel's manager.
#pragma once

#include "reader/card_connection_pcsc.h"
#include "reader/channel_pcsc.h"
#include "reader/service_thread.h"

#include <chrono>

class CChannelPCSC::CChannelPCSCMonitor final : public CServiceThread
{
public:
    explicit CChannelPCSCMonitor(CChannelPCSC& channel) : m_channel(channel) {}

    /// Starts the thread, and waits until it has reported what is there. 0 or the PC/SC error; a service that is
    /// missing is none, because the monitor waits for it.
    long Begin(unsigned long scope);

    /// Asks the thread to end; false when it is still busy with an event after that time. One that hangs with the
    /// service is left behind sooner.
    bool EndWatch(uint64_t timeout);

    /// True in an event handler.
    bool IsCurrentThread() const { return m_self == pthread_self(); }
    /// How many milliseconds an event handler may wait for a card that another program holds.
    unsigned GetConnectTimeout();
    /// For a new connection. The monitor heeds only those that an event handler makes.
    std::shared_ptr<CCardLink> GetCardLink() const { return IsCurrentThread() ? m_reportedLink : nullptr; }

private:
    struct Reader
    {
        std::string name;
        unsigned long state = 0; // as the service told it last
        std::string atr = {};    // the same; empty without a card
        bool cardReported = false;
        bool isInDoubt = false; // It may have been away during the last wait, though it looks the same.
        std::shared_ptr<CCardLink> link = std::make_shared<CCardLink>(); // of the card that was reported last
    };

    uint64_t Entry() override;
    void Leave() override;
    void SignalStart(long result);

    void WatchService();
    bool WaitForService();
    void WatchReaders();
    long UpdateReaders();
    long WaitForChange(unsigned long timeout);
    void DoubtCard(Reader& reader, const std::string& formerAtr);
    void ReportReachedCards();
    void CheckCards();
    void UpdateCard(Reader& reader, unsigned long state);
    void LoseReader(Reader& reader);
    void Report(Reader& reader, unsigned long event);

    CChannelPCSC& m_channel;
    unsigned long m_scope = 0;
    std::atomic<pthread_t> m_self{};
    std::chrono::steady_clock::time_point m_startTime;
    CTEvent m_started{true, false};
    std::atomic<long> m_startResult{0};
    CTEvent m_stop{true, false};

    std::atomic<long> m_context{0};
    std::vector<Reader> m_readers;
    std::shared_ptr<CCardLink> m_reportedLink; // of the reader whose event is being handled
    std::atomic<bool> m_isReporting{false};    // The thread is in an event handler of the manager.
    bool m_findsReaders = true;                // those that are there from the start are found; later ones only connect
    bool m_isFirstLook = false;                // at the readers and cards of a service that has just been reached
    // Readers may have gone and come back since the last look, as those of a dock. With a card in them they look the
    // same to the service, whatever card it is.
    bool m_mayHaveMissedReaders = false;
};
