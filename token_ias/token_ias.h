/// The PKCS#11 token of one IAS card in one reader.
#pragma once

#include "token/card_token.h"
#include "token_ias/admin/pin_administration.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/ias_object_filler.h"
#include "token_ias/keys/private_keys.h"
#include "token_ias/login/login.h"
#include "token_ias/login/login_state.h"
#include "token_ias/store/object_store.h"
#include "token_ias/vendor/vendor_attributes.h"

class CCleanUp;

/// Owns the parts that do the work, and itself looks after the token's life and its sessions. No part knows this class.
class CP11TokenIAS final : public CP11CardToken, private CMDWrapperConfig
{
public:
    explicit CP11TokenIAS(CP11Slot* slot);
    ~CP11TokenIAS() override;

    // --- life (token_ias.cpp)

    bool IsKnown() override;
    /// Opens the card and reads the settings; the objects are read by the first session. A failure finalises.
    void Initialize() override;
    /// May run again, and on a token that was never initialised.
    void Finalize() override;

    // --- sessions (sessions.cpp)

    void OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                     CK_SESSION_HANDLE_PTR phSession) override;
    /// Also ends the login when the session was the last one, or when another program has changed a PIN.
    void CloseSession(CK_SESSION_HANDLE hSession) override;
    void CloseAllSessions() override;
    void GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo) override;

    // --- logins and PINs, mechanisms and random numbers (token_functions.cpp)

    void Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen) override;
    void Logout(CK_SESSION_HANDLE hSession) override;
    void InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel) override;
    void InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen) override;
    void SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                CK_ULONG ulNewLen) override;
    void GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo) override;
    /// From the operating system; the card is not asked.
    void GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen) override;
    void GetFunctionStatus(CK_SESSION_HANDLE hSession) override;
    void CancelFunction(CK_SESSION_HANDLE hSession) override;

    void endSigPin() override { m_loginState.deauthenticateSigPin(); }

private:
    /// The functions that the token doesn't offer still end the signature PIN.
    void refuseCall(const refused_call& call) override;

    /// Also ends the login when the operation has failed because the held PIN is no longer the card's.
    CK_RV mapFailure(CK_RV code) override;
    void getVendorAttribute(CP11Session& session, CP11Object* object, CK_ATTRIBUTE& attribute) override;
    bool applyTokenSetting(CP11Session& session, CK_ATTRIBUTE& attribute) override;
    bool IsEnabledConfig(unsigned long question) override;

    void refuseAsNotParallel(const char* function, CK_SESSION_HANDLE hSession);

    void addOwnAttributes();
    void readCard();
    void readInformation();

    void loadObjects(bool all);
    void deleteSession(CP11Session& session);
    void countSession(CK_FLAGS flags, int change);
    void dropObjects();
    void releaseAfterLastSession();
    void endLogin(CCleanUp& cleanUp);
    void endRefusedLogin();
    void endExclusiveMode();

    CCardAccess m_card;
    CLoginState m_loginState;
    CPinDialogs m_dialogs;
    CIasObjectFiller m_filler;
    CObjectStore m_store;
    CPinAdministration m_administration;
    CLogin m_login;
    CPrivateKeys m_privateKeys;
    CVendorAttributes m_vendorAttributes;
};
