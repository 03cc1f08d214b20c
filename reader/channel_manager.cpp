/// The list of channels whose events a manager hears.
#include "common/log/log.h"
#include "reader/channel.h"

#include <dlfcn.h>

CChannelManager::CChannelManager() = default;

CChannelManager::~CChannelManager() { freeChannels(CHANNEL_CLOSE_DEFAULT); }

void CChannelManager::OnChannelEvent(const CChannelEvent& event) {}

bool CChannelManager::RegisterChannel(CChannel* channel, bool automatic)
{
    LogEnter("CChannelManager::RegisterChannel(%p,%s)\n", static_cast<void*>(channel), automatic ? "AUTO" : "MANUAL");
    bool listed = false;
    for (CChannel* known : m_channels)
        listed = listed || known == channel;

    const bool registered = channel != nullptr && (listed || m_channels.PushBack(channel));
    if (channel != nullptr) {
        LogPrint(LOG_INFO, "ChannelName = %s\n", channel->GetName());
        LogPrint(LOG_INFO, "ChannelId   = 0x%.8lx\n", channel->GetId());
        LogPrint(listed ? LOG_WARNING : LOG_DEBUG, "Channel %s\n", listed ? "exists !" : "does not exist.");
    }
    if (registered) {
        channel->m_manager = this;
        channel->m_auto = channel->m_auto || automatic;
        if (channel->m_id == 0) {
            channel->m_id = ++m_lastChannelId;
            LogPrint(LOG_INFO, "Channel(%p) ID = 0x%.8lx\n", static_cast<void*>(channel), channel->GetId());
        }
    }
    LogLeave("CChannelManager::RegisterChannel( %s )\n", OkFailed(registered));
    return registered;
}

bool CChannelManager::UnregisterChannel(CChannel* channel)
{
    LogEnter("CChannelManager::UnregisterChannel(%p)\n", static_cast<void*>(channel));
    const bool found = m_channels.Remove(channel);
    if (found)
        channel->m_manager = nullptr;
    LogLeave("CChannelManager::UnregisterChannel( %s )\n", OkFailed(found));
    return found;
}

bool CChannelManager::freeChannels(unsigned long mode)
{
    LogEnter("CChannelManager::freeChannels(0x%.8lx)\n", mode);
    bool allClosed = true;
    while (m_channels.GetCount() > 0) {
        CChannel* channel = *m_channels.Begin();
        const bool closed = !channel->IsOpen() || channel->Close(mode);
        allClosed = allClosed && closed;
        m_channels.Erase(m_channels.Begin());
        channel->m_manager = nullptr;
        if (!closed && mode != CHANNEL_CLOSE_FORCE)
            LeaveAlone(channel);
        else if (closed && channel->m_auto)
            delete channel;
    }
    LogLeave("CChannelManager::freeChannels( %s )\n", OkFailed(allClosed));
    return allClosed;
}

void CChannelManager::LeaveAlone(CChannel* channel)
{
    LogPrint(LOG_WARNING, "Channel(%p) is left alone, its monitor is busy !\n", static_cast<void*>(channel));
    Dl_info module;
    if (dladdr(reinterpret_cast<void*>(&CChannelManager::LeaveAlone), &module) != 0)
        dlopen(module.dli_fname, RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE);
}
