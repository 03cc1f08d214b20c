/// The channel to real readers, through the PC/SC service.
#pragma once

#include "reader/channel.h"
#include "reader/service_thread.h"

#include <memory>
#include <vector>

struct CPCSCCard;
struct CPCSCRequest;

/// Any thread may call it. The monitor and every connection have a PC/SC context of their own, because the PC/SC
/// library stops all threads of the process when two of them meet in one context.
class CChannelPCSC final : public CChannel
{
public:
    CChannelPCSC();
    /// Takes over a context that the caller has established. Close releases it when the channel is its owner.
    CChannelPCSC(long context, bool isOwner);
    ~CChannelPCSC() override;

    /// 0 when the service runs and has a reader; otherwise the PC/SC code that tells what is missing.
    static long CheckService(unsigned long scope);

    /// Succeeds without service or readers, too: the monitor waits for them.
    [[nodiscard]] bool Open(unsigned long scope) override;
    /// False when the monitor is still busy with an event after the time that the mode allows.
    bool Close(unsigned long mode) override;
    bool IsOpen() override;

    /// Waits up to 30 s for a card that another program holds; in an event handler 1 s, or until Open has lasted
    /// 5 s. A card that an event handler gave up is reported again when the other program has done, and then the
    /// handler gets it at once.
    [[nodiscard]] std::unique_ptr<CCardConnection> Connect(const char* readerName, unsigned long share,
                                                           unsigned long protocols) override;
    [[nodiscard]] std::unique_ptr<CCardConnection> ConnectExclusive(const char* readerName, unsigned long share,
                                                                    unsigned long protocols) override;
    bool Disconnect(CCardConnection* connection, unsigned long disposition) override;
    [[nodiscard]] bool Reconnect(CCardConnection* connection) override;
    [[nodiscard]] bool BeginExclusive(CCardConnection* connection) override;
    bool EndExclusive(CCardConnection* connection) override;
    [[nodiscard]] bool Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer) override;
    [[nodiscard]] bool Control(CCardConnection* connection, unsigned long code, const CBuffer& in,
                               CBuffer& out) override;

private:
    class CChannelPCSCMonitor;
    class CChannelCardConnector;

    std::unique_ptr<CCardConnection> MakeConnection(const char* readerName, unsigned long share,
                                                    unsigned long protocols, bool inTransaction);
    long ConnectCard(const CPCSCRequest& request, CPCSCCard& card);

    bool HasLateConnectors();
    /// An event handler has given it up, but its connector goes on.
    bool IsCardAwaited(const std::string& readerName);
    /// Those of event handlers that have a result now.
    std::vector<CServiceThread::Owner<CChannelCardConnector>> TakeLateResults();
    void EndLateConnectors();

    const CServiceThread::Owner<CChannelPCSCMonitor> m_monitor;
    long m_ownedContext = 0; // that was taken over

    CServiceThread::Owner<CChannelCardConnector> m_reachedCard; // for the event handler that the monitor calls
    std::mutex m_lateConnectorsLock;
    std::vector<CServiceThread::Owner<CChannelCardConnector>>
        m_lateConnectors; // given up, but still waiting for their card
};
