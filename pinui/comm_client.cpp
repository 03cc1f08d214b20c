#include "pinui/comm_client.h"

#include "pinui/comm_address.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr std::chrono::milliseconds kAttemptPause(2);

using clock = std::chrono::steady_clock;

} // namespace

CCommClient::~CCommClient()
{
    if (IsConnected())
        Disconnect();
}

bool CCommClient::IsConnected() { return m_socket >= 0; }

bool CCommClient::Connect()
{
    if (m_socket >= 0)
        return Report(kErrorPipeConnected);
    const char* name = GetParamString(COMM_PARAM_CLIENT_PATH);
    if (name == nullptr)
        return Report(kErrorInvalidData);
    sockaddr_un address;
    if (!SetCommAddress(name, &address))
        return Report(kErrorInvalidParameter);

    const auto budget = static_cast<uint32_t>(std::min<uint64_t>(GetParamLong(COMM_PARAM_CLIENT_TIMEOUT), UINT32_MAX));
    const clock::time_point end = clock::now() + std::chrono::milliseconds(budget);
    do {
        // Without waiting: a server with a full queue is tried again like one that isn't there yet.
        const int attempt = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        if (attempt < 0)
            return Report(kErrorInvalidHandle);
        if (connect(attempt, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
            (m_peerProcess == 0 || GetCommPeerProcess(attempt) == m_peerProcess)) {
            fcntl(attempt, F_SETFL, 0);
            m_socket = attempt;
            return Report(0);
        }
        close(attempt);
        std::this_thread::sleep_for(kAttemptPause);
    } while (clock::now() < end);
    return Report(kErrorPipeNotConnected);
}

bool CCommClient::Disconnect()
{
    if (m_socket < 0)
        return Report(kErrorBrokenPipe);
    close(m_socket);
    m_socket = -1;
    return Report(0);
}

bool CCommClient::Send(const void* data, uint64_t length)
{
    if (m_socket < 0)
        return Report(kErrorBrokenPipe);
    if (data == nullptr || length == 0)
        return Report(kErrorInvalidParameter);
    const auto* next = static_cast<const uint8_t*>(data);
    while (length > 0) {
        const ssize_t count = send(m_socket, next, length, MSG_NOSIGNAL);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return Report(count < 0 ? kErrorWriteFault : kErrorBrokenPipe);
        next += count;
        length -= static_cast<uint64_t>(count);
    }
    return Report(0);
}

bool CCommClient::WaitForInput(uint32_t milliseconds) const
{
    pollfd wait = {m_socket, POLLIN, 0};
    return m_socket < 0 || poll(&wait, 1, static_cast<int>(milliseconds)) > 0;
}

bool CCommClient::Receive(void* buffer, uint64_t length)
{
    m_expired = false;
    if (m_socket < 0)
        return Report(kErrorBrokenPipe);
    if (buffer == nullptr || length == 0)
        return Report(kErrorInvalidParameter);

    const clock::time_point end = clock::now() + std::chrono::milliseconds(m_receiveLimit);
    auto* next = static_cast<uint8_t*>(buffer);
    while (length > 0) {
        if (m_receiveLimit > 0) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - clock::now()).count();
            pollfd wait = {m_socket, POLLIN, 0};
            const int ready = poll(&wait, 1, static_cast<int>(std::max<int64_t>(left, 0)));
            if (ready < 0 && errno == EINTR)
                continue;
            if (ready == 0) {
                m_expired = true;
                return Report(kErrorReadFault);
            }
        }
        const ssize_t count = recv(m_socket, next, length, 0);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return Report(count < 0 ? kErrorReadFault : kErrorBrokenPipe);
        next += count;
        length -= static_cast<uint64_t>(count);
    }
    return Report(0);
}
