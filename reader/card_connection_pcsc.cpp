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

/// SCardStatus would tell the same, but not before other programs have ended their transactions.
CPCSCReaderState AskReader(SCARDCONTEXT context, const char* readerName)
{
    SCARD_READERSTATE reader{};
    reader.szReader = readerName;
    CPCSCReaderState answer;
    answer.result = LogPcscResult("SCardGetStatusChange", AskPcsc(SCardGetStatusChange, context, 0, &reader, 1));
    answer.state = reader.dwEventState;
    answer.atr.Append(reader.rgbAtr, std::min<DWORD>(reader.cbAtr, sizeof reader.rgbAtr));
    return answer;
}

unsigned long GetCardCounter(const CPCSCReaderState& reader) { return reader.state >> 16; }

} // namespace

CCardConnectionPCSC::CCardConnectionPCSC(const char* readerName, const CPCSCCard& card, unsigned long share,
                                         unsigned long protocols)
    : CCardConnectionPCSC(readerName, card, share, protocols, AskReader(card.context, readerName))
{}

CCardConnectionPCSC::CCardConnectionPCSC(const char* readerName, const CPCSCCard& card, unsigned long share,
                                         unsigned long protocols, const CPCSCReaderState& reader)
    : CCardConnection(CHANNEL_TYPE_PCSC, readerName, GetChannelProtocol(card.protocol), reader.atr), m_card(card),
      m_share(share), m_protocols(protocols), m_cardCounter(GetCardCounter(reader)), m_process(getpid())
{}

CCardConnectionPCSC::~CCardConnectionPCSC()
{
    if (m_card.context != 0 && m_process == getpid())
        LogPcscResult("SCardReleaseContext", ReleaseContext(m_card.context));
}

bool CCardConnectionPCSC::IsUsable() const { return m_card.handle != 0 && m_process == getpid(); }

unsigned long CCardConnectionPCSC::AskCardStatus() const
{
    if (!IsUsable())
        return CARD_STATUS_UNKNOWN;
    const CPCSCReaderState reader = AskReader(m_card.context, GetReaderName());
    if (reader.result != SCARD_S_SUCCESS || reader.state & (SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE))
        return CARD_STATUS_UNKNOWN;
    const bool there = reader.state & SCARD_STATE_PRESENT && GetCardCounter(reader) == m_cardCounter;
    return there ? CARD_STATUS_PRESENT : CARD_STATUS_ABSENT;
}

unsigned long CCardConnectionPCSC::GetCardStatus()
{
    LogEnter("CCardConnectionPCSC::GetCardStatus()\n");
    std::unique_lock<std::mutex> lock(m_callLock, std::try_to_lock);
    if (lock.owns_lock())
        m_status = AskCardStatus();
    const unsigned long status = m_status;
    LogLeave("CCardConnectionPCSC::GetCardStatus( %s )\n", kStatusNames[status]);
    return status;
}

std::string CCardConnectionPCSC::GetReaderModel()
{
    std::lock_guard<std::mutex> lock(m_callLock);
    char name[260] = "";
    DWORD length = sizeof name - 1;
    if (!IsUsable() || LogPcscResult("SCardGetAttrib(SCARD_ATTR_VENDOR_IFD_TYPE)",
                                     CallPcsc(SCardGetAttrib, m_card.handle, SCARD_ATTR_VENDOR_IFD_TYPE,
                                              reinterpret_cast<LPBYTE>(name), &length)) != 0)
        return {};
    return name;
}

