/// The connecting end of a local socket channel.
#pragma once

#include "pinui/comm_param_store.h"

#include <sys/types.h>

/// Used by one thread at a time.
class CCommClient : public CCommParamStore
{
public:
    CCommClient() = default;
    ~CCommClient() override;

    CCommClient(const CCommClient&) = delete;
    CCommClient& operator=(const CCommClient&) = delete;

    /// Tries until the time for connecting is used up, once at least.
    virtual bool Connect();
    virtual bool Disconnect();
    /// All bytes or failure. A peer that has gone never raises a signal.
    virtual bool Send(const void* data, uint64_t length);
    virtual bool Receive(void* buffer, uint64_t length);
    virtual bool IsConnected();

    /// True when a Receive would not have to wait for its first byte, also because it would fail.
    bool WaitForInput(uint32_t milliseconds) const;

    /// Only this process may be at the other end; 0 allows any. Set it before Connect.
    void SetPeerProcess(pid_t process) { m_peerProcess = process; }

    /// How long a Receive may take, in milliseconds; 0: without limit. An expired one has failed like any other.
    void SetReceiveLimit(uint32_t milliseconds) { m_receiveLimit = milliseconds; }
    /// Whether the last Receive ended at its limit.
    bool IsExpired() const { return m_expired; }

private:
    int m_socket = -1;
    pid_t m_peerProcess = 0;
    uint32_t m_receiveLimit = 0;
    bool m_expired = false;
};
