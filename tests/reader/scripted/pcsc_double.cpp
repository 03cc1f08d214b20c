#include "tests/reader/scripted/pcsc_double.h"

#include <utility>
#include <winscard.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

PcscDouble g_pcsc;

void PcscDouble::reset()
{
    std::lock_guard<std::mutex> guard(lock);
    readers.clear();
    results.clear();
    calls.clear();
}

void PcscDouble::setReaders(const std::vector<Reader>& all)
{
    std::lock_guard<std::mutex> guard(lock);
    readers = all;
    changed.notify_all();
}

void PcscDouble::answer(const std::string& function, const std::deque<long>& answers)
{
    std::lock_guard<std::mutex> guard(lock);
    results[function] = answers;
    changed.notify_all();
}

int PcscDouble::takeCalls(const std::string& function)
{
    std::lock_guard<std::mutex> guard(lock);
    return std::exchange(calls[function], 0);
}

long PcscDouble::next(const std::string& function)
{
    std::lock_guard<std::mutex> guard(lock);
    ++calls[function];
    std::deque<long>& left = results[function];
    if (left.empty())
        return SCARD_S_SUCCESS;
    const long result = left.front();
    left.pop_front();
    return result;
}

namespace {

/// Takes over what has changed; true when anything has.
bool update(SCARD_READERSTATE& state)
{
    const auto found = std::find_if(g_pcsc.readers.begin(), g_pcsc.readers.end(),
                                    [&](const PcscDouble::Reader& reader) { return reader.name == state.szReader; });
    state.dwEventState = found != g_pcsc.readers.end() ? found->state : 0;
    state.cbAtr = state.dwEventState & SCARD_STATE_PRESENT ? 2 : 0;
    // The real library, too, doesn't compare the counter with 0, and tells only of a card that is used no more. It
    // tells of a card only to a caller that knows the reader as empty, or doesn't know it at all.
    constexpr DWORD kPresence = SCARD_STATE_EMPTY | SCARD_STATE_PRESENT;
    const DWORD counter = state.dwCurrentState >> 16 == 0 ? 0xFFFF0000 : 0;
    const DWORD presence = state.dwCurrentState & kPresence ? 0 : kPresence;
    const DWORD ignored = counter | presence | (state.dwEventState & SCARD_STATE_INUSE);
    if (found == g_pcsc.readers.end() ||
        (state.dwCurrentState != SCARD_STATE_UNAWARE && ((state.dwEventState ^ state.dwCurrentState) & ~ignored) == 0))
        return false;
    state.dwEventState |= SCARD_STATE_CHANGED;
    return true;
}

} // namespace

LONG SCardEstablishContext(DWORD, LPCVOID, LPCVOID, LPSCARDCONTEXT context)
{
    {
        std::lock_guard<std::mutex> guard(g_pcsc.lock);
        *context = ++g_pcsc.lastContext;
    }
    return g_pcsc.next("SCardEstablishContext");
}

LONG SCardReleaseContext(SCARDCONTEXT) { return g_pcsc.next("SCardReleaseContext"); }

LONG SCardListReaders(SCARDCONTEXT, LPCSTR, LPSTR list, LPDWORD size)
{
    if (const long failure = g_pcsc.next("SCardListReaders"))
        return failure;
    std::lock_guard<std::mutex> guard(g_pcsc.lock);
    std::string names;
    for (const PcscDouble::Reader& reader : g_pcsc.readers)
        names += reader.name + '\0';
    const DWORD room = std::exchange(*size, names.size() + 1);
    if (names.empty())
        return SCARD_E_NO_READERS_AVAILABLE;
    if (room < *size)
        return SCARD_E_INSUFFICIENT_BUFFER;
    std::memcpy(list, names.c_str(), *size);
    return SCARD_S_SUCCESS;
}

LONG SCardGetStatusChange(SCARDCONTEXT context, DWORD timeout, SCARD_READERSTATE* states, DWORD count)
{
    if (const long failure = g_pcsc.next("SCardGetStatusChange"))
        return failure;
    std::unique_lock<std::mutex> guard(g_pcsc.lock);
    const size_t readers = g_pcsc.readers.size();
    bool anyChange = false;
    const auto isCancelled = [&] { return g_pcsc.cancelled == context; };
    const auto isOver = [&] {
        for (DWORD i = 0; i < count; ++i)
            anyChange = update(states[i]) || anyChange;
        return anyChange || isCancelled() || g_pcsc.readers.size() != readers ||
               !g_pcsc.results["SCardGetStatusChange"].empty();
    };
    const bool over = g_pcsc.changed.wait_for(guard, std::chrono::milliseconds(timeout), isOver);
    if (isCancelled()) {
        g_pcsc.cancelled = 0;
        return SCARD_E_CANCELLED;
    }
    return over ? SCARD_S_SUCCESS : SCARD_E_TIMEOUT;
}

LONG SCardCancel(SCARDCONTEXT context)
{
    std::lock_guard<std::mutex> guard(g_pcsc.lock);
    g_pcsc.cancelled = context;
    g_pcsc.changed.notify_all();
    return SCARD_S_SUCCESS;
}

LONG SCardConnect(SCARDCONTEXT, LPCSTR, DWORD, DWORD, LPSCARDHANDLE card, LPDWORD protocol)
{
    *card = 1;
    *protocol = g_pcsc.protocol;
    return g_pcsc.next("SCardConnect");
}

LONG SCardReconnect(SCARDHANDLE, DWORD, DWORD, DWORD, LPDWORD protocol)
{
    *protocol = g_pcsc.protocol;
    return g_pcsc.next("SCardReconnect");
}

LONG SCardDisconnect(SCARDHANDLE, DWORD) { return g_pcsc.next("SCardDisconnect"); }
LONG SCardBeginTransaction(SCARDHANDLE) { return g_pcsc.next("SCardBeginTransaction"); }
LONG SCardEndTransaction(SCARDHANDLE, DWORD) { return g_pcsc.next("SCardEndTransaction"); }

LONG SCardGetAttrib(SCARDHANDLE, DWORD, LPBYTE, LPDWORD) { return SCARD_E_UNSUPPORTED_FEATURE; }
LONG SCardStatus(SCARDHANDLE, LPSTR, LPDWORD, LPDWORD, LPDWORD, LPBYTE, LPDWORD) { return g_pcsc.next("SCardStatus"); }

LONG SCardTransmit(SCARDHANDLE, const SCARD_IO_REQUEST* protocol, LPCBYTE, DWORD, SCARD_IO_REQUEST*, LPBYTE answer,
                   LPDWORD length)
{
    answer[0] = static_cast<BYTE>(protocol->dwProtocol);
    const DWORD room = std::exchange(*length, g_pcsc.answerLength);
    const long result = g_pcsc.next("SCardTransmit");
    return room < *length ? SCARD_E_INSUFFICIENT_BUFFER : result;
}

LONG SCardControl(SCARDHANDLE, DWORD, LPCVOID, DWORD, LPVOID, DWORD, LPDWORD length)
{
    *length = 0;
    return g_pcsc.next("SCardControl");
}
