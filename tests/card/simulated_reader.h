/// A reader of the simulated channel: its card, and who uses it.
#pragma once

#include "reader/channel.h"
#include "tests/card/pin_pad.h"
#include "tests/card/simulated_card.h"

#include <condition_variable>
#include <memory>
#include <mutex>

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

    // For a connection, and the card that it is made to.
    unsigned long connect(const SimulatedCard* card);
    void disconnect(const CCardConnection* connection, const SimulatedCard* card, unsigned long disposition);
    unsigned long begin(CCardConnection* connection, const SimulatedCard* card, const Program& otherProgram);
    unsigned long end(CCardConnection* connection);
    unsigned long transmit(const CCardConnection* connection, const SimulatedCard* card, const Bytes& command,
                           Bytes& answer);
    unsigned long control(const CCardConnection* connection, const SimulatedCard* card, uint32_t code, const Bytes& in,
                          Bytes& out);

private:
    using Lock = std::unique_lock<std::recursive_mutex>;

    bool waitForCard(Lock& lock, const CCardConnection* connection, const SimulatedCard* card);

    std::recursive_mutex m_lock; // the other program may take the card out
    std::condition_variable_any m_free;
    std::shared_ptr<SimulatedCard> m_card;
    int m_connections = 0;
    const CCardConnection* m_holder = nullptr;
    int m_depth = 0;
    PinPad m_pinPad;
};
