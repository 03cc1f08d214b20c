// How a token reaches the card in its slot.

#include "reader/channel.h"
#include "token/card_token.h"
#include "token/require.h"

namespace {

/// Null when there is no reader, or its card can't be reached.
std::unique_ptr<CCardConnection> Connect(const CP11Slot* slot)
{
    if (slot == nullptr || slot->GetChannel() == nullptr)
        return nullptr;
    return slot->GetChannel()->ConnectExclusive(slot->GetString(SLOT_A_NAME), CHANNEL_SHARE_SHARED,
                                                CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
}

} // namespace

bool CP11CardToken::probeCard(const std::function<bool(CChannel*, CCardConnection*)>& isKnown)
{
    m_cardConnection = Connect(m_slot);
    if (!m_cardConnection)
        return false;
    if (isKnown(m_slot->GetChannel(), m_cardConnection.get()))
        return true;
    (void)m_slot->GetChannel()->Disconnect(m_cardConnection.get(), CHANNEL_CARD_LEAVE);
    m_cardConnection.reset();
    return false;
}

void CP11CardToken::startCard(const std::function<void()>& readCard)
{
    const auto start = [&] {
        if (!m_cardConnection)
            m_cardConnection = Connect(m_slot);
        Require(m_cardConnection != nullptr, CKR_DEVICE_ERROR);
        readCard();
        (void)m_slot->GetChannel()->EndExclusive(m_cardConnection.get()); // fails only when the card has gone
    };
    // The end of the connection ends its transaction, too.
    RunReported(start, [&](CK_RV) { GetFailureOf([&] { Finalize(); }); });
}
