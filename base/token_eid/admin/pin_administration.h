/// C_InitToken, C_InitPIN and C_SetPIN of the eiD token.
#pragma once

#include "base/token_eid/admin/pin_parts.h"
#include "pkcs11/api/cryptoki.h"

namespace eid {

/// PINs that are not given come from the dialog or the PIN pad. Each operation writes its own lines of entry and exit,
/// holds the card and tells when it is gone: the token only passes the call on. Failures are thrown as CP11Exception.
class CPinAdministration
{
public:
    CPinAdministration(CP11CardToken& token, CCardAccess& card, CLoginState& login, CPinDialogs& dialogs,
                       CObjectStore& store)
        : m_parts{token, card, login, dialogs, store}
    {}

    /// Checks the administrator's PIN, or sets it when it never was. A card that allows it is emptied first.
    void InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel);

    /// Sets the user's PIN when it never was, or unblocks it with the administrator's.
    void InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);

    /// Changes the PIN of the session's role, or sets a user's PIN that never was. The change ends the login.
    void SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                CK_ULONG ulNewLen);

private:
    const pin_parts m_parts;
};

} // namespace eid
