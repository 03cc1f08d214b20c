/// What the PC/SC channel does with a card that is connected.
#include "common/log/log.h"
#include "reader/card_connection_pcsc.h"
#include "reader/channel_pcsc.h"

#include <winscard.h>

namespace {

/// Runs the operation of a connection of ours: 0 or the PC/SC error.
template <typename Operation>
long CallConnection(CCardConnection* connection, const Operation& operation)
{
    if (auto* card = dynamic_cast<CCardConnectionPCSC*>(connection))
        return operation(*card);
    LogPrint(LOG_ERROR, "Bad card connection !\n");
    return SCARD_E_INVALID_PARAMETER;
}

} // namespace

bool CChannelPCSC::Disconnect(CCardConnection* connection, unsigned long disposition)
{
    LogEnter("CChannelPCSC::Disconnect(%p,0x%.8lx)\n", static_cast<void*>(connection), disposition);
    const bool result =
        Report(CallConnection(connection, [&](CCardConnectionPCSC& card) { return card.Disconnect(disposition); }));
    LogLeave("CChannelPCSC::Disconnect( %s )\n", OkFailed(result));
    return result;
}

bool CChannelPCSC::Reconnect(CCardConnection* connection)
{
    LogEnter("CChannelPCSC::Reconnect(%p)\n", static_cast<void*>(connection));
    const bool result = Report(CallConnection(connection, [](CCardConnectionPCSC& card) { return card.Reconnect(); }));
    LogLeave("CChannelPCSC::Reconnect( %s )\n", OkFailed(result));
    return result;
}

bool CChannelPCSC::BeginExclusive(CCardConnection* connection)
{
    LogEnter("CChannelPCSC::BeginExclusive(%p)\n", static_cast<void*>(connection));
    const bool result =
        Report(CallConnection(connection, [](CCardConnectionPCSC& card) { return card.BeginTransaction(); }));
    LogLeave("CChannelPCSC::BeginExclusive( %s )\n", OkFailed(result));
    return result;
}

bool CChannelPCSC::EndExclusive(CCardConnection* connection)
{
    LogEnter("CChannelPCSC::EndExclusive(%p)\n", static_cast<void*>(connection));
    const bool result =
        Report(CallConnection(connection, [](CCardConnectionPCSC& card) { return card.EndTransaction(); }));
    LogLeave("CChannelPCSC::EndExclusive( %s )\n", OkFailed(result));
    return result;
}

bool CChannelPCSC::Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer)
{
    LogEnter("CChannelPCSC::Transmit(%p,%p,%p)\n", static_cast<void*>(connection), static_cast<const void*>(&command),
             static_cast<void*>(&answer));
    const bool result =
        Report(CallConnection(connection, [&](CCardConnectionPCSC& card) { return card.Transmit(command, answer); }));
    LogLeave("CChannelPCSC::Transmit( %s )\n", OkFailed(result));
    return result;
}

bool CChannelPCSC::Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out)
{
    LogEnter("CChannelPCSC::Control(%p,0x%.8lx,%p,%p)\n", static_cast<void*>(connection), code,
             static_cast<const void*>(&in), static_cast<void*>(&out));
    const bool result =
        Report(CallConnection(connection, [&](CCardConnectionPCSC& card) { return card.Control(code, in, out); }));
    LogLeave("CChannelPCSC::Control( %s )\n", OkFailed(result));
    return result;
}
