#include "reader/pcsc_call.h"

#include "common/log/log.h"
#include "reader/channel.h"

#include <winscard.h>

long LogPcscResult(const char* call, long result)
{
    LogPrint(result == SCARD_S_SUCCESS ? LOG_DEBUG : LOG_ERROR, "%s ( 0x%.8lx )\n", call, result);
    return result;
}

long EstablishContext(unsigned long scope, long* context)
{
    const CForkDelay delay;
    return SCardEstablishContext(scope, nullptr, nullptr, context);
}

long ReleaseContext(long context)
{
    const CForkDelay delay;
    return SCardReleaseContext(context);
}

unsigned long GetPcscScope(unsigned long scope)
{
    return scope == CHANNEL_SCOPE_SYSTEM ? SCARD_SCOPE_SYSTEM : SCARD_SCOPE_USER;
}

unsigned long GetPcscShareMode(unsigned long share)
{
    switch (share) {
    case CHANNEL_SHARE_EXCLUSIVE:
        return SCARD_SHARE_EXCLUSIVE;
    case CHANNEL_SHARE_DIRECT:
        return SCARD_SHARE_DIRECT;
    default:
        return SCARD_SHARE_SHARED;
    }
}

unsigned long GetPcscProtocols(unsigned long protocols)
{
    return (protocols & CHANNEL_PROTOCOL_T0 ? SCARD_PROTOCOL_T0 : 0) |
           (protocols & CHANNEL_PROTOCOL_T1 ? SCARD_PROTOCOL_T1 : 0);
}

unsigned long GetPcscDisposition(unsigned long disposition)
{
    switch (disposition) {
    case CHANNEL_CARD_RESET:
        return SCARD_RESET_CARD;
    case CHANNEL_CARD_UNPOWER:
        return SCARD_UNPOWER_CARD;
    case CHANNEL_CARD_EJECT:
        return SCARD_EJECT_CARD;
    default:
        return SCARD_LEAVE_CARD;
    }
}

unsigned long GetChannelProtocol(unsigned long pcscProtocol)
{
    return pcscProtocol == SCARD_PROTOCOL_T1 ? CHANNEL_PROTOCOL_T1 : CHANNEL_PROTOCOL_T0;
}
