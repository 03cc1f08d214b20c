/// The serving end of a local socket channel.
#pragma once

#include "common/threads/event.h"
#include "common/threads/mutex.h"
#include "pinui/comm_data_blob.h"
#include "pinui/comm_param_store.h"

#include <atomic>
#include <sys/types.h>

/// What a server does with the bytes that arrive. Called on the thread that is in Listen.
class CCommDataProcessor
{
public:
    virtual ~CCommDataProcessor() = default;

    /// After each accept and each complete response: how many bytes to read first. False stops the server.
    virtual bool DataReadInit(uint64_t* expected) = 0;
    /// After each receive: whether `in` holds a complete request. May grow it to the size that is now expected.
    virtual bool DataReadCheck(CCommDataBlob& in, uint64_t received) = 0;
    /// Answers the request. False when there is no answer: the connection is then closed.
    virtual bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) = 0;
};

/// Serves one connection at a time, for as many requests as it brings. An object lives through Initialize, Listen and
/// Finalize once.
class CCommServer : public CCommParamStore
{
public:
    CCommServer() = default;
    ~CCommServer() override;

    CCommServer(const CCommServer&) = delete;
    CCommServer& operator=(const CCommServer&) = delete;

    virtual bool Initialize();
    /// From any thread. Ends a Listen at once, also one that waits for a request; a request being executed is finished
    /// first, but not answered.
    virtual bool Finalize();
    /// Returns when the server is stopped: by the processor or by Finalize.
    virtual bool Listen(CCommDataProcessor* processor);
    virtual bool IsInitialized();

    /// Waits until another thread has begun to take connections in Listen.
    void WaitUntilServed(uint32_t milliseconds) { m_served.Wait(milliseconds); }

    /// Only this process may connect; 0 lets everybody in. Set it before Listen.
    void SetPeerProcess(pid_t process) { m_peerProcess = process; }

private:
    bool WaitFor(int connection, short events);
    void ServeConnection(int connection, CCommDataProcessor* processor);
    bool ReadRequest(int connection, CCommDataProcessor* processor, CCommDataBlob& in);
    bool SendResponse(int connection, CCommDataBlob& out);
    void CloseSocket();

    CTMutex m_lock;
    int m_socket = -1;
    bool m_listening = false; // the descriptor is closed when nobody uses it any more
    CTEvent m_served{true, false};
    bool m_finalized = false;
    std::atomic<bool> m_stop{false};
    pid_t m_peerProcess = 0;
};
