// What becomes of slots and tokens when readers and cards come and go. Runs on the channel's monitor thread.

#include "pkcs11/api/log_frame.h"
#include "pkcs11/manager.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"
#include "pkcs11/slots/token_makers.h"

#include <cxxabi.h>
#include <unistd.h>

namespace {

/// Takes the manager lock, but gives up when the channel stops: whoever stops it may hold the lock and wait for us.
class CEventLock
{
public:
    CEventLock(CTMutex& mutex, std::atomic<int>& waitingEvents, const CChannel* channel)
        : m_mutex(mutex), m_channel(channel)
    {
        constexpr useconds_t kStep = 1000;
        ++waitingEvents;
        while (!(m_held = mutex.TryLock()) && !IsStopping())
            usleep(kStep);
        --waitingEvents;
    }
    ~CEventLock()
    {
        if (m_held)
            m_mutex.Unlock();
    }
    /// False also when the channel has stopped meanwhile: then its slots may be gone.
    bool LetsWork() const { return m_held && !IsStopping(); }

    CEventLock(const CEventLock&) = delete;
    CEventLock& operator=(const CEventLock&) = delete;

private:
    bool IsStopping() const { return m_channel != nullptr && m_channel->IsStopping(); }

    CTMutex& m_mutex;
    const CChannel* m_channel;
    bool m_held;
};

void LogTrouble() { LogPrint(LOG_EXCEPTION, "CP11Manager::OnChannelEvent( )\n"); }

/// Nothing but a cancellation leaves the monitor thread's work: an exception would end the application.
template <typename Work>
void RunGuarded(const Work& work)
{
    try {
        work();
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        LogTrouble();
    }
}

/// The token of the first class that knows the card and can prepare it.
std::unique_ptr<CP11Token> MakeKnownToken(CP11Slot* slot)
{
    if (slot == nullptr || slot->GetChannel() == nullptr)
        return nullptr;
    for (const token_maker* make = kTokenMakers; *make != nullptr; ++make) {
        std::unique_ptr<CP11Token> token = (*make)(slot);
        if (!token->IsKnown())
            continue;
        try {
            token->Initialize();
            return token;
        } catch (const CP11Exception& e) {
            LogPrint(LOG_EXCEPTION, "CP11Manager::detectToken( 0x%.8lx [ %s ] )\n", e.GetCode(),
                     GetCkrName(e.GetCode()));
        }
    }
    return nullptr;
}

} // namespace

void CP11Manager::OnChannelEvent(const CChannelEvent& event)
{
    const struct
    {
        unsigned long bit;
        const char* name;
        void (CP11Manager::*handle)(CP11Slot&);
    } steps[] = {
        {EVT_CHANNEL_READER_DISCONNECTED, "EVT_CHANNEL_READER_DISCONNECTED", &CP11Manager::HandleReaderDisconnected},
        {EVT_CHANNEL_READER_CONNECTED, "EVT_CHANNEL_READER_CONNECTED", &CP11Manager::HandleReaderConnected},
        {EVT_CHANNEL_CARD_INSERTED, "EVT_CHANNEL_CARD_INSERTED", &CP11Manager::HandleCardInserted},
        {EVT_CHANNEL_CARD_REMOVED, "EVT_CHANNEL_CARD_REMOVED", &CP11Manager::HandleCardRemoved},
    };

    LogEnter("CP11Manager::OnChannelEvent(%p)\n", static_cast<const void*>(&event));
    CEventLock lock(m_mutex, m_waitingEvents, event.GetChannel());
    if (lock.LetsWork() && !m_closing)
        if (CP11Slot* slot = FindOrAddSlot(event))
            for (const auto& step : steps)
                if ((event.GetEvent() & step.bit) != 0) {
                    LogPrint(LOG_INFO, "Slot[ %p ( %d ) '%s' ] -> %s\n", static_cast<void*>(slot),
                             static_cast<int>(slot->GetULong(SLOT_A_ID)), slot->GetString(SLOT_A_NAME), step.name);
                    RunGuarded([&] { (this->*step.handle)(*slot); });
                }
    LogLeave("CP11Manager::OnChannelEvent( )\n");
}

