#include "tests/card/simulated_channel.h"

#include <winscard.h>

namespace {

CBuffer toBuffer(const Bytes& bytes) { return CBuffer(bytes.data(), bytes.size(), true); }

Bytes toBytes(const CBuffer& buffer) { return Bytes(buffer.GetData(), buffer.GetData() + buffer.GetLength()); }

/// From the first interface bytes of the ATR.
unsigned long protocolOf(const Bytes& atr)
{
    constexpr uint8_t kNextByteNamesProtocol = 0x80;
    size_t position = 1;
    for (uint8_t bit : {0x10, 0x20, 0x40})
        position += (atr[1] & bit) != 0;
    const bool isT1 = (atr[1] & kNextByteNamesProtocol) && (atr[position + 1] & 0x0F) == 1;
    return isT1 ? CHANNEL_PROTOCOL_T1 : CHANNEL_PROTOCOL_T0;
}

} // namespace

class SimulatedChannel::Connection final : public CCardConnection
{
public:
    Connection(const char* readerName, std::shared_ptr<SimulatedReader> theReader,
               std::shared_ptr<SimulatedCard> theCard)
        : CCardConnection(CHANNEL_TYPE_PCSC, readerName, protocolOf(theCard->atr()), toBuffer(theCard->atr())),
          reader(std::move(theReader)), card(std::move(theCard))
    {}
    ~Connection() override { disconnect(CHANNEL_CARD_LEAVE); }

    unsigned long GetCardStatus() override
    {
        if (!reader)
            return CARD_STATUS_UNKNOWN;
        return reader->isConnected(this) ? CARD_STATUS_PRESENT : CARD_STATUS_ABSENT;
    }

    void disconnect(unsigned long disposition)
    {
        if (const auto left = std::exchange(reader, nullptr))
            left->disconnect(this, disposition);
    }

    std::shared_ptr<SimulatedReader> reader; // null when disconnected
    const std::shared_ptr<SimulatedCard> card;
};

void SimulatedChannel::plug(const std::string& reader, PinPadMode pinPad)
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_readers[reader] = std::make_shared<SimulatedReader>(pinPad);
    tell(reader, EVT_CHANNEL_READER_CONNECTED);
}

void SimulatedChannel::unplug(const std::string& reader)
{
    remove(reader);
    std::lock_guard<std::mutex> lock(m_lock);
    m_readers.erase(reader);
    tell(reader, EVT_CHANNEL_READER_DISCONNECTED);
}

void SimulatedChannel::insert(const std::string& reader, std::shared_ptr<SimulatedCard> card)
{
    find(reader)->setCard(std::move(card));
    std::lock_guard<std::mutex> lock(m_lock);
    tell(reader, EVT_CHANNEL_CARD_INSERTED);
}

void SimulatedChannel::remove(const std::string& reader)
{
    const auto found = find(reader);
    if (!found->getCard())
        return;
    found->setCard(nullptr);
    std::lock_guard<std::mutex> lock(m_lock);
    tell(reader, EVT_CHANNEL_CARD_REMOVED);
}

std::shared_ptr<SimulatedReader> SimulatedChannel::find(const std::string& reader)
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_readers.at(reader);
}

/// Under the lock. Before Open nobody needs to know.
void SimulatedChannel::tell(const std::string& reader, unsigned long event)
{
    if (!m_isOpen)
        return;
    m_events.emplace_back(reader, event);
    m_eventsChanged.notify_all();
}

void SimulatedChannel::waitForEvents()
{
    std::unique_lock<std::mutex> lock(m_lock);
    m_eventsChanged.wait(lock, [this] { return m_events.empty(); });
}

void SimulatedChannel::deliverEvents()
{
    std::unique_lock<std::mutex> lock(m_lock);
    while (true) {
        m_eventsChanged.wait(lock, [this] { return !m_events.empty() || IsStopping(); });
        if (IsStopping())
            break;
        const auto [reader, event] = m_events.front();
        lock.unlock();
        RaiseEvent(reader.c_str(), event);
        lock.lock();
        m_events.pop_front();
        m_eventsChanged.notify_all();
    }
    m_events.clear();
    m_eventsChanged.notify_all();
}

