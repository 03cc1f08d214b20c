/// What all callers of the PC/SC service share.
#pragma once

#include "reader/fork_delay.h"

#include <pthread.h>

/// Logs the result of the PC/SC call named, and hands it on.
long LogPcscResult(const char* call, long result);

// Calls of the PC/SC library go through one of these, which keep a fork of the host out of their way. Only the reader
// monitor's long wait and the fork's own handler see to that themselves.
long EstablishContext(unsigned long scope, long* context);
long ReleaseContext(long context);
/// For SCardListReaders and SCardGetStatusChange.
template <typename Function, typename... Args>
long AskPcsc(Function function, Args&&... args)
{
    const CForkDelay delay;
    return function(args...);
}
/// For all others.
template <typename Function, typename... Args>
long CallPcsc(Function function, Args&&... args)
{
    DelayForksForAMoment();
    return function(args...);
}

/// The codes of the channel's callers as the service wants them.
unsigned long GetPcscScope(unsigned long scope);
unsigned long GetPcscShareMode(unsigned long share);
unsigned long GetPcscProtocols(unsigned long protocols);
unsigned long GetPcscDisposition(unsigned long disposition);
/// And back: CHANNEL_PROTOCOL_T0 or _T1.
unsigned long GetChannelProtocol(unsigned long pcscProtocol);

/// Time between two tries to get at a card that another program holds exclusively, and their number: 30 s in all.
constexpr unsigned kSharingWait = 100;
constexpr unsigned kSharingTries = 300;

/// At the start of a thread of this room: from here on it can be cancelled only inside CallService.
inline void ForbidCancel() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr); }

/// For a call that may hang with the service. The thread can be cancelled there, and also while it waits for a lock of
/// the PC/SC library: the last resort when the module is unloaded. The call must hold nothing of ours.
template <typename Call>
long CallService(const Call& call)
{
    pthread_setcanceltype(PTHREAD_CANCEL_ASYNCHRONOUS, nullptr);
    pthread_setcancelstate(PTHREAD_CANCEL_ENABLE, nullptr);
    const long result = call();
    ForbidCancel();
    return result;
}