CP11Slot* CP11Manager::FindOrAddSlot(const CChannelEvent& event)
{
    CChannel* channel = event.GetChannel();
    const char* readerName = event.GetReaderName();
    LogPrint(LOG_INFO, "Channel(%s) = %p\n", channel != nullptr ? channel->GetName() : "NULL",
             static_cast<void*>(channel));
    LogPrint(LOG_INFO, "Reader      = %s\n", readerName);
    LogPrint(LOG_INFO, "Event       = 0x%.8lx\n", event.GetEvent());

    CP11Slot* slot = getSlot(readerName);
    LogPrint(LOG_INFO, slot != nullptr ? "Slot(%s) exists.\n" : "Slot(%s) does not exist.\n", readerName);
    if (slot == nullptr)
        RunGuarded([&] {
            try {
                slot = AddSlot(channel, readerName);
            } catch (const CP11Exception& e) {
                LogPrint(LOG_EXCEPTION, "CP11Manager::OnChannelEvent( 0x%.8lx [ %s ] )\n", e.GetCode(),
                         GetCkrName(e.GetCode()));
            }
        });
    return slot;
}

CP11Slot* CP11Manager::AddSlot(CChannel* channel, const char* readerName)
{
    auto slot = std::make_unique<CP11Slot>(channel);
    if (!slot->SetString(SLOT_A_NAME, readerName) || !m_slots.PushBack(slot.get()))
        throw CP11Exception(CKR_HOST_MEMORY);
    slot->SetULong(SLOT_A_ID, ++m_lastSlotId);
    slot->SetBool(SLOT_A_PLUGGEN_IN, CK_TRUE);
    return slot.release();
}

void CP11Manager::MarkChanged(CP11Slot& slot)
{
    slot.SetBool(SLOT_A_CHANGED, CK_TRUE);
    m_waits.Signal();
}

void CP11Manager::HandleReaderDisconnected(CP11Slot& slot)
{
    if (!RemoveTokens(slot))
        LogTrouble();
    slot.SetBool(SLOT_A_CARD_INSERTED, CK_FALSE);
    slot.SetBool(SLOT_A_PLUGGEN_IN, CK_FALSE);
    MarkChanged(slot);
}

void CP11Manager::HandleReaderConnected(CP11Slot& slot)
{
    slot.SetBool(SLOT_A_PLUGGEN_IN, CK_TRUE);
    MarkChanged(slot);
}

void CP11Manager::HandleCardInserted(CP11Slot& slot)
{
    // The report is repeated for a card that another program has held exclusively: its token stays.
    if (FindToken(&slot) == nullptr) {
        std::unique_ptr<CP11Token> token;
        RunGuarded([&] { token = detectToken(&slot); });
        if (token && !m_tokens.PushBack(token.get()))
            token.reset();
        slot.SetBool(SLOT_A_CARD_INSERTED, token != nullptr);
        if (!token)
            return;
        token.release()->SetString(TOKEN_A_MODULE_NAME, m_moduleName.c_str());
    }
    MarkChanged(slot);
}

void CP11Manager::HandleCardRemoved(CP11Slot& slot)
{
    if (!RemoveTokens(slot)) {
        LogTrouble();
        return;
    }
    slot.SetBool(SLOT_A_CARD_INSERTED, CK_FALSE);
    MarkChanged(slot);
}

void CP11Manager::removeToken(CP11Token* token)
{
    CLogFrame("CP11Manager::removeToken", "%p", static_cast<void*>(token)).Run([&] { m_tokens.Remove(token); });
}

bool CP11Manager::RemoveTokens(const CP11Slot& slot)
{
    bool removed = false;
    while (CP11Token* found = FindToken(&slot)) {
        removeToken(found);
        std::unique_ptr<CP11Token> token(found);
        RunGuarded([&] { token->Finalize(); });
        removed = true;
    }
    return removed;
}

void CP11Manager::RemoveSlotsOf(const CChannel* channel)
{
    CTMutexLocker lock(m_mutex);
    for (auto it = m_slots.Begin(); it != m_slots.End();) {
        auto current = it;
        ++it;
        CP11Slot* slot = *current;
        if (slot->GetChannel() != channel)
            continue;
        RemoveTokens(*slot);
        m_slots.Erase(current);
        delete slot;
    }
    if (m_slots.GetCount() == 0)
        m_lastSlotId = -1;
}

std::unique_ptr<CP11Token> CP11Manager::detectToken(CP11Slot* slot)
{
    std::unique_ptr<CP11Token> token;
    CLogFrame("CP11Manager::detectToken", "%p", static_cast<void*>(slot)).Run([&] {
        token = MakeKnownToken(slot);
        return token.get();
    });
    return token;
}
