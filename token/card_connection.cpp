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
    return slot->GetChannel()->Connect(slot->GetString(SLOT_A_NAME), CHANNEL_SHARE_SHARED,
                                       CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
}

} // namespace

bool CP11CardToken::probeCard(const std::function<bool(CChannel*, CCardConnection*)>& isKnown) const
{
    const std::unique_ptr<CCardConnection> connection = Connect(m_slot);
    if (!connection)
        return false;
    const bool answer = isKnown(m_slot->GetChannel(), connection.get());
    (void)m_slot->GetChannel()->Disconnect(connection.get(), CHANNEL_CARD_LEAVE);
    return answer;
}

void CP11CardToken::connectCard()
{
    if (!m_cardConnection)
        m_cardConnection = Connect(m_slot);
    Require(m_cardConnection != nullptr, CKR_DEVICE_ERROR);
}
