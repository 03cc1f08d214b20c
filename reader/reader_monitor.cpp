#include "reader/reader_monitor.h"

#include "common/log/log.h"
#include "reader/card_connector.h"
#include "reader/pcsc_call.h"
#include "reader/service_caller.h"
#include "reader/wait_canceller.h"

#include <algorithm>
#include <ctime>
#include <cxxabi.h>
#include <utility>
#include <winscard.h>

namespace {

constexpr uint64_t kStartTimeout = 30000;
constexpr uint64_t kServiceInterval = 1000;
constexpr unsigned long kChangeTimeout = 1000;  // a reader that comes between listing and waiting is seen after it
constexpr unsigned long kLateCardInterval = 50; // A card that was awaited is kept from everybody until it is reported.
constexpr uint64_t kLongestPause = 50;
constexpr uint64_t kPauseForForks = 100;
constexpr uint64_t kServicePatience = 3000;
constexpr std::chrono::milliseconds kEventConnectTimeout(1000);
constexpr std::chrono::milliseconds kFirstConnectsTimeout(5000); // This is for all readers together.
constexpr uint64_t kLongestDelay = 1000;                         // of the service's answer
constexpr char kReaderNotification[] = "\\\\?PnP?\\Notification";

/// In milliseconds. Unlike other clocks it goes on while the machine sleeps.
uint64_t GetBootTime()
{
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1000 + static_cast<uint64_t>(now.tv_nsec) / 1000000;
}

/// These mean that there is no service, or none for us.
bool IsServiceMissing(long result)
{
    return result == SCARD_E_NO_SERVICE || result == SCARD_E_SERVICE_STOPPED || result == SCARD_F_COMM_ERROR ||
           result == SCARD_W_SECURITY_VIOLATION;
}

/// The names of all readers.
long ListReaders(SCARDCONTEXT context, std::vector<std::string>& names)
{
    std::string list;
    DWORD length = 256;
    long result;
    do {
        list.assign(length, '\0');
        result = CallService([&] { return AskPcsc(SCardListReaders, context, nullptr, list.data(), &length); });
    } while (result == SCARD_E_INSUFFICIENT_BUFFER);
    if (result == SCARD_E_NO_READERS_AVAILABLE)
        return SCARD_S_SUCCESS;
    if (result != SCARD_S_SUCCESS)
        return LogPcscResult("SCardListReaders", result);

    // One after the other, each with its zero byte, and an empty one at the end.
    for (const char* name = list.c_str(); *name != '\0'; name += names.back().size() + 1)
        names.emplace_back(name);
    return result;
}

bool HasCard(unsigned long state) { return state & SCARD_STATE_PRESENT; }

/// A card that answers, and to us.
bool HasUsableCard(unsigned long state)
{
    return HasCard(state) && !(state & (SCARD_STATE_EXCLUSIVE | SCARD_STATE_MUTE));
}

std::string GetAtr(const SCARD_READERSTATE& reader)
{
    return {reinterpret_cast<const char*>(reader.rgbAtr), std::min<size_t>(reader.cbAtr, sizeof reader.rgbAtr)};
}

/// The service counts in the upper half how often cards have come and gone.
bool WasSwapped(unsigned long before, unsigned long now)
{
    return HasCard(before) && HasCard(now) && static_cast<uint16_t>((now >> 16) - (before >> 16)) >= 2;
}

/// Null for no line: the readers of the first look have been named already.
const char* GetEventText(unsigned long event, bool isFirstLook)
{
    switch (event) {
    case EVT_CHANNEL_READER_FOUND:
    case EVT_CHANNEL_READER_CONNECTED:
        return isFirstLook ? nullptr : "PRESENT";
    case EVT_CHANNEL_READER_DISCONNECTED:
        return "REMOVED";
    case EVT_CHANNEL_CARD_INSERTED:
        return isFirstLook ? "SCARD_STATE_PRESENT" : "CARD PRESENT";
    default:
        return "CARD REMOVED";
    }
}

} // namespace

