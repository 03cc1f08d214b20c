/// C_Login and C_Logout of the eiD token.
#pragma once

#include "base/token_eid/admin/pin_parts.h"
#include "pkcs11/api/cryptoki.h"

namespace eid {

class CPinAdministration;

/// Both operations write their own lines of entry and exit, hold the card and tell when it is gone: the token only
/// passes the call on. Failures are thrown as CP11Exception.
class CLogin
{
public:
    CLogin(CP11CardToken& token, CCardAccess& card, CLoginState& state, CPinDialogs& dialogs,
           CPinAdministration& administration, CObjectStore& store)
        : m_parts{token, card, state, dialogs, store}, m_administration(administration)
    {}

    /// Besides logins, the vendor user types make settings and open the dialogs that look after PINs.
    void Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);
    /// The login ends also when the card fails.
    void Logout(CK_SESSION_HANDLE hSession);

private:
    void runDialogType(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, bool hasValue);

    const pin_parts m_parts;
    CPinAdministration& m_administration;
};

} // namespace eid