long CCardConnectionPCSC::Disconnect(unsigned long disposition)
{
    std::lock_guard<std::mutex> lock(m_callLock);
    if (!IsUsable())
        return SCARD_E_INVALID_PARAMETER;
    const long result =
        LogPcscResult("SCardDisconnect", CallPcsc(SCardDisconnect, m_card.handle, GetPcscDisposition(disposition)));
    if (result == SCARD_S_SUCCESS) {
        LogPcscResult("SCardReleaseContext", ReleaseContext(m_card.context));
        m_card = {};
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
    SCARDHANDLE handle = 0;
    const long result =
        LogPcscResult("SCardConnect", CallPcsc(SCardConnect, m_card.context, GetReaderName(), GetPcscShareMode(m_share),
                                               GetPcscProtocols(m_protocols), &handle, &protocol));
    if (result == SCARD_S_SUCCESS) {
        LogPcscResult("SCardDisconnect", CallPcsc(SCardDisconnect, m_card.handle, SCARD_LEAVE_CARD));
        m_card.handle = handle;
    }
    return result;
}

long CCardConnectionPCSC::ReconnectCard()
{
    DWORD protocol = 0;
    const auto reconnect = [&](DWORD disposition) {
        return LogPcscResult("SCardReconnect", CallPcsc(SCardReconnect, m_card.handle, GetPcscShareMode(m_share),
                                                        GetPcscProtocols(m_protocols), disposition, &protocol));
    };
    long result = SCARD_E_SHARING_VIOLATION;
    for (unsigned i = 0; i < kSharingTries && result == SCARD_E_SHARING_VIOLATION; ++i) {
        if (i > 0)
            usleep(kSharingWait * 1000);
        // Nobody can switch the card off during our transaction, and a new connection would wait for its end.
        result = IsInTransaction() ? reconnect(SCARD_LEAVE_CARD) : ConnectAnew(protocol);
        // After a program has reconnected to it without power, only a reset helps.
        if (result == SCARD_W_UNPOWERED_CARD)
            result = reconnect(SCARD_RESET_CARD);
    }
    if (result == SCARD_S_SUCCESS)
        CardReset(GetChannelProtocol(protocol));
    return result;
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
        if (m_mayLackPower && !IsInTransaction() && AskCardStatus() == CARD_STATUS_PRESENT)
            ReconnectCard(); // when it fails, so does the transaction
        const long result = IsInTransaction() ? SCARD_S_SUCCESS : CallPcsc(SCardBeginTransaction, m_card.handle);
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
    return LogPcscResult("SCardEndTransaction", CallPcsc(SCardEndTransaction, m_card.handle, SCARD_LEAVE_CARD));
}

long CCardConnectionPCSC::Transmit(const CBuffer& command, CBuffer& answer)
{
    CSecureBytes received(kReaderGeneration.answerRoom);
    DWORD length = 0;
    const auto transmit = [&] {
        length = received.size();
        const long result =
            CallPcsc(SCardTransmit, m_card.handle, GetProtocol() == CHANNEL_PROTOCOL_T1 ? SCARD_PCI_T1 : SCARD_PCI_T0,
                     command.GetData(), command.GetLength(), nullptr, received.data(), &length);
        m_mayLackPower = result == SCARD_E_NOT_TRANSACTED || result == SCARD_E_PROTO_MISMATCH;
        return result;
    };
    long result = CallCard("SCardTransmit", transmit);
    if (result == SCARD_E_INSUFFICIENT_BUFFER && kReaderGeneration.repeatsForLongAnswer &&
        GetProtocol() == CHANNEL_PROTOCOL_T1) {
        received.resize(length);
        result = CallCard("SCardTransmit", transmit);
    }
    answer.Clear();
    if (result == SCARD_S_SUCCESS && length > 0 && !answer.Append(received.data(), length))
        return SCARD_E_NO_MEMORY;
    return result;
}

long CCardConnectionPCSC::Control(unsigned long code, const CBuffer& in, CBuffer& out)
{
    DWORD length = 0;
    const long result = CallCard("SCardControl", [&] {
        return CallPcsc(SCardControl, m_card.handle, code, in.GetData(), in.GetLength(), out.GetData(), out.GetLength(),
                        &length);
    });
    if (result != SCARD_S_SUCCESS)
        length = 0;
    out.Resize(length);
    return result;
}
