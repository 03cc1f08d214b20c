#include "pinui/comm_server.h"

#include "pinui/comm_address.h"

#include <cerrno>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr uint64_t kDefaultReadSize = 256;
constexpr int kAcceptPause = 10; // ms, when connections can't be accepted

bool IsPassing(int error) { return error == EINTR || error == EAGAIN; }

struct CConnection
{
    explicit CConnection(int accepted) : socket(accepted) {}
    ~CConnection() { close(socket); }
    const int socket;
};

} // namespace

CCommServer::~CCommServer()
{
    Finalize();
    CloseSocket(); // A thread that was cancelled in Listen has left it open.
}

bool CCommServer::Initialize()
{
    CTMutexLocker lock(m_lock);
    if (m_socket >= 0)
        return Report(kErrorPipeConnected);
    const char* name = GetParamString(COMM_PARAM_SERVER_PATH);
    sockaddr_un address;
    if (name == nullptr || !SetCommAddress(name, &address))
        return Report(kErrorInvalidParameter);
    m_socket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (m_socket < 0)
        return Report(kErrorInvalidHandle);
    if (bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        CloseSocket();
        return Report(kErrorPipeNotConnected);
    }
    return Report(0);
}

bool CCommServer::IsInitialized()
{
    CTMutexLocker lock(m_lock);
    return m_socket >= 0 && !m_finalized;
}

bool CCommServer::Finalize()
{
    CTMutexLocker lock(m_lock);
    if (!IsInitialized())
        return Report(kErrorBrokenPipe);
    m_finalized = true;
    m_stop = true;
    shutdown(m_socket, SHUT_RDWR); // wakes a thread in Listen, which closes the descriptor
    if (!m_listening)
        CloseSocket();
    return Report(0);
}

void CCommServer::CloseSocket()
{
    if (m_socket >= 0)
        close(m_socket);
    m_socket = -1;
}

bool CCommServer::Listen(CCommDataProcessor* processor)
{
    if (processor == nullptr)
        return Report(kErrorInvalidParameter);
    {
        CTMutexLocker lock(m_lock);
        if (!IsInitialized())
            return Report(m_finalized ? 0 : kErrorBrokenPipe); // stopped before it began is no failure
        if (listen(m_socket, 1) != 0)
            return Report(kErrorInvalidHandle);
        m_listening = true;
    }
    Report(0);
    m_served.Set();

    while (WaitFor(m_socket, POLLIN)) {
        const int accepted = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (accepted < 0) {
            poll(nullptr, 0, kAcceptPause);
            continue;
        }
        const CConnection connection(accepted);
        if (m_peerProcess == 0 || GetCommPeerProcess(accepted) == m_peerProcess)
            ServeConnection(accepted, processor);
    }

    CTMutexLocker lock(m_lock);
    m_listening = false;
    if (m_finalized)
        CloseSocket();
    return true;
}

/// False when the server has been stopped.
bool CCommServer::WaitFor(int socket, short events)
{
    while (!m_stop) {
        pollfd waits[] = {{socket, events, 0}, {m_socket, 0, 0}};
        const int ready = poll(waits, 2, -1);
        if ((ready < 0 && !IsPassing(errno)) || (ready > 0 && waits[1].revents != 0))
            return false;
        if (ready > 0 && !m_stop)
            return true;
    }
    return false;
}

void CCommServer::ServeConnection(int connection, CCommDataProcessor* processor)
{
    while (!m_stop) {
        uint64_t expected = 0;
        if (!processor->DataReadInit(&expected)) {
            m_stop = true;
            return;
        }
        CCommDataBlob in;
        in.Set(nullptr, expected > 0 ? expected : kDefaultReadSize);
        CCommDataBlob out;
        if (!ReadRequest(connection, processor, in) || !processor->DataExecute(in, out) ||
            !SendResponse(connection, out))
            return;
    }
}

bool CCommServer::ReadRequest(int connection, CCommDataProcessor* processor, CCommDataBlob& in)
{
    uint64_t received = 0;
    do {
        uint64_t size;
        uint8_t* data = in.GetData(&size);
        if (received >= size || !WaitFor(connection, POLLIN))
            return false;
        const ssize_t count = recv(connection, data + received, size - received, 0);
        if (count < 0 && IsPassing(errno))
            continue;
        if (count <= 0)
            return false;
        received += static_cast<uint64_t>(count);
    } while (!processor->DataReadCheck(in, received));
    return true;
}

bool CCommServer::SendResponse(int connection, CCommDataBlob& out)
{
    uint64_t size;
    const uint8_t* data = out.GetData(&size);
    uint64_t sent = 0;
    while (sent < size) {
        if (!WaitFor(connection, POLLOUT))
            return false;
        const ssize_t count = send(connection, data + sent, size - sent, MSG_NOSIGNAL);
        if (count < 0 && IsPassing(errno))
            continue;
        if (count <= 0)
            return false;
        sent += static_cast<uint64_t>(count);
    }
    return size > 0;
}
