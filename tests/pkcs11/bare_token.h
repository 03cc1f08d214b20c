/// A token without a card, and sessions made by hand.
#pragma once

#include "pkcs11/slots/session.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

class CBareToken : public CP11Token
{
public:
    explicit CBareToken(CP11Slot* slot = nullptr) : CP11Token(slot) {}

    CP11Session* Open(CK_FLAGS flags, CK_SESSION_HANDLE handle)
    {
        auto* session = new CP11Session(this, handle);
        session->SetULong(SESSION_A_FLAGS, flags);
        m_sessions.PushBack(session);
        return session;
    }
    void AddMechanism(CK_MECHANISM_TYPE type) { m_mechanisms.PushBack(new CP11Mechanism(type, CKF_SIGN, 1024, 4096)); }

    using CP11Token::getFreeSessionId;
    using CP11Token::getSessionCount;
    using CP11Token::logoutSessions;
    using CP11Token::updateSessionObjects;
    using CP11Token::updateSessionsState;
};
