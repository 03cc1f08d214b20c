/// C_InitToken, C_InitPIN and C_SetPIN of the IAS token.
#pragma once

#include "pkcs11/api/cryptoki.h"
#include "token_ias/admin/pin_parts.h"

/// PINs that are not given come from the dialog or the PIN pad. Each operation writes its own lines of entry and exit,
/// holds the card, ends a verification of the signature PIN and tells when the card is gone: the token only passes the
/// call on. Failures are thrown as CP11Exception.
class CPinAdministration
{
public:
    CPinAdministration(CP11CardToken& token, CCardAccess& card, CLoginState& login, CPinDialogs& dialogs,
                       CObjectStore& store)
        : m_parts{token, card, login, dialogs, store}
    {}

    /// Checks the administrator's PIN, after its first change where that is due. What else it does is the edition's
    /// choice (variant/init_token.cpp).
    void InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel);

    /// Sets or unblocks the user's PIN, or the one that CKA_IAS_PIN_ROLE_3 to _7 choose.
    void InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);

    /// Changes the PIN of the session's role, or the chosen one. The change ends the login; the call ends the choice.
    void SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                CK_ULONG ulNewLen);

private:
    const pin_parts m_parts;
};