long CChannelPCSC::CChannelPCSCMonitor::Begin(unsigned long scope)
{
    if (IsRunning())
        return SCARD_E_NO_SERVICE; // It was left behind, and hangs still.
    m_scope = GetPcscScope(scope);
    m_startResult = SCARD_E_UNEXPECTED;
    m_started.Reset();
    m_stop.Reset();
    m_readers.clear();
    m_findsReaders = true;
    m_startTime = std::chrono::steady_clock::now();
    if (!Start() || !CServiceCaller::Await(m_started, kStartTimeout))
        return SCARD_E_UNEXPECTED;
    return m_startResult;
}

bool CChannelPCSC::CChannelPCSCMonitor::EndWatch(uint64_t timeout)
{
    RequestStop();
    m_stop.Set();
    Owner<CWaitCanceller> canceller;
    if (const long context = m_context) {
        canceller.reset(new CWaitCanceller(context, [](long waiting) { return CallPcsc(SCardCancel, waiting); }));
        canceller->Start();
    }
    const uint64_t patience = std::min(timeout, CServiceCaller::DoesServiceHang() ? kLongestPause : kServicePatience);
    Wait(patience);
    if (m_isReporting)
        Wait(timeout - patience);
    if (m_isReporting)
        return false;
    End(0);
    return true;
}

unsigned CChannelPCSC::CChannelPCSCMonitor::GetConnectTimeout()
{
    using namespace std::chrono;
    milliseconds timeout = kEventConnectTimeout;
    // A program that asks for its tokens once, as ssh does, never hears of a card that is reported later.
    if (m_started.Wait(0) != kWaitObtained)
        timeout = std::max(timeout, ceil<milliseconds>(m_startTime + kFirstConnectsTimeout - steady_clock::now()));
    return static_cast<unsigned>(timeout.count());
}

void CChannelPCSC::CChannelPCSCMonitor::SignalStart(long result)
{
    if (m_started.Wait(0) == kWaitObtained)
        return;
    m_startResult = IsServiceMissing(result) ? SCARD_S_SUCCESS : result;
    m_started.Set();
}

uint64_t CChannelPCSC::CChannelPCSCMonitor::Entry()
{
    ForbidCancel();
    m_self = pthread_self();
    LogEnter("CChannelPCSC::MonitorEntry()\n");
    if (m_channel.GetManager() == nullptr)
        LogPrint(LOG_ERROR, "Bad channel manager handle !\n");
    else
        WatchService();
    LogLeave("CChannelPCSC::MonitorEntry( %p )\n", static_cast<void*>(nullptr));
    return 0;
}

/// Ends when asked to.
void CChannelPCSC::CChannelPCSCMonitor::WatchService()
{
    while (!IsStopRequested() && WaitForService()) {
        try {
            WatchReaders();
            for (Reader& reader : m_readers)
                LoseReader(reader);
        } catch (const abi::__forced_unwind&) {
            throw;
        } catch (...) {
            LogPrint(LOG_ERROR, "The PCSC monitor starts again after an exception !\n");
        }
        m_isReporting = false;
        m_readers.clear();
        LogPcscResult("SCardReleaseContext", CallService([&] { return ReleaseContext(m_context); }));
        m_context = 0;
        m_stop.Wait(kServiceInterval);
    }
}

void CChannelPCSC::CChannelPCSCMonitor::Leave()
{
    m_self = pthread_t{};
    m_started.Set(); // whether it has started or not
}

