/// The log as datagrams.
#include "common/log/log_writer.h"

#include <cerrno>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

bool Resolve(const std::string& host, sockaddr_in* address)
{
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_DGRAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0)
        return false;
    *address = *reinterpret_cast<sockaddr_in*>(found->ai_addr);
    freeaddrinfo(found);
    return address->sin_addr.s_addr != INADDR_BROADCAST;
}

class CLogUdp : public CLogWriter
{
public:
    CLogUdp(int socket, const sockaddr_in& address, unsigned pause)
        : m_socket(socket), m_address(address), m_pause(pause)
    {}
    ~CLogUdp() override { close(m_socket); }

    bool Write(const std::string& text, uint64_t) override
    {
        for (size_t sent = 0; sent < text.size();) {
            ssize_t count = sendto(m_socket, text.data() + sent, text.size() - sent, 0,
                                   reinterpret_cast<const sockaddr*>(&m_address), sizeof m_address);
            const bool failed = count <= 0 && errno != EINTR;
            if (m_pause > 0)
                usleep(m_pause);
            if (failed)
                return false;
            sent += count > 0 ? static_cast<size_t>(count) : 0;
        }
        return true;
    }

private:
    const int m_socket;
    const sockaddr_in m_address;
    const unsigned m_pause;
};

} // namespace

std::unique_ptr<CLogWriter> OpenLogUdp(const CLogTarget& target, unsigned pause)
{
    sockaddr_in address{};
    if (target.number > 0xFFFF || !Resolve(target.path, &address))
        return nullptr;
    address.sin_port = htons(static_cast<uint16_t>(target.number));
    int handle = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    return handle < 0 ? nullptr : std::make_unique<CLogUdp>(handle, address, pause);
}
