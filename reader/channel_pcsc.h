/// The channel to real readers, through the PC/SC service.
#pragma once

#include "reader/channel.h"

#include <memory>

/// Any thread may call it; no lock is held while the service or a card is asked.
class CChannelPCSC final : public CChannel
{
public:
    /// Without a context of the caller's the channel makes its own. An owned context is released by Close.
    explicit CChannelPCSC(long context = 0, bool owner = true);
    ~CChannelPCSC() override;

    /// Asks whether the PC/SC service is there: 0, or the PC/SC error; "no readers" means that it is.
    static unsigned long CheckService(unsigned long scope);

    /// Succeeds without service or readers, too: the monitor waits for them.
    bool Open(unsigned long scope) override;
    bool Close(unsigned long mode) override;
    bool IsOpen() override;

    CCardConnection* Connect(const char* readerName, unsigned long share, unsigned long protocols) override;
    bool Disconnect(CCardConnection* connection, unsigned long disposition) override;
    bool Reconnect(CCardConnection* connection) override;
    bool BeginExclusive(CCardConnection* connection) override;
    bool EndExclusive(CCardConnection* connection) override;
    bool Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer) override;
    bool Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out) override;

private:
    class CChannelPCSCMonitor;
    class CChannelCardConnector;
    struct State;

    std::unique_ptr<State> m_state;
};
