/*
 * Builds a PKCS#11 module whose readers and cards are played by a test. CreateReaderChannel
 * supplies a channel that reports one reader with a card while it opens and then publishes itself
 * in g_channel, through which PlayEvent sends further events. The maker in kTokenMakers builds
 * tokens that count themselves in g_tokens and look at g_trouble to see whether they should
 * misbehave. These globals are atomic because test threads change them while other threads are
 * inside the module.
 */
#include "tests/pkcs11/module/scripted/scripted_module.h"

#include "common/edition.h"
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/reader_channel.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"
#include "pkcs11/slots/token_makers.h"
#include "reader/channel.h"

#include <atomic>
#include <cstdlib>
#include <unistd.h>

namespace {

std::atomic<int> g_tokens{0};
std::atomic<int> g_trouble{TOKEN_TROUBLE_NONE};

class CScriptedChannel;
// Not an owner. It is null until an Open succeeds and again after that channel's Close.
std::atomic<CScriptedChannel*> g_channel{nullptr};

/// One reader with a card is there from the beginning.
class CScriptedChannel final : public CChannel
{
public:
    CScriptedChannel() : CChannel(CHANNEL_TYPE_PCSC, "PCSC") {}
    ~CScriptedChannel() override { Close(CHANNEL_CLOSE_DEFAULT); }

    bool Open(unsigned long) override
    {
        m_open = true;
        RaiseEvent("First Reader 00 00", EVT_CHANNEL_READER_FOUND | EVT_CHANNEL_READER_CONNECTED);
        RaiseEvent("First Reader 00 00", EVT_CHANNEL_CARD_INSERTED);
        // The failure comes after both events, so the caller already holds a slot and perhaps a
        // token that it has to drop again.
        if (g_trouble == TOKEN_TROUBLE_CHANNEL_FAILS) {
            Close(CHANNEL_CLOSE_FORCE);
            return false;
        }
        g_channel = this;
        return true;
    }
    bool Close(unsigned long) override
    {
        SetStopping(true);
        // A failed exchange writes the current value into its first argument, hence the copy. If
        // g_channel is null or holds another channel it stays as it is, so the destructor may
        // close a second time.
        CScriptedChannel* self = this;
        g_channel.compare_exchange_strong(self, nullptr);
        m_open = false;
        return true;
    }
    bool IsOpen() override { return m_open; }

    using CChannel::RaiseEvent;

private:
    bool m_open = false;
};

/// Opens sessions and refuses the rest, as the base does.
class CScriptedToken final : public CP11Token
{
public:
    explicit CScriptedToken(CP11Slot* slot) : CP11Token(slot) { ++g_tokens; }
    ~CScriptedToken() override { --g_tokens; }

    bool IsKnown() override
    {
        // An int is not a CP11Exception, so a handler for that class alone lets it through.
        if (g_trouble == TOKEN_TROUBLE_IS_KNOWN_THROWS)
            throw 1;
        return g_trouble != TOKEN_TROUBLE_UNKNOWN_CARD;
    }
    void Initialize() override
    {
        if (g_trouble == TOKEN_TROUBLE_INITIALIZE_FAILS)
            throw CP11Exception(CKR_DEVICE_ERROR);
    }
    void Finalize() override
    {
        // Thrown before the base class has done its part of the work.
        if (g_trouble == TOKEN_TROUBLE_FINALIZE_THROWS)
            throw CP11Exception(CKR_DEVICE_REMOVED);
        CP11Token::Finalize();
    }

    void OpenSession(CK_FLAGS flags, CK_VOID_PTR, CK_NOTIFY, CK_SESSION_HANDLE_PTR phSession) override
    {
        if (g_trouble == TOKEN_TROUBLE_SLOW_SESSIONS)
            usleep(100000);
        auto session = std::make_unique<CP11Session>(this, 0);
        session->SetULong(SESSION_A_FLAGS, flags);
        // The handle carries the slot id above the low 16 bits: slot 1 and session number 1 give
        // 0x10001.
        session->SetULong(SESSION_A_ID, (m_slot->GetULong(SLOT_A_ID) << 16) | ++m_lastSessionNumber);
        *phSession = session->GetULong(SESSION_A_ID);
        m_sessions.PushBack(session.release());
    }
    void CloseSession(CK_SESSION_HANDLE hSession) override
    {
        // Takes back the ownership that OpenSession released, so the session is deleted when this
        // scope ends, after its removal.
        std::unique_ptr<CP11Session> session(GetSession(hSession));
        removeSession(session.get());
    }
    void GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo) override
    {
        GetSession(hSession)->GetInfo(pInfo);
    }
};

/// The test names its configuration file before it loads the module.
const char* GetConfigPath()
{
    const char* path = getenv("SCRIPTED_MODULE_CONFIG");
    return path != nullptr ? path : "/nonexistent.cfg";
}

} // namespace

// Before the load hook reads it.
__attribute__((init_priority(101))) const edition_identity kEdition = {
    "scriptedp11", "1.0", GetConfigPath(), "Test", "Scripted module",
};

const token_maker kTokenMakers[] = {
    [](CP11Slot* slot) -> std::unique_ptr<CP11Token> { return std::make_unique<CScriptedToken>(slot); },
    nullptr,
};

std::unique_ptr<CChannel> CreateReaderChannel() { return std::make_unique<CScriptedChannel>(); }

__attribute__((visibility("default"))) void PlayEvent(const char* readerName, unsigned long event)
{
    // The event is raised on the caller's thread. Without an open channel it is dropped.
    if (CScriptedChannel* channel = g_channel)
        channel->RaiseEvent(readerName, event);
}

__attribute__((visibility("default"))) int CountTokens() { return g_tokens; }
__attribute__((visibility("default"))) void SetTokenTrouble(int trouble) { g_trouble = trouble; }