/// False when the monitor has been asked to stop.
bool CChannelPCSC::CChannelPCSCMonitor::WaitForService()
{
    LogPrint(LOG_INFO, "Check service ...\n");
    bool told = false;
    while (!IsStopRequested()) {
        SCARDCONTEXT context = 0;
        const long result = CallService([&] { return EstablishContext(m_scope, &context); });
        if (result == SCARD_S_SUCCESS) {
            LogPrint(LOG_INFO, "Service ready !\n");
            m_context = context;
            return true;
        }
        if (!told)
            LogPrint(LOG_WARNING, "Service is not ready ( 0x%.8lx ) !\n", result);
        told = true;
        m_findsReaders = false;
        SignalStart(result);
        m_stop.Wait(kServiceInterval);
    }
    return false;
}

/// Ends when the service does, or when asked to.
void CChannelPCSC::CChannelPCSCMonitor::WatchReaders()
{
    const unsigned hangCount = CServiceCaller::GetHangCount();
    m_isFirstLook = true;
    long result = UpdateReaders();
    if (result == SCARD_S_SUCCESS)
        result = WaitForChange(0);
    m_isFirstLook = false;
    SignalStart(result);
    while (result == SCARD_S_SUCCESS && !IsStopRequested()) {
        if (CServiceCaller::GetHangCount() != hangCount) {
            LogPrint(LOG_WARNING, "Service has hung, all cards are connected anew !\n");
            return;
        }
        ReportReachedCards();
        CheckCards();
        if (IsStopRequested())
            break;
        const unsigned long timeout = m_channel.HasLateConnectors() ? kLateCardInterval : kChangeTimeout;
        result = UpdateReaders();
        if (result == SCARD_S_SUCCESS)
            result = WaitForChange(timeout);
    }
    if (result != SCARD_S_SUCCESS)
        LogPrint(LOG_WARNING, "Service is stopped ( 0x%.8lx ) !\n", result);
}

long CChannelPCSC::CChannelPCSCMonitor::UpdateReaders()
{
    std::vector<std::string> names;
    if (const long failure = ListReaders(m_context, names))
        return failure;

    for (auto reader = m_readers.begin(); reader != m_readers.end();) {
        if (std::find(names.begin(), names.end(), reader->name) != names.end()) {
            ++reader;
            continue;
        }
        LoseReader(*reader);
        reader = m_readers.erase(reader);
    }
    for (const std::string& name : names) {
        if (std::any_of(m_readers.begin(), m_readers.end(), [&](const Reader& known) { return known.name == name; }))
            continue;
        if (m_isFirstLook)
            LogPrint(LOG_INFO, "Reader [%zu] : '%s'\n", m_readers.size(), name.c_str());
        m_readers.push_back({name});
        if (m_findsReaders)
            Report(m_readers.back(), EVT_CHANNEL_READER_FOUND);
        Report(m_readers.back(), EVT_CHANNEL_READER_CONNECTED);
    }
    m_findsReaders = false;
    return SCARD_S_SUCCESS;
}

