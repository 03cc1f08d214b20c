/// A reader of the simulated channel: its card, and who uses it.
#pragma once

#include "reader/channel.h"
#include "tests/card/pin_pad.h"
#include "tests/card/simulated_card.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

/// Results are PC/SC errors, 0 for success. The connections stand for different programs: each waits while another
/// one holds the card.
class SimulatedReader
{
public:
    using Program = std::function<void(SimulatedCard&)>;

    explicit SimulatedReader(PinPadMode pinPad) : m_pinPad(pinPad) {}

    /// Null takes the card out.
    void setCard(std::shared_ptr<SimulatedCard> card);
    std::shared_ptr<SimulatedCard> getCard();
    PinPad& pinPad() { return m_pinPad; }

    /// To this card, as long as it is in the reader.
    unsigned long connect(const CCardConnection* connection, const SimulatedCard* card);
    /// Not after the card has left, even when it has come back.
    bool isConnected(const CCardConnection* connection);
    void disconnect(const CCardConnection* connection, unsigned long disposition);
    unsigned long begin(CCardConnection* connection, const Program& otherProgram);
    unsigned long end(CCardConnection* connection);
    unsigned long transmit(const CCardConnection* connection, const Bytes& command, Bytes& answer);
    unsigned long control(const CCardConnection* connection, uint32_t code, const Bytes& in, Bytes& out);

private:
    using Lock = std::unique_lock<std::recursive_mutex>;

    bool waitForCard(Lock& lock, const CCardConnection* connection);

    std::recursive_mutex m_lock; // the other program may take the card out
    std::condition_variable_any m_free;
    std::shared_ptr<SimulatedCard> m_card;
    std::set<const CCardConnection*> m_connections;
    const CCardConnection* m_holder = nullptr;
    int m_depth = 0;
    PinPad m_pinPad;
};
