#include "reader/card_connection_pcsc.h"

#include "common/bytes/secure_bytes.h"
#include "common/log/log.h"
#include "reader/generation.h"
#include "reader/pcsc_call.h"

#include <PCSC/reader.h>
#include <algorithm>
#include <unistd.h>
#include <winscard.h>

namespace {

constexpr int kResetTries = 3;

constexpr const char* kStatusNames[] = {"CARD_STATUS_UNKNOWN", "CARD_STATUS_ABSENT", "CARD_STATUS_PRESENT"};

constexpr size_t kLongestName = 260;
constexpr uint64_t kReleaseTimeout = 3000;

unsigned long GetCardCounter(const CPCSCReaderState& reader) { return reader.state >> 16; }

} // namespace

void CCardLink::SetConnection(CCardConnectionPCSC* connection)
{
    const std::lock_guard<std::mutex> lock(m_lock);
    m_connection = connection;
}

bool CCardLink::IsConnected()
{
    const std::lock_guard<std::mutex> lock(m_lock);
    return m_connection != nullptr;
}

unsigned long CCardLink::GetCardStatus()
{
    const std::lock_guard<std::mutex> lock(m_lock);
    return m_connection != nullptr ? m_connection->LookForCard() : CARD_STATUS_UNKNOWN;
}

bool IsCardLost(long result)
{
    constexpr long kLosses[] = {SCARD_E_INVALID_VALUE,  SCARD_E_INVALID_HANDLE, SCARD_E_READER_UNAVAILABLE,
                                SCARD_E_UNKNOWN_READER, SCARD_E_NO_SMARTCARD,   SCARD_W_REMOVED_CARD};
    return std::find(std::begin(kLosses), std::end(kLosses), result) != std::end(kLosses);
}

/// SCardStatus would tell the same, but not before other programs have ended their transactions.
CPCSCReaderState AskReader(long context, const char* readerName)
{
    SCARD_READERSTATE reader{};
    reader.szReader = readerName;
    CPCSCReaderState answer;
    answer.result = LogPcscResult("SCardGetStatusChange",
                                  CallService([&] { return AskPcsc(SCardGetStatusChange, context, 0, &reader, 1); }));
    answer.state = reader.dwEventState;
    answer.atr.Append(reader.rgbAtr, std::min<DWORD>(reader.cbAtr, sizeof reader.rgbAtr));
    return answer;
}

CCardConnectionPCSC::CCardConnectionPCSC(const char* readerName, const CPCSCCard& card, unsigned long share,
                                         unsigned long protocols, std::shared_ptr<CCardLink> link)
    : CCardConnection(CHANNEL_TYPE_PCSC, readerName, GetChannelProtocol(card.protocol), card.reader.atr),
      m_link(std::move(link)), m_caller(new CServiceCaller(card.context)), m_context(card.context),
      m_handle(card.handle), m_share(share), m_protocols(protocols), m_cardCounter(GetCardCounter(card.reader))
{
    if (!m_caller->Start())
        ReleaseContext(card.context); // or nobody would end the transaction
    if (card.isInTransaction)
        TransactionBegun();
    if (m_link)
        m_link->SetConnection(this);
}

CCardConnectionPCSC::~CCardConnectionPCSC()
{
    if (m_link)
        m_link->SetConnection(nullptr);
    m_caller->End(kReleaseTimeout);
}

bool CCardConnectionPCSC::IsUsable() const { return m_handle != 0 && m_caller->IsAtWork(); }

struct CCardConnectionPCSC::Exchange
{
    std::string readerName;
    SCARDHANDLE handle = 0;
    DWORD protocol = 0;
    CSecureBytes sent;
    CSecureBytes received;
    DWORD length = 0;
};

template <typename Function, typename... Args>
long CCardConnectionPCSC::MakeCall(const std::shared_ptr<Exchange>& exchange, Function function, Args... args)
{
    const long result = m_caller->Make([exchange, function, args...] { return CallPcsc(function, args...); });
    if (IsCardLost(result)) {
        m_status = CARD_STATUS_ABSENT; // for the monitor, which may look while this thread is still busy here
        if (m_link)
            m_link->ReportLoss();
    }
    return result;
}

/// Most calls wait for other programs, or for a long command of theirs. These don't: SCardStatus in a transaction of
/// ours, and outside it the end of one that never began.
bool CCardConnectionPCSC::IsKnown()
{
    return !IsCardLost(IsInTransaction() ? MakeCall(nullptr, SCardStatus, m_handle, nullptr, nullptr, nullptr, nullptr,
                                                    nullptr, nullptr)
                                         : MakeCall(nullptr, SCardEndTransaction, m_handle, SCARD_LEAVE_CARD));
}