long CChannelPCSC::CChannelPCSCMonitor::WaitForChange(unsigned long timeout)
{
    std::vector<SCARD_READERSTATE> states(m_readers.size() + 1);
    for (size_t i = 0; i < m_readers.size(); ++i) {
        states[i].szReader = m_readers[i].name.c_str();
        states[i].dwCurrentState = m_readers[i].state;
    }
    states.back().szReader = kReaderNotification;

    uint64_t start = 0;
    const long result = CallService([&] {
        const CForkDelay delay(timeout > 0 ? m_context.load() : 0);
        start = GetBootTime();
        return SCardGetStatusChange(m_context, timeout, states.data(), states.size());
    });
    // The PC/SC library itself waits for each card that doesn't answer, 0.4 s and more.
    const auto muteCards = std::count_if(states.begin(), states.end(), [](const SCARD_READERSTATE& reader) {
        return HasCard(reader.dwEventState) && reader.cbAtr == 0;
    });
    // When this takes longer, the machine, this program or the service has stood still.
    const bool hasStoodStill = GetBootTime() - start > timeout + kLongestDelay * (1 + muteCards);
    for (Reader& reader : m_readers)
        reader.isInDoubt |= hasStoodStill;
    switch (result) {
    case SCARD_S_SUCCESS:
    case SCARD_E_TIMEOUT: {
        const bool mayHaveMissedReaders = std::exchange(m_mayHaveMissedReaders, false);
        for (size_t i = 0; i < m_readers.size(); ++i) {
            const std::string formerAtr = std::exchange(m_readers[i].atr, GetAtr(states[i]));
            const bool wasSwapped = WasSwapped(m_readers[i].state, states[i].dwEventState);
            if (mayHaveMissedReaders && !wasSwapped)
                DoubtCard(m_readers[i], formerAtr);
            // For the PC/SC library it is no change when a card that was there before the service has been swapped.
            if (states[i].dwEventState & SCARD_STATE_CHANGED || wasSwapped)
                UpdateCard(m_readers[i], states[i].dwEventState & ~DWORD{SCARD_STATE_CHANGED});
        }
        return SCARD_S_SUCCESS;
    }
    case SCARD_E_CANCELLED: // by the end, or by a fork, which more may follow
        m_stop.Wait(kPauseForForks);
        return SCARD_S_SUCCESS;
    case SCARD_E_UNKNOWN_READER: // unplugged since it was listed
        m_stop.Wait(kLongestPause);
        return SCARD_S_SUCCESS;
    default:
        return LogPcscResult("SCardGetStatusChange", result);
    }
}

/// For a reader that may have been away during an event. It looks the same to the service, or as if a card had come
/// without the last one's going. Cards without a connection are asked only when they can be ours: others are another
/// maker's.
void CChannelPCSC::CChannelPCSCMonitor::DoubtCard(Reader& reader, const std::string& formerAtr)
{
    const auto isOfThisKind = [&](const Reader& other) { return other.link->IsConnected() && other.atr == reader.atr; };
    if (reader.link->IsConnected())
        reader.isInDoubt = true;
    else if (reader.atr != formerAtr || std::any_of(m_readers.begin(), m_readers.end(), isOfThisKind))
        reader.state = SCARD_STATE_UNAWARE; // The next look reports the card once more.
}

void CChannelPCSC::CChannelPCSCMonitor::ReportReachedCards()
{
    for (auto& connector : m_channel.TakeLateResults()) {
        if (IsStopRequested())
            return;
        const std::string name = connector->GetRequest().readerName;
        const bool hasCard = connector->HasReachedCard();
        const bool isRefused = connector->IsRefused();
        m_channel.m_reachedCard = std::move(connector);
        for (Reader& reader : m_readers) {
            if (reader.name != name || !reader.cardReported)
                continue;
            if (hasCard)
                Report(reader, EVT_CHANNEL_CARD_INSERTED);
            // The service keeps quiet when a program takes a card exclusively that nobody uses, and then at its end.
            else if (isRefused)
                reader.state |= SCARD_STATE_EXCLUSIVE;
            else
                reader.state = SCARD_STATE_UNAWARE; // It may have been away, and its card is there again.
        }
        m_channel.m_reachedCard.reset(); // It gives the card back, unless the handler has taken it.
    }
}

/// A reader that has been away looks the same to the service, whatever card it has now. So when a reader is in doubt,
/// each card is reported as gone and come that our connection no longer reaches. A card without a connection may be
/// another maker's, and the report sends it a command: it is reported only when its own reader is in doubt.
void CChannelPCSC::CChannelPCSCMonitor::CheckCards()
{
    bool isAnyInDoubt = false;
    for (Reader& reader : m_readers) {
        reader.isInDoubt |= reader.link->TakeLoss();
        isAnyInDoubt |= reader.isInDoubt;
    }
    if (!isAnyInDoubt)
        return;
    for (Reader& reader : m_readers) {
        const unsigned long unconnected = reader.isInDoubt ? CARD_STATUS_ABSENT : CARD_STATUS_PRESENT;
        const unsigned long status = reader.link->IsConnected() ? reader.link->GetCardStatus() : unconnected;
        reader.isInDoubt = status == CARD_STATUS_UNKNOWN; // It may be away right now, so ask again.
        if (!reader.cardReported || status != CARD_STATUS_ABSENT)
            continue;
        LogPrint(LOG_WARNING, "Reader ['%s'] may have been away, its card is connected anew !\n", reader.name.c_str());
        reader.cardReported = false;
        reader.state = SCARD_STATE_UNAWARE;
        Report(reader, EVT_CHANNEL_CARD_REMOVED);
        m_stop.Wait(kLongestPause); // A reader that has only now been unplugged is still listed for a moment.
    }
}

