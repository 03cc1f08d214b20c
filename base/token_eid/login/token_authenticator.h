/// One PIN that the token holds, encrypted, so that it can prove it to the card again for each operation.
#pragma once

#include "base/cardlib/cardlib.h"
#include "common/bytes/secure_bytes.h"

class CP11CardToken;

namespace eid {

class CCardAccess;
class CLoginState;

/// Empty, or holding a role with its PIN or session PIN. Failures are thrown as CP11Exception. Whoever calls an
/// operation that reaches the card holds the card.
class CTokenAuthenticator
{
public:
    /// Without a token it holds nothing and leaves the card alone, until SetToken gives it one. `login` is the login
    /// that ends when the held value turns out to be stale; an authenticator for one check has none.
    CTokenAuthenticator(const CP11CardToken* token, CCardAccess& card, CLoginState* login = nullptr)
        : m_token(token), m_card(&card), m_login(login)
    {}

    void SetToken(const CP11CardToken* token) { m_token = token; }

    /// Whether the first authentication trades the PIN for a session PIN. A role that can't have one switches it off.
    bool UsesSessionPin() const { return m_usesSessionPin; }
    void SetSessionPinUse(bool usesSessionPin) { m_usesSessionPin = usesSessionPin; }

    /// BK_MD_ROLE_NONE when nothing is held.
    uint32_t GetRole() const { return m_role; }

    /// Holds this value, a PIN or a session PIN, instead of the one before, which stays when the value is empty.
    bool Init(uint32_t role, const uint8_t* value, size_t length, BKMD_AUTHENTICATION kind = BKMD_AUTHENTICATION_PIN);
    void Clear();

    /// Has the card verify the held value; true when the card must be deauthenticated afterwards.
    ///
    /// `checkLogged` is for a value that has been held since a login. Then nothing is sent, and the result is false,
    /// while the card is authenticated already; RequireNoPinChange holds; and a value that the card refuses ends the
    /// login, so that it costs one try at most.
    [[nodiscard]] bool Authenticate(bool checkLogged);

    /// When another program has changed a PIN since the login, ends the login and throws CKR_USER_NOT_LOGGED_IN. Not
    /// every change can be seen, so the same happens, with CKR_PIN_INCORRECT, when the held PIN is on its last try.
    /// `entry` is that PIN's.
    void RequireNoPinChange(const BKMD_PIN_INFO& entry);

    /// Ends the card's authentication, if there is one, of the held role or else of the card's. The value stays held.
    void DeAuthenticate();

private:
    void logToken() const;
    bool hasPinCounterMoved();
    [[noreturn]] void failAsChanged();
    void requireSpareTry(const BKMD_PIN_INFO& entry);
    const BKMD_PIN_INFO& readRole();
    /// False when the session PIN can't be kept.
    bool tradeForSessionPin(const CSecureBytes& pin, bool checkLogged);
    void verify(BKMD_AUTHENTICATION kind, const uint8_t* value, size_t length, CCardBuffer* sessionPin,
                const char* function, bool checkLogged);
    void endStaleLogin();

    const CP11CardToken* m_token;
    CCardAccess* m_card;
    CLoginState* m_login;
    bool m_usesSessionPin = false;
    uint32_t m_role = BK_MD_ROLE_NONE;
    CSecureBytes m_encryptedValue;
    BKMD_AUTHENTICATION m_kind = BKMD_AUTHENTICATION_PIN;
};

} // namespace eid
