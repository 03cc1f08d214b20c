/*
 * Gives a module a single kind of token, which accepts whatever card can be connected to. IsKnown
 * opens the connection and keeps it, so it has to succeed before Initialize reads the ATR through
 * it.
 */
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"
#include "pkcs11/slots/token_makers.h"
#include "reader/channel.h"

namespace {

/// Stays connected to its card, and bears the last character of the card's ATR as its label.
class CAnyCardToken final : public CP11Token
{
public:
    using CP11Token::CP11Token;

    bool IsKnown() override
    {
        m_cardConnection = m_slot->GetChannel()->Connect(m_slot->GetString(SLOT_A_NAME), CHANNEL_SHARE_SHARED,
                                                         CHANNEL_PROTOCOL_T0 | CHANNEL_PROTOCOL_T1);
        return m_cardConnection != nullptr;
    }
    void Initialize() override
    {
        unsigned long length = 0;
        const unsigned char* atr = m_cardConnection->GetATR(&length);
        // With a length of 0 the address below would lie before the ATR.
        if (length == 0)
            throw CP11Exception(CKR_DEVICE_REMOVED); // since
        SetString(TOKEN_A_LABEL, reinterpret_cast<const char*>(atr + length - 1), 1);
    }
};

} // namespace

// The null pointer marks the end of the list.
const token_maker kTokenMakers[] = {
    [](CP11Slot* slot) -> std::unique_ptr<CP11Token> { return std::make_unique<CAnyCardToken>(slot); },
    nullptr,
};
