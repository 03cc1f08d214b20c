#include "reader/channel_pcsc.h"

#include "common/log/log.h"
#include "reader/card_connector.h"
#include "reader/fork_delay.h"
#include "reader/pcsc_call.h"
#include "reader/reader_monitor.h"

#include <algorithm>
#include <utility>
#include <winscard.h>

namespace {

constexpr uint64_t kForcedCloseTimeout = 5000;
constexpr uint64_t kCloseTimeout = 30000;
constexpr uint64_t kReturnTimeout = 3000; // A wait for readers that hung with the service lasts another second.
constexpr unsigned kConnectTimeout = 30000;
constexpr unsigned kConnectStep = 50; // After each step the caller looks whether the channel is being closed.

} // namespace

CChannelPCSC::CChannelPCSC() : CChannel(CHANNEL_TYPE_PCSC, "PCSC"), m_monitor(new CChannelPCSCMonitor(*this)) {}

CChannelPCSC::CChannelPCSC(long context, bool isOwner) : CChannelPCSC() { m_ownedContext = isOwner ? context : 0; }

CChannelPCSC::~CChannelPCSC()
{
    if (IsOpen() || m_ownedContext != 0)
        Close(CHANNEL_CLOSE_DEFAULT);
}

long CChannelPCSC::CheckService(unsigned long scope)
{
    long context = 0;
    long result = EstablishContext(GetPcscScope(scope), &context);
    if (result == SCARD_S_SUCCESS) {
        DWORD length = 0;
        result = AskPcsc(SCardListReaders, context, nullptr, nullptr, &length);
        ReleaseContext(context);
    } else if (result != SCARD_E_NO_SERVICE && result != SCARD_E_SERVICE_STOPPED) {
        LogEnter("CChannelPCSC::CheckService(0x%.8lx)\n", scope);
        if (LogPcscResult("SCardEstablishContext", result) == SCARD_F_COMM_ERROR)
            result = SCARD_E_NO_SERVICE;
        LogLeave("CChannelPCSC::CheckService( 0x%.8lx )\n", result);
    }
    return result;
}

bool CChannelPCSC::Open(unsigned long scope)
{
    LogEnter("CChannelPCSC::Open(0x%.8lx)\n", scope);
    long error = SCARD_S_SUCCESS;
    if (!m_monitor->IsAtWork()) {
        LogPrint(LOG_INFO, "Try to start PCSC monitor.\n");
        SetStopping(false);
        CServiceThread::FreeThoseLeftBehind(kReturnTimeout);
        error = HasInheritedPcscLock() ? SCARD_E_NO_SERVICE : m_monitor->Begin(scope);
        if (error == SCARD_S_SUCCESS) {
            LogPrint(LOG_INFO, "The PCSC monitor ACTIVE.\n");
        } else {
            LogPrint(LOG_ERROR, "Starting of the PCSC monitor has failed !\n");
            Close(CHANNEL_CLOSE_DEFAULT);
        }
    }
    const bool opened = Report(error);
    LogLeave("CChannelPCSC::Open( %s )\n", OkFailed(opened));
    return opened;
}

bool CChannelPCSC::Close(unsigned long mode)
{
    LogEnter("CChannelPCSC::Close(0x%.8lx)\n", mode);
    LogPrint(LOG_INFO, "PCSC monitor status : %s\n", m_monitor->IsAtWork() ? "ACTIVE" : "INACTIVE");
    bool closed = true;
    SetStopping(true);
    if (m_monitor->IsAtWork()) {
        LogPrint(LOG_INFO, "Try to stop PCSC monitor.\n");
        LogPrint(LOG_INFO, "Wait for PCSC monitor.\n");
        closed = m_monitor->EndWatch(mode == CHANNEL_CLOSE_FORCE ? kForcedCloseTimeout : kCloseTimeout);
        if (closed)
            LogPrint(LOG_INFO, "The PCSC monitor now INACTIVE.\n");
    }
    EndLateConnectors();
    if (mode == CHANNEL_CLOSE_FORCE)
        CServiceThread::CancelThoseLeftBehind();
    else
        CServiceThread::FreeThoseLeftBehind(0);
    if (m_ownedContext != 0)
        LogPcscResult("SCardReleaseContext", ReleaseContext(std::exchange(m_ownedContext, 0)));
    Report(closed ? SCARD_S_SUCCESS : SCARD_E_TIMEOUT);
    LogLeave("CChannelPCSC::Close( %s )\n", OkFailed(closed));
    return closed;
}

void CChannelPCSC::EndLateConnectors()
{
    std::vector<CServiceThread::Owner<CChannelCardConnector>> connectors;
    std::lock_guard<std::mutex> lock(m_lateConnectorsLock);
    connectors.swap(m_lateConnectors);
}