void CChannelPCSC::CChannelPCSCMonitor::UpdateCard(Reader& reader, unsigned long state)
{
    LogPrint(LOG_DEBUG, "Reader ['%s'] : EventState( 0x%.8lx ) : CurrentState( 0x%.8lx )\n", reader.name.c_str(), state,
             reader.state);
    const unsigned long before = reader.state;
    // This bit is kept only for a connection of ours. The service then tells when nobody uses the card any more: its
    // reader has been away.
    reader.state = before & SCARD_STATE_INUSE ? state : state & ~DWORD{SCARD_STATE_INUSE};
    // A reader that has just come can be neither empty nor full. To whoever hands that back, the PC/SC library never
    // tells the card that is found there.
    if (!(state & (SCARD_STATE_PRESENT | SCARD_STATE_EMPTY)))
        reader.state |= SCARD_STATE_EMPTY;
    if (HasCard(state) && before & ~state & SCARD_STATE_INUSE)
        reader.isInDoubt = true;

    if (reader.cardReported && (!HasCard(state) || WasSwapped(before, state))) {
        reader.cardReported = false;
        Report(reader, EVT_CHANNEL_CARD_REMOVED);
    }
    if (state & SCARD_STATE_EXCLUSIVE)
        LogPrint(LOG_WARNING, "Reader ['%s'] -> SCARD_STATE_EXCLUSIVE\n", reader.name.c_str());
    // A card that another program has given back is reported again: it may have been out of reach the first time.
    if (HasUsableCard(state) && (!reader.cardReported || !HasUsableCard(before))) {
        if (!reader.cardReported)
            reader.link = std::make_shared<CCardLink>();
        reader.cardReported = true;
        // While a thread still waits for the card, its answer is what is reported.
        if (!m_channel.IsCardAwaited(reader.name))
            Report(reader, EVT_CHANNEL_CARD_INSERTED);
        if (reader.link->IsConnected())
            reader.state |= SCARD_STATE_INUSE;
    }
}

void CChannelPCSC::CChannelPCSCMonitor::LoseReader(Reader& reader)
{
    if (reader.cardReported)
        Report(reader, EVT_CHANNEL_CARD_REMOVED);
    Report(reader, EVT_CHANNEL_READER_DISCONNECTED);
}

void CChannelPCSC::CChannelPCSCMonitor::Report(Reader& reader, unsigned long event)
{
    if (IsStopRequested() || m_channel.IsStopping())
        return;
    if (const char* text = GetEventText(event, m_isFirstLook))
        LogPrint(LOG_INFO, "Reader ['%s'] -> %s\n", reader.name.c_str(), text);
    if (event == EVT_CHANNEL_CARD_INSERTED)
        reader.isInDoubt = false; // The handler looks at the card.
    m_isReporting = true;
    m_reportedLink = reader.link;
    const uint64_t start = GetBootTime();
    m_channel.RaiseEvent(reader.name.c_str(), event);
    m_isReporting = false;
    // The handler waits while the program is busy. For a new card it takes its time in any case.
    if (event != EVT_CHANNEL_CARD_INSERTED && GetBootTime() - start > kLongestPause)
        m_mayHaveMissedReaders = true;
}