unsigned long CCardConnectionPCSC::AskCardStatus()
{
    if (!IsUsable())
        return CARD_STATUS_UNKNOWN;
    const auto reader = std::make_shared<CPCSCReaderState>();
    const long result = m_caller->Make([reader, context = m_context, name = std::string(GetReaderName())] {
        *reader = AskReader(context, name.c_str());
        return reader->result;
    });
    if (result != SCARD_S_SUCCESS || reader->state & (SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE))
        return CARD_STATUS_UNKNOWN;
    // A reader that has been away can look the same, with the same card or another.
    const bool there = reader->state & SCARD_STATE_PRESENT && GetCardCounter(*reader) == m_cardCounter && IsKnown();
    return there ? CARD_STATUS_PRESENT : CARD_STATUS_ABSENT;
}

unsigned long CCardConnectionPCSC::LookForCard()
{
    std::unique_lock<std::mutex> lock(m_callLock, std::try_to_lock);
    if (lock.owns_lock())
        m_status = AskCardStatus();
    return m_status;
}

unsigned long CCardConnectionPCSC::GetCardStatus()
{
    LogEnter("CCardConnectionPCSC::GetCardStatus()\n");
    const unsigned long status = LookForCard();
    LogLeave("CCardConnectionPCSC::GetCardStatus( %s )\n", kStatusNames[status]);
    return status;
}

std::string CCardConnectionPCSC::GetReaderModel()
{
    std::lock_guard<std::mutex> lock(m_callLock);
    if (!IsUsable())
        return {};
    const auto exchange = std::make_shared<Exchange>();
    exchange->received.resize(kLongestName);
    exchange->length = kLongestName - 1;
    if (LogPcscResult("SCardGetAttrib(SCARD_ATTR_VENDOR_IFD_TYPE)",
                      MakeCall(exchange, SCardGetAttrib, m_handle, SCARD_ATTR_VENDOR_IFD_TYPE,
                               exchange->received.data(), &exchange->length)) != 0)
        return {};
    return reinterpret_cast<const char*>(exchange->received.data());
}

long CCardConnectionPCSC::Disconnect(unsigned long disposition)
{
    std::lock_guard<std::mutex> lock(m_callLock);
    if (!IsUsable())
        return SCARD_E_INVALID_PARAMETER;
    const long result =
        LogPcscResult("SCardDisconnect", MakeCall(nullptr, SCardDisconnect, m_handle, GetPcscDisposition(disposition)));
    if (result == SCARD_S_SUCCESS) {
        m_caller->End(kReleaseTimeout);
        m_handle = 0;
    }
    return result;
}

long CCardConnectionPCSC::Reconnect()
{
    std::lock_guard<std::mutex> lock(m_callLock);
    return IsUsable() ? ReconnectCard() : SCARD_E_INVALID_PARAMETER;
}

long CCardConnectionPCSC::ConnectAnew(unsigned long& protocol)
{
    const auto exchange = std::make_shared<Exchange>();
    exchange->readerName = GetReaderName();
    const long result =
        LogPcscResult("SCardConnect", MakeCall(exchange, SCardConnect, m_context, exchange->readerName.c_str(),
                                               GetPcscShareMode(m_share), GetPcscProtocols(m_protocols),
                                               &exchange->handle, &exchange->protocol));
    if (result == SCARD_S_SUCCESS) {
        const bool isSameCard = AskCardStatus() == CARD_STATUS_PRESENT;
        LogPcscResult("SCardDisconnect",
                      MakeCall(nullptr, SCardDisconnect, isSameCard ? m_handle : exchange->handle, SCARD_LEAVE_CARD));
        if (!isSameCard)
            return SCARD_W_REMOVED_CARD;
        m_handle = exchange->handle;
        protocol = exchange->protocol;
    }
    return result;
}

long CCardConnectionPCSC::ReconnectHandle(unsigned long disposition, unsigned long& protocol)
{
    const auto exchange = std::make_shared<Exchange>();
    const long result =
        LogPcscResult("SCardReconnect", MakeCall(exchange, SCardReconnect, m_handle, GetPcscShareMode(m_share),
                                                 GetPcscProtocols(m_protocols), disposition, &exchange->protocol));
    protocol = exchange->protocol;
    return result;
}

long CCardConnectionPCSC::ReconnectCard()
{
    unsigned long protocol = 0;
    long result = SCARD_E_SHARING_VIOLATION;
    for (unsigned i = 0; i < kSharingTries && result == SCARD_E_SHARING_VIOLATION; ++i) {
        if (i > 0)
            usleep(kSharingWait * 1000);
        // Nobody can switch the card off during our transaction, and a new connection would wait for its end.
        result = IsInTransaction() ? ReconnectHandle(SCARD_LEAVE_CARD, protocol) : ConnectAnew(protocol);
        // After a program has reconnected to it without power, only a reset helps.
        if (result == SCARD_W_UNPOWERED_CARD)
            result = ReconnectHandle(SCARD_RESET_CARD, protocol);
    }
    if (result == SCARD_S_SUCCESS)
        CardReset(GetChannelProtocol(protocol));
    return result;
}

