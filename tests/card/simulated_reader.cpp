#include "tests/card/simulated_reader.h"

#include <winscard.h>

void SimulatedReader::setCard(std::shared_ptr<SimulatedCard> card)
{
    const Lock lock(m_lock);
    m_card = std::move(card);
    m_connections.clear();
    m_holder = nullptr;
    m_depth = 0;
    m_free.notify_all();
}

std::shared_ptr<SimulatedCard> SimulatedReader::getCard()
{
    const Lock lock(m_lock);
    return m_card;
}

unsigned long SimulatedReader::connect(const CCardConnection* connection, const SimulatedCard* card)
{
    const Lock lock(m_lock);
    if (m_card.get() != card)
        return SCARD_E_NO_SMARTCARD;
    if (m_connections.empty())
        m_card->power(true);
    m_connections.insert(connection);
    return SCARD_S_SUCCESS;
}

bool SimulatedReader::isConnected(const CCardConnection* connection)
{
    const Lock lock(m_lock);
    return m_connections.count(connection) > 0;
}

void SimulatedReader::disconnect(const CCardConnection* connection, unsigned long disposition)
{
    const Lock lock(m_lock);
    if (m_connections.erase(connection) == 0)
        return;
    if (m_holder == connection) {
        m_holder = nullptr;
        m_depth = 0;
        m_free.notify_all();
    }
    if (m_connections.empty() || disposition == CHANNEL_CARD_UNPOWER)
        m_card->power(false);
    else if (disposition == CHANNEL_CARD_RESET)
        m_card->reset();
}

/// False when the connection's card is gone.
bool SimulatedReader::waitForCard(Lock& lock, const CCardConnection* connection)
{
    m_free.wait(lock, [&] { return !isConnected(connection) || m_holder == nullptr || m_holder == connection; });
    return isConnected(connection);
}

unsigned long SimulatedReader::begin(CCardConnection* connection, const Program& otherProgram)
{
    Lock lock(m_lock);
    if (!waitForCard(lock, connection))
        return SCARD_W_REMOVED_CARD;
    if (m_depth == 0 && otherProgram)
        otherProgram(*m_card);
    if (!isConnected(connection))
        return SCARD_W_REMOVED_CARD;
    m_holder = connection;
    ++m_depth;
    connection->TransactionBegun();
    return SCARD_S_SUCCESS;
}

unsigned long SimulatedReader::end(CCardConnection* connection)
{
    const Lock lock(m_lock);
    connection->TransactionEnded();
    if (m_holder != connection)
        return SCARD_E_NOT_TRANSACTED;
    if (--m_depth == 0) {
        m_holder = nullptr;
        m_free.notify_all();
    }
    return SCARD_S_SUCCESS;
}

unsigned long SimulatedReader::transmit(const CCardConnection* connection, const Bytes& command, Bytes& answer)
{
    Lock lock(m_lock);
    if (!waitForCard(lock, connection))
        return SCARD_W_REMOVED_CARD;
    const auto toCard = [this](const Bytes& frame) { return m_card->transmit(frame); };
    if (PinPad::isEscape(command)) {
        answer = m_pinPad.escape(command, toCard).value_or(Bytes{}); // empty when an entry starts
        return SCARD_S_SUCCESS;
    }
    answer = toCard(command);
    return answer.empty() ? SCARD_E_NOT_TRANSACTED : SCARD_S_SUCCESS;
}

unsigned long SimulatedReader::control(const CCardConnection* connection, uint32_t code, const Bytes& in, Bytes& out)
{
    Lock lock(m_lock);
    if (!waitForCard(lock, connection))
        return SCARD_W_REMOVED_CARD;
    const std::optional<Bytes> answer =
        m_pinPad.control(code, in, [this](const Bytes& frame) { return m_card->transmit(frame); });
    out = answer.value_or(Bytes{});
    return answer ? SCARD_S_SUCCESS : SCARD_E_UNSUPPORTED_FEATURE;
}
