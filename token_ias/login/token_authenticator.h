/// One PIN that the token holds, encrypted, so that it can prove it to the card again for each operation.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

#include <optional>

class CCardAccess;
class CMDWrapper;
class CP11CardToken;

/// Empty, or holding a role (1 to 7) and usually its PIN; an emulated login holds a role alone. Failures are thrown as
/// CP11Exception. Whoever calls an operation that reaches the card holds the card.
class CTokenAuthenticator
{
public:
    /// Without a token it refuses to reach the card, until SetToken gives it one.
    CTokenAuthenticator(CP11CardToken* token, CCardAccess& card);
    ~CTokenAuthenticator();

    CTokenAuthenticator(const CTokenAuthenticator&) = delete;
    CTokenAuthenticator& operator=(const CTokenAuthenticator&) = default;

    void SetToken(CP11CardToken* token) { m_token = token; }

    /// 0 when nothing is held.
    unsigned long GetRole() const { return m_role; }
    void SetRole(unsigned long role) { m_role = role; }
    bool HasPin() const { return !m_encryptedPin.empty(); }
    /// Whether the value is one that the card has given for an entry on the PIN pad.
    bool IsSessionPin() const { return m_isSessionPin; }

    /// Holds this PIN instead of the one before, which stays when the role or the PIN is none. Never throws.
    [[nodiscard]] bool Init(unsigned long role, const uint8_t* pin, size_t length, bool isSessionPin);

    /// Forgets the PIN. A session PIN is spoilt on the card first. Never throws.
    void Clear();

    /// CKR_GENERAL_ERROR when none is held.
    [[nodiscard]] CSecureBytes GetPin() const;

    /// Verifies the PIN on the card. With `verify`, a card on which the user's or the administrator's PIN is verified
    /// already gives CKR_USER_ALREADY_LOGGED_IN. Sends nothing that RequireNotRefused refuses.
    void Authenticate(bool verify);

    /// Each program that sends an old PIN spends one of its tries, so a PIN that the card has refused is never sent
    /// again: the refusal is repeated until Init or Clear. One that the card has accepted counts as refused, too, when
    /// the PIN has lost a try and another program has changed a PIN since. Not every change raises the card's counter,
    /// so it also does when the PIN is on its last try, which is left to the holder.
    void RequireNotRefused();
    bool IsRefused() const { return m_refusal != CKR_OK; }

    // Authenticate notes both by itself; these are for other commands that carry the held PIN.
    void NoteRefusal(CK_RV code);
    void NoteAcceptance();

    /// Undoes the verification of the held role on the card, or of all roles. The PIN stays held.
    void DeAuthenticate(bool all);

private:
    void requireToken() const;
    void sendPin(CMDWrapper& wrapper);
    void endAllVerifications(CMDWrapper& wrapper);

    CP11CardToken* m_token;
    CCardAccess* m_card;
    unsigned long m_role = 0;
    CSecureBytes m_encryptedPin;
    bool m_isSessionPin = false;
    CK_RV m_refusal = CKR_OK;
    std::optional<unsigned long> m_pinChangesAtAcceptance; // CCardAccess::GetForeignPinChanges; none for a new value
};
