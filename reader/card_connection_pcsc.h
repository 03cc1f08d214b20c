/// A card that the PC/SC service has connected, and how it comes back after another program has reset it.
#pragma once

#include "reader/channel.h"
#include "reader/service_caller.h"

#include <atomic>
#include <memory>
#include <mutex>

/// What the service says of a reader without waiting for anybody.
struct CPCSCReaderState
{
    long result = 0;
    unsigned long state = 0;
    CBuffer atr;
};
CPCSCReaderState AskReader(long context, const char* readerName);

/// What a successful SCardConnect leaves in our hands.
struct CPCSCCard
{
    long context = 0;
    long handle = 0;
    unsigned long protocol = 0;
    CPCSCReaderState reader;
    bool isInTransaction = false;
};

/// Whether a call has failed because the card or its reader has been away. It may be back, and look the same.
bool IsCardLost(long result);

class CCardConnectionPCSC;

/// Leads the reader monitor from a card that it has reported to the connection that the event handler has made to it.
class CCardLink
{
public:
    void SetConnection(CCardConnectionPCSC* connection);
    bool IsConnected();
    /// Of the card at the connection's other end; unknown also without a connection.
    unsigned long GetCardStatus();

    /// The card or its reader has been away.
    void ReportLoss() { m_isLossReported = true; }
    /// Whether that has happened since the last call.
    bool TakeLoss() { return m_isLossReported.exchange(false); }

private:
    std::mutex m_lock; // The connection lives as long as it is asked.
    CCardConnectionPCSC* m_connection = nullptr;
    std::atomic<bool> m_isLossReported{false};
};

/// All operations return 0 or the PC/SC error. One call at a time: a second thread that came into the PC/SC library
/// with the same context would stop every other thread there, too.
class CCardConnectionPCSC final : public CCardConnection
{
public:
    CCardConnectionPCSC(const char* readerName, const CPCSCCard& card, unsigned long share, unsigned long protocols,
                        std::shared_ptr<CCardLink> link);
    ~CCardConnectionPCSC() override;

    /// Never waits, neither for a command of ours nor for another program.
    unsigned long GetCardStatus() override;
    /// The same without a line in the log, whose order the reader monitor would change.
    unsigned long LookForCard();
    std::string GetReaderModel() override;

    long Disconnect(unsigned long disposition);
    long Reconnect();
    // Transactions nest. Only the outermost one goes to the service, where each call costs as much as a card command.
    long BeginTransaction();
    long EndTransaction();

    long Transmit(const CBuffer& command, CBuffer& answer);
    long Control(unsigned long code, const CBuffer& in, CBuffer& out);

private:
    /// What was done since the card has last answered. The answer may have got lost. Or the card has no power or
    /// protocol: the service reports the loss of power a moment before it happens, and whoever connects anew in between
    /// has such a card. Or its supply was interrupted, and only a reset makes it speak again.
    enum class ESilence
    {
        None, // it has answered the last command
        Noticed,
        ConnectedAnew,
        Reset,
    };

    /// The memory that a call reads and writes. The call may outlive its caller, when the service hangs.
    struct Exchange;
    template <typename Function, typename... Args>
    long MakeCall(const std::shared_ptr<Exchange>& exchange, Function function, Args... args);

    /// Makes the call, and again after a reconnect when the card has been reset.
    template <typename Call>
    long CallCard(const char* name, const Call& call);
    long ReconnectCard();
    long ReconnectHandle(unsigned long disposition, unsigned long& protocol);
    /// A card that another program has switched off is reported like one that was reset. The service switches it on for
    /// a new connection, but not for one that reconnects. A reset would do, too, but two modules that answer each reset
    /// with another would go on for ever. Fails when another card has come meanwhile: it must not get the PIN of this
    /// one.
    long ConnectAnew(unsigned long& protocol);
    /// For the result of a command, after which a card that stays silent is reset.
    void WatchSilence(long result);
    void ResetSilentCard();
    /// Whether the service still knows the connection.
    bool IsKnown();
    unsigned long AskCardStatus();
    /// False also in a forked child, which must not write into its parent's conversation with the service.
    bool IsUsable() const;
    bool IsInTransaction() const { return GetEpoch() != 0; }

    const std::shared_ptr<CCardLink> m_link; // null when no event handler has made the connection
    std::mutex m_callLock;
    const CServiceThread::Owner<CServiceCaller> m_caller;
    const long m_context;
    long m_handle; // 0 once disconnected
    ESilence m_silence = ESilence::None;
    const unsigned long m_share;
    const unsigned long m_protocols;
    const unsigned long m_cardCounter; // tells this card from the next one
    std::atomic<unsigned long> m_status{CARD_STATUS_PRESENT};
};
