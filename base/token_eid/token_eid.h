/// The PKCS#11 token of one eiD card in one reader.
#pragma once

#include "base/token_eid/admin/pin_administration.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/keys/private_keys.h"
#include "base/token_eid/login/login.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/store/object_store.h"
#include "token/card_token.h"
#include "token/objects/object_filler.h"

class CCleanUp;

/// Owns the parts that do the work, and itself looks after the token's life and its sessions. No part knows this class.
class CP11Token_eiD final : public CP11CardToken
{
public:
    explicit CP11Token_eiD(CP11Slot* slot);
    ~CP11Token_eiD() override;

    // --- life (token_eid.cpp)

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
    // Both refuse.
    void GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                           CK_ULONG_PTR pulOperationStateLen) override;
    void SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState, CK_ULONG ulOperationStateLen,
                           CK_OBJECT_HANDLE hEncryptionKey, CK_OBJECT_HANDLE hAuthenticationKey) override;

    // --- logins and PINs, which go to a part

    void Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen) override
    {
        m_login.Login(hSession, userType, pPin, ulPinLen);
    }
    void Logout(CK_SESSION_HANDLE hSession) override { m_login.Logout(hSession); }
    void InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel) override
    {
        m_administration.InitToken(pPin, ulPinLen, pLabel);
    }
    void InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen) override
    {
        m_administration.InitPIN(hSession, pPin, ulPinLen);
    }
    void SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                CK_ULONG ulNewLen) override
    {
        m_administration.SetPIN(hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
    }

    // --- mechanisms and random numbers (token_functions.cpp)

    void GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo) override;
    /// Refuses.
    void SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen) override;
    void GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen) override;

    /// A hook for notifications that only writes its lines to the log. The module itself never calls it.
    void notify_init();

private:
    CK_RV mapFailure(CK_RV code) override { return m_card.isCardRemoved(code) ? CKR_DEVICE_REMOVED : code; }
    void getVendorAttribute(CP11Session& session, CP11Object* object, CK_ATTRIBUTE& attribute) override;
    /// The names at LOG_INFO, the values whenever a log is open (template_dump.cpp).
    void logTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count) const override;

    void addOwnAttributes();
    void readCard();
    void readInformation();
    void readAppletFeatures();
    bool wantsSessionPins();
    bool mayUsePinPad();
    void detectPinPad();
    void setMechanisms();

    CK_USER_TYPE getLoggedInType();
    CP11Session& addCountedSession(CK_FLAGS flags, CK_USER_TYPE loggedIn);
    CP11Session& openFirstSession(CK_FLAGS flags, CK_USER_TYPE loggedIn);
    void deleteSession(CP11Session& session);
    void countSession(CK_FLAGS flags, int change);
    void endLogin(CCleanUp& cleanUp);
    void dropObjects();

    eid::CCardAccess m_card;
    eid::CLoginState m_loginState;
    eid::CPinDialogs m_dialogs;
    CObjectFiller m_filler;
    eid::CObjectStore m_store;
    eid::CPinAdministration m_administration;
    eid::CLogin m_login;
    eid::CPrivateKeys m_privateKeys;
};
