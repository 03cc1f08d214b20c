/// Puts a simulated card into a reader that is reached by a socket: the one of the test driver, or Debian's vpcd.
#pragma once

#include "tests/card/simulated_card.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>

/// The card is in the reader while the connection stands, and is served on a thread of the plug's own.
class CardPlug
{
public:
    explicit CardPlug(SimulatedCard& card) : m_card(card) {}
    ~CardPlug() { remove(); }

    CardPlug(const CardPlug&) = delete;
    CardPlug& operator=(const CardPlug&) = delete;

    /// The path of a Unix socket, or a TCP port of this machine. False when there is no reader.
    bool insert(const std::string& where);
    void remove();
    /// False also after the card has left by itself.
    bool isInserted() const { return m_inserted; }

    /// Whoever touches the card while it is inserted holds this.
    std::mutex& cardLock() { return m_cardLock; }

    /// Called after each command, under the card's lock.
    std::function<void()> onCommandDone;

private:
    void serve();
    bool handle(const Bytes& frame);
    bool receive(Bytes& frame);
    bool receiveAll(uint8_t* data, size_t size);
    bool send(const Bytes& answer);

    SimulatedCard& m_card;
    std::mutex m_cardLock;
    int m_socket = -1;
    std::atomic<bool> m_inserted{false};
    std::thread m_thread;
};
