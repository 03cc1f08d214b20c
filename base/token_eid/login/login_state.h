/// Who is logged in to the eiD token, and the PIN that it holds for them.
#pragma once

#include "base/token_eid/login/token_authenticator.h"

namespace eid {

class CObjectStore;

/// The card itself is not left authenticated between calls: an operation that needs the holder puts a
/// CAuthenticatorWorker on the authenticator. Failures are thrown as CP11Exception.
class CLoginState
{
public:
    /// The constructor uses none of its arguments yet: the store, which needs the authenticator, may be built later.
    CLoginState(CP11CardToken& token, CCardAccess& card, CObjectStore& store)
        : m_token(token), m_card(card), m_store(store), m_authenticator(nullptr, card, this)
    {}

    CLoginState(const CLoginState&) = delete;
    CLoginState& operator=(const CLoginState&) = delete;

    /// Binds the authenticator to the token.
    void Initialize() { m_authenticator.SetToken(&m_token); }
    /// Ends the login and unbinds. Before the card is closed; it never throws, and may be called again.
    void Finalize();

    /// The PIN of the user or the security officer.
    CTokenAuthenticator& GetAuthenticator() { return m_authenticator; }
    /// BK_MD_ROLE_NONE for nobody, and for an emulated login.
    uint32_t GetRole() const { return m_authenticator.GetRole(); }
    bool UsesSessionPin() const { return m_authenticator.UsesSessionPin(); }
    void SetSessionPinUse(bool usesSessionPin) { m_authenticator.SetSessionPinUse(usesSessionPin); }

    /// Whether the login was made without a PIN: CKA_EID_EMULATE_AUTH_SESSION_USER.
    bool IsEmulated() const;
    bool IsLoggedIn() const { return GetRole() != BK_MD_ROLE_NONE || IsEmulated(); }

    /// Takes the card and deauthenticates it, and then does ForgetLogin, also when the card fails. The states of the
    /// sessions and the objects are left to the caller.
    void EndLogin();
    /// Forgets the held PIN, the security officer's PIN in every session, and that the login was emulated.
    void ForgetLogin();
    /// Makes all sessions public and hides the private objects.
    void MakeSessionsPublic();
    /// The same for a logout, which also drops the private session objects and refreshes the PIN flags. Every step
    /// runs; the first failure is thrown.
    void ShowLoggedOut();

    /// Refreshes the PIN flags of the token information, which also tell whether somebody is logged in.
    void updateTokenPinInfo();

private:
    CP11CardToken& m_token;
    CCardAccess& m_card;
    CObjectStore& m_store;
    CTokenAuthenticator m_authenticator;
};

} // namespace eid