bool CChannelPCSC::IsOpen()
{
    LogEnter("CChannelPCSC::IsOpen()\n");
    const bool open = m_monitor->IsAtWork();
    LogLeave("CChannelPCSC::IsOpen( %s )\n", open ? "YES" : "NO");
    return open;
}

std::unique_ptr<CCardConnection> CChannelPCSC::Connect(const char* readerName, unsigned long share,
                                                       unsigned long protocols)
{
    return MakeConnection(readerName, share, protocols, false);
}

std::unique_ptr<CCardConnection> CChannelPCSC::ConnectExclusive(const char* readerName, unsigned long share,
                                                                unsigned long protocols)
{
    return MakeConnection(readerName, share, protocols, true);
}

std::unique_ptr<CCardConnection> CChannelPCSC::MakeConnection(const char* readerName, unsigned long share,
                                                              unsigned long protocols, bool inTransaction)
{
    LogEnter("CChannelPCSC::Connect(%s,0x%.8lx,0x%.8lx)\n", readerName != nullptr ? readerName : "NULL", share,
             protocols);
    CPCSCCard card;
    long error = SCARD_E_INVALID_PARAMETER;
    if (readerName != nullptr)
        error = m_monitor->IsAtWork() ? ConnectCard({readerName, share, protocols, inTransaction}, card)
                                      : SCARD_E_NO_SERVICE;

    std::unique_ptr<CCardConnection> connection;
    if (error == SCARD_S_SUCCESS) {
        connection.reset(new (std::nothrow)
                             CCardConnectionPCSC(readerName, card, share, protocols, m_monitor->GetCardLink()));
        if (connection != nullptr) {
            SetReaderName(readerName);
        } else {
            LogPrint(LOG_ERROR, "Can not create card connection object!\n");
            ReleaseContext(card.context);
            error = SCARD_E_NO_MEMORY;
        }
    } else if (const auto link = m_monitor->GetCardLink(); link != nullptr && IsCardLost(error)) {
        link->ReportLoss();
    }
    Report(error);
    LogLeave("CChannelPCSC::Connect( %p )\n", static_cast<void*>(connection.get()));
    return connection;
}

long CChannelPCSC::ConnectCard(const CPCSCRequest& request, CPCSCCard& card)
{
    // An event handler holds everybody up, and is asked again when the card can be had.
    const bool inEvent = m_monitor->IsCurrentThread();
    if (inEvent)
        if (const auto reached = std::move(m_reachedCard))
            if (reached->GetRequest() == request && reached->TakeCard(card) == SCARD_S_SUCCESS)
                return SCARD_S_SUCCESS;

    CServiceThread::Owner<CChannelCardConnector> connector(new CChannelCardConnector(request, inEvent));
    if (!connector->Start())
        return SCARD_E_NO_MEMORY;
    const unsigned timeout = inEvent ? m_monitor->GetConnectTimeout() : kConnectTimeout;
    for (unsigned waited = 0; waited < timeout && !IsStopping(); waited += kConnectStep)
        if (connector->WaitForResult(kConnectStep))
            break;

    const long error = connector->TakeCard(card);
    if (error == SCARD_E_TIMEOUT) {
        std::lock_guard<std::mutex> lock(m_lateConnectorsLock);
        m_lateConnectors.push_back(std::move(connector));
    }
    return error;
}

bool CChannelPCSC::HasLateConnectors()
{
    std::lock_guard<std::mutex> lock(m_lateConnectorsLock);
    return !m_lateConnectors.empty();
}

bool CChannelPCSC::IsCardAwaited(const std::string& readerName)
{
    std::lock_guard<std::mutex> lock(m_lateConnectorsLock);
    return std::any_of(m_lateConnectors.begin(), m_lateConnectors.end(), [&](const auto& connector) {
        return connector->IsForEvent() && connector->GetRequest().readerName == readerName;
    });
}

std::vector<CServiceThread::Owner<CChannelPCSC::CChannelCardConnector>> CChannelPCSC::TakeLateResults()
{
    std::vector<CServiceThread::Owner<CChannelCardConnector>> ended;
    std::lock_guard<std::mutex> lock(m_lateConnectorsLock);
    for (auto connector = m_lateConnectors.begin(); connector != m_lateConnectors.end();) {
        if (!(*connector)->WaitForResult(0)) {
            ++connector;
            continue;
        }
        if ((*connector)->IsForEvent())
            ended.push_back(std::move(*connector));
        connector = m_lateConnectors.erase(connector);
    }
    return ended;
}
