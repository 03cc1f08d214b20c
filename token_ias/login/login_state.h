/// Who is logged in to the IAS token, and the PINs that it holds for them.
#pragma once

#include "md/pins/pin_roles.h"
#include "token_ias/login/pin_cache.h"
#include "token_ias/login/token_authenticator.h"

#include <map>

/// The card itself is not left logged in between calls: an operation that needs the user puts a CAuthenticatorWorker on
/// the authenticator. Knows nothing of the objects, whose store needs it. Failures are thrown as CP11Exception.
class CLoginState
{
public:
    CLoginState(CP11CardToken& token, CCardAccess& card);

    /// Binds the authenticators to the token, once the card is open.
    void Initialize();
    /// Undoes every verification that may be left on the card, forgets the PINs and unbinds. Before the card is closed;
    /// never throws.
    void Finalize();

    /// The PIN of the user or the security officer.
    CTokenAuthenticator& GetAuthenticator() { return m_authenticator; }
    /// 1 for the user, 2 for the security officer, 0 for nobody.
    unsigned long GetRole() const { return m_authenticator.GetRole(); }
    CPinCache& GetPinCache() { return m_pinCache; }

    /// Whether the login was made without a PIN: CKA_CUSTOM_EMULATE_SESSION_USER.
    bool IsEmulated() const;

    /// Whether another program has changed a PIN since EndLogin, or since the first call after a login; asks the card.
    bool HavePinsChanged();
    /// For a new login. Its PIN is newer than changes that the token has not noticed yet, and to look for them now
    /// would cost commands: so the next call of HavePinsChanged only learns where the card's counter stands.
    void DisregardPinChanges() { m_knownPinChanges.reset(); }

    /// Undoes the verification of all roles on the card, or of the held one, and then does ForgetLogin, also when the
    /// card fails. The states of the sessions and the objects are left to the caller, who holds the card.
    void EndLogin(bool allRoles = true);
    /// Forgets the held PIN, the security officer's PIN in every session, and that the login was emulated.
    void ForgetLogin();

    // --- values of the signature PIN that the card has refused, with the tries that it had left then

    void NoteRefusedSignaturePin(const CSecureBytes& pin, uint8_t triesLeft);
    /// False again once the PIN has more tries: then it was accepted, changed or unblocked, maybe by another program.
    [[nodiscard]] bool IsRefusedSignaturePin(const CSecureBytes& pin, uint8_t triesLeft) const;
    void ForgetRefusedSignaturePins() { m_refusedSignaturePins.clear(); }

    /// Has C_InitPIN and C_SetPIN address the signature PIN, until a C_SetPIN has run, or already until EndLogin.
    void SelectSignaturePin(bool endsWithLogin);
    /// For a selection that ends with the login.
    void EndSelection();

    /// Undoes a verification of the signature PIN that a signature or a login has left on the card. Never throws.
    void deauthenticateSigPin();

    /// Refreshes the PIN flags of the token information, which also tell whether somebody is logged in.
    void updateTokenPinInfo(unsigned long acceptedRole = ROLE_UNDEFINED);

private:
    CP11CardToken& m_token;
    CCardAccess& m_card;
    CTokenAuthenticator m_authenticator;
    CPinCache m_pinCache;
    std::map<CSecureBytes, uint8_t> m_refusedSignaturePins; // by the encrypted value
    bool m_selectionEndsWithLogin = false;
    std::optional<unsigned long> m_knownPinChanges = 0; // CCardAccess::GetForeignPinChanges
};
