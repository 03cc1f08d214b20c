/// The way to readers and cards: a channel, the connections made through it, and the manager that hears its events.
#pragma once

#include "common/bytes/byte_buffer.h"
#include "common/last_error.h"
#include "common/list.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

// Bits of a channel event; one event may carry several.
constexpr unsigned long EVT_CHANNEL_READER_FOUND = 0x1000000;
constexpr unsigned long EVT_CHANNEL_READER_CONNECTED = 0x2000000;
constexpr unsigned long EVT_CHANNEL_READER_DISCONNECTED = 0x4000000;
constexpr unsigned long EVT_CHANNEL_CARD_INSERTED = 0x8000000;
constexpr unsigned long EVT_CHANNEL_CARD_REMOVED = 0x10000000;

constexpr unsigned long CHANNEL_TYPE_PCSC = 1;

// Open; any other value is the user's scope.
constexpr unsigned long CHANNEL_SCOPE_USER = 1;
constexpr unsigned long CHANNEL_SCOPE_SYSTEM = 2;

// Close; any other value waits up to 30 s for the monitor, not 5 s.
constexpr unsigned long CHANNEL_CLOSE_DEFAULT = 0;
constexpr unsigned long CHANNEL_CLOSE_FORCE = 16;

// Connect
constexpr unsigned long CHANNEL_SHARE_EXCLUSIVE = 0x10000;
constexpr unsigned long CHANNEL_SHARE_SHARED = 0x20000;
constexpr unsigned long CHANNEL_SHARE_DIRECT = 0x30000;
constexpr unsigned long CHANNEL_PROTOCOL_T0 = 0x100;
constexpr unsigned long CHANNEL_PROTOCOL_T1 = 0x200;

// Disconnect; any other value leaves the card as it is.
constexpr unsigned long CHANNEL_CARD_LEAVE = 0;
constexpr unsigned long CHANNEL_CARD_RESET = 0x200000;
constexpr unsigned long CHANNEL_CARD_UNPOWER = 0x300000;
constexpr unsigned long CHANNEL_CARD_EJECT = 0x400000;

constexpr unsigned long CARD_STATUS_UNKNOWN = 0;
constexpr unsigned long CARD_STATUS_ABSENT = 1;
constexpr unsigned long CARD_STATUS_PRESENT = 2;

/// A connection to the card in one reader. Made by CChannel::Connect; its owner disconnects it.
class CCardConnection
{
public:
    CCardConnection(unsigned long type, const char* readerName, unsigned long protocol, const CBuffer& atr);
    virtual ~CCardConnection();

    CCardConnection(const CCardConnection&) = delete;
    CCardConnection& operator=(const CCardConnection&) = delete;

    virtual unsigned long GetCardStatus();
    /// What the reader calls itself, where its driver tells; else empty.
    virtual std::string GetReaderModel();

    unsigned long GetType() const { return m_type; }
    /// CHANNEL_PROTOCOL_T0 or CHANNEL_PROTOCOL_T1.
    unsigned long GetProtocol() const { return m_protocol; }
    const char* GetReaderName() const { return m_readerName.c_str(); }
    const unsigned char* GetATR(unsigned long* length) const;

    /// Another program, or the reader by itself, can have used the card when this number is not the one seen before. It
    /// is 0 outside a transaction, where nothing keeps others off the card.
    unsigned long GetEpoch() const { return m_epoch; }

    // For the channel, which tells the connection what has become of its card.
    void TransactionBegun();
    void TransactionEnded();
    void CardReset(unsigned long protocol);
    /// The reader has spoken to it by itself, which ends secure messaging.
    void CardUsedByReader();

private:
    void BeginEpoch();

    const unsigned long m_type;
    const std::string m_readerName;
    const CBuffer m_atr;
    std::atomic<unsigned long> m_protocol;

    std::mutex m_transactionLock;
    unsigned m_transactionDepth = 0;
    unsigned long m_lastEpoch = 0;
    std::atomic<unsigned long> m_epoch{0};
};

class CChannelManager;

/// The base answers every operation with false or null. Failures leave their reason in GetLastError.
class CChannel : public CLastError
{
public:
    CChannel() : CChannel(0, "") {}
    virtual ~CChannel();

    CChannel(const CChannel&) = delete;
    CChannel& operator=(const CChannel&) = delete;

