/// C_Login and C_Logout of the IAS token.
#pragma once

#include "pkcs11/api/cryptoki.h"
#include "token_ias/admin/pin_parts.h"

class CPinAdministration;

/// Both operations write their own lines of entry and exit, hold the card and tell when it is gone: the token only
/// passes the call on. Failures are thrown as CP11Exception.
class CLogin
{
public:
    CLogin(CP11CardToken& token, CCardAccess& card, CLoginState& state, CPinDialogs& dialogs,
           CPinAdministration& administration, CObjectStore& store);

    /// Besides logins, the vendor user types make settings and open the dialogs that look after PINs.
    void Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);
    void Logout(CK_SESSION_HANDLE hSession);

private:
    const pin_parts m_parts;
    CPinAdministration& m_administration;
};
