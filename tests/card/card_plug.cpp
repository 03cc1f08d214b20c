#include "tests/card/card_plug.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

namespace {

// A frame of one byte is a control.
constexpr uint8_t kPowerOff = 0;
constexpr uint8_t kPowerOn = 1;
constexpr uint8_t kReset = 2;
constexpr uint8_t kAtrWanted = 4;

int connectTo(int family, const void* address, size_t size)
{
    const int fd = socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd >= 0 && connect(fd, static_cast<const sockaddr*>(address), size) == 0)
        return fd;
    close(fd);
    return -1;
}

int connectTo(const std::string& where)
{
    if (where.find_first_not_of("0123456789") != std::string::npos) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        if (where.size() >= sizeof address.sun_path)
            return -1;
        std::strcpy(address.sun_path, where.c_str());
        return connectTo(AF_UNIX, &address, sizeof address);
    }
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(std::strtoul(where.c_str(), nullptr, 10)));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int fd = connectTo(AF_INET, &address, sizeof address);
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return fd;
}

} // namespace

bool CardPlug::insert(const std::string& where)
{
    remove();
    m_socket = connectTo(where);
    if (m_socket < 0)
        return false;
    m_inserted = true;
    m_thread = std::thread([this] { serve(); });
    return true;
}

void CardPlug::remove()
{
    if (!m_thread.joinable())
        return;
    shutdown(m_socket, SHUT_RDWR);
    m_thread.join();
    close(m_socket);
}

void CardPlug::serve()
{
    for (Bytes frame; receive(frame) && handle(frame);) {
    }
    shutdown(m_socket, SHUT_RDWR);
    std::lock_guard<std::mutex> lock(m_cardLock);
    m_card.power(false);
    m_inserted = false;
}

/// False when the card leaves the reader.
bool CardPlug::handle(const Bytes& frame)
{
    std::lock_guard<std::mutex> lock(m_cardLock);
    if (frame.size() == 1) {
        switch (frame[0]) {
        case kPowerOff:
        case kPowerOn:
            m_card.power(frame[0] == kPowerOn);
            return true;
        case kReset:
            m_card.reset();
            return true;
        case kAtrWanted:
            return send(m_card.atr());
        }
    }
    const Bytes answer = m_card.transmit(frame);
    if (onCommandDone)
        onCommandDone();
    return !m_card.takeRemoval() && send(answer); // an empty frame when the card says nothing
}

bool CardPlug::receive(Bytes& frame)
{
    uint8_t length[2];
    if (!receiveAll(length, sizeof length))
        return false;
    frame.resize(static_cast<size_t>(length[0] << 8 | length[1]));
    return receiveAll(frame.data(), frame.size());
}

bool CardPlug::receiveAll(uint8_t* data, size_t size)
{
    while (size > 0) {
        // vpcd sends length and bytes apart, and waits for our acknowledgement in between. The option wears off.
        const int on = 1;
        setsockopt(m_socket, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
        const ssize_t received = recv(m_socket, data, size, 0);
        if (received <= 0)
            return false;
        data += received;
        size -= static_cast<size_t>(received);
    }
    return true;
}

bool CardPlug::send(const Bytes& answer)
{
    const Bytes frame = twoBytes(answer.size()) + answer;
    return ::send(m_socket, frame.data(), frame.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(frame.size());
}