    /// Delivers the readers and cards that are there to the manager before it returns.
    [[nodiscard]] virtual bool Open(unsigned long scope);
    virtual bool Close(unsigned long mode);
    virtual bool IsOpen();

    [[nodiscard]] virtual std::unique_ptr<CCardConnection> Connect(const char* readerName, unsigned long share,
                                                                   unsigned long protocols);
    /// Connect and BeginExclusive in one step, whose time-out holds for both.
    [[nodiscard]] virtual std::unique_ptr<CCardConnection> ConnectExclusive(const char* readerName, unsigned long share,
                                                                            unsigned long protocols);
    virtual bool Disconnect(CCardConnection* connection, unsigned long disposition);
    [[nodiscard]] virtual bool Reconnect(CCardConnection* connection);

    /// Transactions of one connection nest. Prefer CChannelLocker.
    [[nodiscard]] virtual bool BeginExclusive(CCardConnection* connection);
    virtual bool EndExclusive(CCardConnection* connection);

    [[nodiscard]] virtual bool Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer);
    /// The length of `out` is the room for the answer; it is cut to what came back.
    [[nodiscard]] virtual bool Control(CCardConnection* connection, unsigned long code, const CBuffer& in,
                                       CBuffer& out);

    const char* GetName() const { return m_name; }
    unsigned long GetType() const { return m_type; }
    unsigned long GetId() const { return m_id; }
    /// Of the last successful Connect.
    std::string GetReaderName() const;

    /// True from the moment Close asks the monitor to stop. An event handler that waits for a lock must then give up.
    bool IsStopping() const { return m_stopping; }

protected:
    /// The name is a constant text.
    CChannel(unsigned long type, const char* name) : m_type(type), m_name(name) {}

    CChannelManager* GetManager() const { return m_manager; }
    void RaiseEvent(const char* readerName, unsigned long event);

    void SetReaderName(const char* readerName);
    void SetStopping(bool stopping) { m_stopping = stopping; }

private:
    friend class CChannelManager;

    const unsigned long m_type;
    const char* const m_name;
    unsigned long m_id = 0;
    bool m_auto = false;
    std::atomic<CChannelManager*> m_manager{nullptr};
    std::atomic<bool> m_stopping{false};

    mutable std::mutex m_readerNameLock;
    std::string m_readerName;
};

/// Keeps other programs off the card for the length of a scope. Never throws; ask IsHeld where it matters.
class CChannelLocker
{
public:
    CChannelLocker(CChannel* channel, CCardConnection* connection);
    CChannelLocker(CChannel* channel, CCardConnection* connection, bool lock);
    ~CChannelLocker();

    CChannelLocker(const CChannelLocker&) = delete;
    CChannelLocker& operator=(const CChannelLocker&) = delete;

    bool IsHeld() const { return m_held; }

    /// Leaves the transaction open beyond this scope; whoever calls this calls CChannel::EndExclusive one day.
    void Detach() { m_held = false; }

private:
    CChannel* const m_channel;
    CCardConnection* const m_connection;
    bool m_held;
};

class CChannelEvent
{
public:
    CChannelEvent(CChannel* channel, const char* readerName, unsigned long event)
        : m_channel(channel), m_readerName(readerName), m_event(event)
    {}

    CChannel* GetChannel() const { return m_channel; }
    const char* GetReaderName() const { return m_readerName; }
    unsigned long GetEvent() const { return m_event; }

private:
    CChannel* m_channel;
    const char* m_readerName;
    unsigned long m_event;
};

/// Base of whoever wants to hear of readers and cards.
class CChannelManager
{
public:
    CChannelManager();
    virtual ~CChannelManager();

    CChannelManager(const CChannelManager&) = delete;
    CChannelManager& operator=(const CChannelManager&) = delete;

    /// Called on the channel's monitor thread, one event at a time.
    virtual void OnChannelEvent(const CChannelEvent& event);

    /// An `automatic` channel is deleted when the channels are released.
    bool RegisterChannel(CChannel* channel, bool automatic);
    bool UnregisterChannel(CChannel* channel);

protected:
    /// Closes and forgets all channels. The result tells whether each could be closed.
    bool freeChannels(unsigned long mode);
    /// For a channel that can't be closed, because its monitor is busy with an event and doesn't come to an end. The
    /// thread still needs the channel, and this code: both stay in memory.
    static void LeaveAlone(CChannel* channel);

    CTList<CChannel*> m_channels;
    unsigned long m_lastChannelId = 0;
};
