/// What all channels share: the connection's epochs, the answers of a channel that can nothing, the scoped transaction.
#include "reader/channel.h"

#include "common/log/log.h"

CCardConnection::CCardConnection(unsigned long type, const char* readerName, unsigned long protocol, const CBuffer& atr)
    : m_type(type), m_readerName(readerName != nullptr ? readerName : ""), m_atr(atr), m_protocol(protocol)
{}

CCardConnection::~CCardConnection() = default;

unsigned long CCardConnection::GetCardStatus() { return CARD_STATUS_UNKNOWN; }

std::string CCardConnection::GetReaderModel() { return {}; }

const unsigned char* CCardConnection::GetATR(unsigned long* length) const
{
    if (length != nullptr)
        *length = m_atr.GetLength();
    return m_atr.GetData();
}

void CCardConnection::TransactionBegun()
{
    std::lock_guard<std::mutex> lock(m_transactionLock);
    if (m_transactionDepth++ == 0)
        m_epoch = ++m_lastEpoch;
}

void CCardConnection::TransactionEnded()
{
    std::lock_guard<std::mutex> lock(m_transactionLock);
    if (m_transactionDepth > 0 && --m_transactionDepth == 0)
        m_epoch = 0;
}

void CCardConnection::CardReset(unsigned long protocol)
{
    m_protocol = protocol;
    BeginEpoch();
}

void CCardConnection::CardUsedByReader() { BeginEpoch(); }

void CCardConnection::BeginEpoch()
{
    std::lock_guard<std::mutex> lock(m_transactionLock);
    if (m_transactionDepth > 0)
        m_epoch = ++m_lastEpoch;
}

CChannel::~CChannel()
{
    if (CChannelManager* manager = m_manager)
        manager->UnregisterChannel(this);
}

namespace {

bool Refuse(const char* operation)
{
    LogEnter("CChannel::%s()\n", operation);
    LogLeave("CChannel::%s( )\n", operation);
    return false;
}

} // namespace

bool CChannel::Open(unsigned long scope) { return Refuse(__func__); }

bool CChannel::Close(unsigned long mode) { return Refuse(__func__); }

bool CChannel::IsOpen() { return Refuse(__func__); }

std::unique_ptr<CCardConnection> CChannel::Connect(const char* readerName, unsigned long share, unsigned long protocols)
{
    Refuse(__func__);
    return nullptr;
}

std::unique_ptr<CCardConnection> CChannel::ConnectExclusive(const char* readerName, unsigned long share,
                                                            unsigned long protocols)
{
    std::unique_ptr<CCardConnection> connection = Connect(readerName, share, protocols);
    if (connection == nullptr || BeginExclusive(connection.get()))
        return connection;
    const unsigned long error = GetLastError();
    Disconnect(connection.get(), CHANNEL_CARD_LEAVE);
    Report(error);
    return nullptr;
}

bool CChannel::Disconnect(CCardConnection* connection, unsigned long disposition) { return Refuse(__func__); }

bool CChannel::Reconnect(CCardConnection* connection) { return Refuse(__func__); }

bool CChannel::BeginExclusive(CCardConnection* connection) { return Refuse(__func__); }

bool CChannel::EndExclusive(CCardConnection* connection) { return Refuse(__func__); }

bool CChannel::Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer)
{
    return Refuse(__func__);
}

bool CChannel::Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out)
{
    return Refuse(__func__);
}

std::string CChannel::GetReaderName() const
{
    std::lock_guard<std::mutex> lock(m_readerNameLock);
    return m_readerName;
}

void CChannel::SetReaderName(const char* readerName)
{
    std::lock_guard<std::mutex> lock(m_readerNameLock);
    m_readerName = readerName;
}

void CChannel::RaiseEvent(const char* readerName, unsigned long event)
{
    if (CChannelManager* manager = m_manager)
        manager->OnChannelEvent(CChannelEvent(this, readerName, event));
}

CChannelLocker::CChannelLocker(CChannel* channel, CCardConnection* connection)
    : m_channel(channel), m_connection(connection), m_held(false)
{
    LogEnter("CChannelLocker::CChannelLocker(%p,%p)\n", static_cast<void*>(channel), static_cast<void*>(connection));
    m_held = channel != nullptr && connection != nullptr && channel->BeginExclusive(connection);
    LogLeave("CChannelLocker::CChannelLocker( )\n");
}

CChannelLocker::CChannelLocker(CChannel* channel, CCardConnection* connection, bool lock)
    : m_channel(channel), m_connection(connection), m_held(false)
{
    LogEnter("CChannelLocker::CChannelLocker(%p,%p,%s)\n", static_cast<void*>(channel), static_cast<void*>(connection),
             TrueFalse(lock));
    m_held = lock && channel != nullptr && connection != nullptr && channel->BeginExclusive(connection);
    LogLeave("CChannelLocker::CChannelLocker( )\n");
}

CChannelLocker::~CChannelLocker()
{
    LogEnter("CChannelLocker::~CChannelLocker()\n");
    if (m_held)
        m_channel->EndExclusive(m_connection);
    LogLeave("CChannelLocker::~CChannelLocker( )\n");
}