void CCardConnectionPCSC::WatchSilence(long result)
{
    if (result != SCARD_E_NOT_TRANSACTED && result != SCARD_E_PROTO_MISMATCH)
        m_silence = ESilence::None;
    else if (m_silence == ESilence::None)
        m_silence = ESilence::Noticed;
    else if (m_silence == ESilence::ConnectedAnew)
        ResetSilentCard();
}

/// Never a card that is unknown to us: that one is let go within its first transaction, before it is connected anew.
void CCardConnectionPCSC::ResetSilentCard()
{
    if (!IsInTransaction() || AskCardStatus() != CARD_STATUS_PRESENT)
        return;
    LogPrint(LOG_WARNING, "The card stays silent, and is reset.\n");
    m_silence = ESilence::Reset; // only once, until it answers
    unsigned long protocol = 0;
    if (ReconnectHandle(SCARD_RESET_CARD, protocol) == SCARD_S_SUCCESS)
        CardReset(GetChannelProtocol(protocol));
}

template <typename Call>
long CCardConnectionPCSC::CallCard(const char* name, const Call& call)
{
    std::lock_guard<std::mutex> lock(m_callLock);
    if (!IsUsable())
        return SCARD_E_INVALID_PARAMETER;
    for (int i = 0;; ++i) {
        const long result = LogPcscResult(name, call());
        if ((result != SCARD_W_RESET_CARD && result != SCARD_W_UNPOWERED_CARD) || i == kResetTries)
            return result;
        if (const long failure = ReconnectCard())
            return failure;
    }
}

long CCardConnectionPCSC::BeginTransaction()
{
    return CallCard("SCardBeginTransaction", [this] {
        if (m_silence != ESilence::None && !IsInTransaction() && AskCardStatus() == CARD_STATUS_PRESENT) {
            ReconnectCard(); // when it fails, so does the transaction
            if (m_silence == ESilence::Noticed)
                m_silence = ESilence::ConnectedAnew;
        }
        const long result = IsInTransaction() ? SCARD_S_SUCCESS : MakeCall(nullptr, SCardBeginTransaction, m_handle);
        if (result == SCARD_S_SUCCESS)
            TransactionBegun();
        return result;
    });
}

long CCardConnectionPCSC::EndTransaction()
{
    std::lock_guard<std::mutex> lock(m_callLock);
    if (!IsUsable())
        return SCARD_E_INVALID_PARAMETER;
    TransactionEnded();
    if (IsInTransaction())
        return SCARD_S_SUCCESS;
    return LogPcscResult("SCardEndTransaction", MakeCall(nullptr, SCardEndTransaction, m_handle, SCARD_LEAVE_CARD));
}

long CCardConnectionPCSC::Transmit(const CBuffer& command, CBuffer& answer)
{
    const auto exchange = std::make_shared<Exchange>();
    exchange->sent.assign(command.GetData(), command.GetData() + command.GetLength());
    exchange->received.resize(kReaderGeneration.answerRoom);
    const auto transmit = [&] {
        exchange->length = exchange->received.size();
        const long result = MakeCall(
            exchange, SCardTransmit, m_handle, GetProtocol() == CHANNEL_PROTOCOL_T1 ? SCARD_PCI_T1 : SCARD_PCI_T0,
            exchange->sent.data(), exchange->sent.size(), nullptr, exchange->received.data(), &exchange->length);
        WatchSilence(result);
        return result;
    };
    long result = CallCard("SCardTransmit", transmit);
    if (result == SCARD_E_INSUFFICIENT_BUFFER && kReaderGeneration.repeatsForLongAnswer &&
        GetProtocol() == CHANNEL_PROTOCOL_T1) {
        exchange->received.resize(exchange->length);
        result = CallCard("SCardTransmit", transmit);
    }
    answer.Clear();
    if (result == SCARD_S_SUCCESS && exchange->length > 0 &&
        !answer.Append(exchange->received.data(), exchange->length))
        return SCARD_E_NO_MEMORY;
    return result;
}

long CCardConnectionPCSC::Control(unsigned long code, const CBuffer& in, CBuffer& out)
{
    const auto exchange = std::make_shared<Exchange>();
    exchange->sent.assign(in.GetData(), in.GetData() + in.GetLength());
    exchange->received.resize(out.GetLength());
    const long result = CallCard("SCardControl", [&] {
        return MakeCall(exchange, SCardControl, m_handle, code, exchange->sent.data(), exchange->sent.size(),
                        exchange->received.data(), exchange->received.size(), &exchange->length);
    });
    out.Clear();
    if (result == SCARD_S_SUCCESS && exchange->length > 0 && !out.Append(exchange->received.data(), exchange->length))
        return SCARD_E_NO_MEMORY;
    return result;
}