bool SimulatedChannel::Open(unsigned long scope)
{
    {
        std::lock_guard<std::mutex> lock(m_lock);
        if (m_isOpen)
            return Report(SCARD_S_SUCCESS);
        m_isOpen = true;
        SetStopping(false);
        for (const auto& [name, reader] : m_readers) {
            tell(name, EVT_CHANNEL_READER_FOUND);
            tell(name, EVT_CHANNEL_READER_CONNECTED);
        }
        for (const auto& [name, reader] : m_readers)
            if (reader->getCard())
                tell(name, EVT_CHANNEL_CARD_INSERTED);
        m_thread = std::thread([this] { deliverEvents(); });
    }
    waitForEvents();
    return Report(SCARD_S_SUCCESS);
}

bool SimulatedChannel::Close(unsigned long mode)
{
    {
        std::lock_guard<std::mutex> lock(m_lock);
        if (!m_isOpen)
            return Report(SCARD_S_SUCCESS);
        m_isOpen = false;
        SetStopping(true);
        m_eventsChanged.notify_all();
    }
    m_thread.join();
    return Report(SCARD_S_SUCCESS);
}

bool SimulatedChannel::IsOpen()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_isOpen;
}

std::unique_ptr<CCardConnection> SimulatedChannel::Connect(const char* readerName, unsigned long share,
                                                           unsigned long protocols)
{
    std::shared_ptr<SimulatedReader> reader;
    {
        std::lock_guard<std::mutex> lock(m_lock);
        const auto found = m_readers.find(readerName);
        if (found != m_readers.end())
            reader = found->second;
    }
    const std::shared_ptr<SimulatedCard> card = reader ? reader->getCard() : nullptr;
    unsigned long error = reader ? SCARD_E_NO_SMARTCARD : SCARD_E_UNKNOWN_READER;
    std::unique_ptr<Connection> connection;
    if (card) {
        connection = std::make_unique<Connection>(readerName, reader, card);
        error = protocols & connection->GetProtocol() ? reader->connect(connection.get(), card.get())
                                                      : SCARD_E_PROTO_MISMATCH;
    }
    if (!Report(error))
        return nullptr;
    SetReaderName(readerName);
    return connection;
}

/// Null, with the last error set, for a connection that is none.
SimulatedChannel::Connection* SimulatedChannel::check(CCardConnection* connection)
{
    auto* ours = dynamic_cast<Connection*>(connection);
    if (ours != nullptr && ours->reader)
        return ours;
    Report(SCARD_E_INVALID_PARAMETER);
    return nullptr;
}

bool SimulatedChannel::Disconnect(CCardConnection* connection, unsigned long disposition)
{
    Connection* ours = check(connection);
    if (ours == nullptr)
        return false;
    ours->disconnect(disposition);
    return Report(SCARD_S_SUCCESS);
}

bool SimulatedChannel::Reconnect(CCardConnection* connection)
{
    Connection* ours = check(connection);
    if (ours == nullptr ||
        !Report(ours->GetCardStatus() == CARD_STATUS_PRESENT ? SCARD_S_SUCCESS : SCARD_W_REMOVED_CARD))
        return false;
    ours->CardReset(ours->GetProtocol());
    return true;
}

bool SimulatedChannel::BeginExclusive(CCardConnection* connection)
{
    Connection* ours = check(connection);
    return ours != nullptr && Report(ours->reader->begin(ours, m_otherProgram));
}

bool SimulatedChannel::EndExclusive(CCardConnection* connection)
{
    Connection* ours = check(connection);
    return ours != nullptr && Report(ours->reader->end(ours));
}

/// The card may have left by itself.
unsigned long SimulatedChannel::afterCommand(const Connection& connection, unsigned long error)
{
    if (!connection.card->takeRemoval())
        return error;
    remove(connection.GetReaderName());
    return SCARD_W_REMOVED_CARD;
}

bool SimulatedChannel::Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer)
{
    Connection* ours = check(connection);
    if (ours == nullptr)
        return false;
    Bytes received;
    const unsigned long error = ours->reader->transmit(ours, toBytes(command), received);
    if (ours->card->takeToldReset())
        ours->CardReset(ours->GetProtocol());
    answer = toBuffer(received);
    return Report(afterCommand(*ours, error));
}

bool SimulatedChannel::Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out)
{
    Connection* ours = check(connection);
    if (ours == nullptr)
        return false;
    Bytes received;
    const unsigned long error =
        afterCommand(*ours, ours->reader->control(ours, static_cast<uint32_t>(code), toBytes(in), received));
    if (received.size() > out.GetLength())
        return Report(SCARD_E_INSUFFICIENT_BUFFER);
    out = toBuffer(received);
    return Report(error);
}
