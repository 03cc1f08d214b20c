/// One login as user, as security officer or with the signature PIN, from the first test to the states of the sessions.
#pragma once

#include "md/card_wrapper.h"
#include "token_ias/admin/pin_parts.h"
#include "token_ias/login/token_authenticator.h"
#include "token_ias/variant/login_types.h"

class CP11Session;

/// The caller holds the card.
class CLoginAttempt : private pin_parts
{
public:
    /// `userType` is the one that the application gave. Without a PIN, the holder is asked for it.
    CLoginAttempt(const pin_parts& parts, CK_USER_TYPE userType, const login_kind& kind, CSecureBytes pin);

    /// Throws CP11Exception, and then leaves no trace of this login; one that was there before stays.
    void Run(CK_SESSION_HANDLE hSession);

private:
    bool isSignatureLogin() const { return m_kind.role == ROLE_3; }
    bool isOfficerLogin() const { return m_kind.role == ROLE_ADMIN; }

    void logIn(CK_SESSION_HANDLE hSession);
    void requireNewValue();
    void checkTokenFlags(CK_FLAGS flags) const;
    void changePinIfDue();
    /// False when the PIN pad has had the card verify the PIN, and no value has come back.
    bool askForPin();
    void setPin(CSecureBytes pin);
    void showLoggedIn(CP11Session& session);
    void showSignatureLogin();
    void undo(CK_RV failure);

    const CK_USER_TYPE m_userType;
    login_kind m_kind;
    CSecureBytes m_pin;
    const bool m_isPinGiven; // by the caller
    bool m_hasPin;           // an emulated login counts as having one, even without a value

    CMDWrapper m_wrapper;
    CTokenAuthenticator m_signaturePin; // not held beyond the call
    CTokenAuthenticator& m_authenticator;

    // How far the attempt has come.
    bool m_wasChangeDue = false;
    bool m_hasFilledLogin = false;
    bool m_hasVerified = false;
    bool m_hasChangedStates = false;
};
