/// One login as user or as security officer, from the first test to the states of the sessions.
#pragma once

#include "base/token_eid/admin/pin_parts.h"
#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

class CP11Session;

namespace eid {

/// How a user type logs in.
struct login_kind
{
    CK_USER_TYPE userType;
    bool isOfficer;
    bool isSessionPin; // the application brings a session PIN in the place of the PIN
    bool isEmulated;   // nothing is held, and a value that is given is not checked
};

/// The caller holds the card.
class CLoginAttempt : private pin_parts
{
public:
    CLoginAttempt(const pin_parts& parts, const login_kind& kind) : pin_parts(parts), m_kind(kind) {}

    /// Without a PIN, the holder is asked for it. Throws CP11Exception, and then leaves no trace of this login; one
    /// that was there before stays.
    void Run(CK_SESSION_HANDLE hSession, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);

private:
    void logIn(CK_SESSION_HANDLE hSession, CSecureBytes pin);
    bool isPinPadInUse() const;
    void requireWayToAsk(bool usesPinPad) const;
    /// The role that logs in.
    uint32_t admit() const;
    /// Nothing after an entry on the PIN pad.
    CSecureBytes askForPin(uint32_t role);
    void showLoggedIn(CP11Session& session, const CSecureBytes& pin);
    void undo();

    const login_kind m_kind;

    // How far the attempt has come.
    bool m_hasVerified = false;
    bool m_hasChangedStates = false;
};

} // namespace eid
