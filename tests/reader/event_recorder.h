/// A manager that remembers what it hears of readers and cards.
#pragma once

#include "reader/channel.h"

#include <chrono>
#include <condition_variable>
#include <utility>
#include <vector>

class CEventRecorder : public CChannelManager
{
public:
    void OnChannelEvent(const CChannelEvent& event) override
    {
        std::lock_guard<std::mutex> lock(m_lock);
        m_events.push_back(GetText(event.GetEvent()) + event.GetReaderName());
        m_changed.notify_all();
    }

    /// The events since the last call, once there are as many as asked for and no more have come for a while.
    std::vector<std::string> Take(size_t count)
    {
        std::unique_lock<std::mutex> lock(m_lock);
        m_changed.wait_for(lock, std::chrono::seconds(10), [&] { return m_events.size() >= count; });
        m_changed.wait_for(lock, std::chrono::milliseconds(100), [&] { return m_events.size() > count; });
        return std::exchange(m_events, {});
    }

    void Forget()
    {
        std::lock_guard<std::mutex> lock(m_lock);
        m_events.clear();
    }

private:
    static std::string GetText(unsigned long event)
    {
        switch (event) {
        case EVT_CHANNEL_READER_FOUND:
            return "found ";
        case EVT_CHANNEL_READER_CONNECTED:
            return "connected ";
        case EVT_CHANNEL_READER_DISCONNECTED:
            return "disconnected ";
        case EVT_CHANNEL_CARD_INSERTED:
            return "inserted ";
        case EVT_CHANNEL_CARD_REMOVED:
            return "removed ";
        default:
            return "? ";
        }
    }

    std::mutex m_lock;
    std::condition_variable m_changed;
    std::vector<std::string> m_events;
};

/// Connects to each card that is reported, as the slot manager does.
struct CConnectingHandler : CEventRecorder
{
    void OnChannelEvent(const CChannelEvent& event) override
    {
        if (event.GetEvent() == EVT_CHANNEL_CARD_INSERTED)
            connection = event.GetChannel()->Connect(event.GetReaderName(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        CEventRecorder::OnChannelEvent(event);
    }
    std::unique_ptr<CCardConnection> connection;
};
