/// One recognised card: the target of every PKCS#11 function that names a slot's token or a session.
#pragma once

#include "pkcs11/objects/object.h"
#include "pkcs11/slots/mechanism.h"
#include "pkcs11/slots/slot.h"

#include <memory>

class CCardConnection;
class CP11Session;

enum ETokenAttribute : CK_ATTRIBUTE_TYPE
{
    TOKEN_A_LABEL = 0x20000001,
    TOKEN_A_MANUFACTURER = 0x20000002,
    TOKEN_A_MODEL = 0x20000003,
    TOKEN_A_SERIAL_NUMBER = 0x20000004,
    TOKEN_A_MAX_SESSIONS = 0x20000005,
    TOKEN_A_OPEN_SESSIONS = 0x20000006,
    TOKEN_A_MAX_RW_SESSIONS = 0x20000007,
    TOKEN_A_OPEN_RW_SESSIONS = 0x20000008,
    TOKEN_A_MAX_PIN_LEN = 0x20000009,
    TOKEN_A_MIN_PIN_LEN = 0x2000000A,
    TOKEN_A_MAX_PUBLIC_MEM = 0x2000000B,
    TOKEN_A_FREE_PUBLIC_MEM = 0x2000000C,
    TOKEN_A_MAX_PRIVATE_MEM = 0x2000000D,
    TOKEN_A_FREE_PRIVATE_MEM = 0x2000000E,
    TOKEN_A_HW_VERSION_MAJOR = 0x20000010,
    TOKEN_A_HW_VERSION_MINOR = 0x20000011,
    TOKEN_A_FW_VERSION_MAJOR = 0x20000012,
    TOKEN_A_FW_VERSION_MINOR = 0x20000013,
    TOKEN_A_PKCS11_FLAGS = 0x20000014,
    TOKEN_A_MIN_RSA_KEY_SIZE = 0x20000015,
    TOKEN_A_MAX_RSA_KEY_SIZE = 0x20000016,
    TOKEN_A_MIN_ECC_KEY_SIZE = 0x20000017,
    TOKEN_A_MAX_ECC_KEY_SIZE = 0x20000018,
    TOKEN_A_MODULE_NAME = 0x20000019,
};

/// The base recognises no card and refuses every operation that needs one; a card family's class overrides them.
/// Failures are thrown as CP11Exception. No lock of its own: callers hold the module's locks.
class CP11Token : public CP11Base
{
public:
    explicit CP11Token(CP11Slot* slot);
    ~CP11Token() override;

    CP11Slot* GetSlot() const { return m_slot; }

    // --- life

    /// Whether the slot's card is one for this class. After a yes the token may keep other programs off the card until
    /// Initialize or Finalize has ended, so call one of them at once.
    virtual bool IsKnown();
    /// Makes the token ready for use, after IsKnown has said yes.
    virtual void Initialize();
    /// Lets go of sessions, objects and the card, before the token is deleted.
    virtual void Finalize();

    // --- C_GetTokenInfo and the mechanisms

    void GetInfo(CK_TOKEN_INFO* pInfo) const;
    void GetMechanismList(CK_MECHANISM_TYPE* pMechanismList, CK_ULONG* pulCount) const;
    CP11Mechanism* FindMechanism(CK_MECHANISM_TYPE type) const;
    virtual void GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo);

    // --- the PKCS#11 functions of the same names

    virtual void CloseAllSessions();
    virtual void InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel);
    virtual void InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);
    virtual void SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                        CK_ULONG ulNewLen);
    virtual void OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                             CK_SESSION_HANDLE_PTR phSession);
    virtual void CloseSession(CK_SESSION_HANDLE hSession);
    virtual void GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo);
    virtual void GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                   CK_ULONG_PTR pulOperationStateLen);
    virtual void SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                   CK_ULONG ulOperationStateLen, CK_OBJECT_HANDLE hEncryptionKey,
                                   CK_OBJECT_HANDLE hAuthenticationKey);
    virtual void Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen);
    virtual void Logout(CK_SESSION_HANDLE hSession);
    virtual void CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                              CK_OBJECT_HANDLE_PTR phObject);
    virtual void CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                            CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phNewObject);
    virtual void DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject);
    virtual void GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize);
    virtual void GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                   CK_ULONG ulCount);
    virtual void SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                   CK_ULONG ulCount);
    virtual void FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount);
    virtual void FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                             CK_ULONG_PTR pulObjectCount);
    virtual void FindObjectsFinal(CK_SESSION_HANDLE hSession);
    virtual void EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pEncryptedData,
                         CK_ULONG_PTR pulEncryptedDataLen);
    virtual void EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                               CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen);
    virtual void EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart,
                              CK_ULONG_PTR pulLastEncryptedPartLen);
    virtual void DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen,
                         CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen);
    virtual void DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                               CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen);
    virtual void DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen);
    virtual void DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism);
    virtual void Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
                        CK_ULONG_PTR pulDigestLen);
    virtual void DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen);
    virtual void DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey);
    virtual void DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen);
    virtual void SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                      CK_ULONG_PTR pulSignatureLen);
    virtual void SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen);
    virtual void SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen);
    virtual void SignRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void SignRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                             CK_ULONG_PTR pulSignatureLen);
    virtual void VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                        CK_ULONG ulSignatureLen);
    virtual void VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen);
    virtual void VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen);
    virtual void VerifyRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey);
    virtual void VerifyRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen,
                               CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen);
    virtual void DigestEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                     CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen);
    virtual void DecryptDigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart,
                                     CK_ULONG ulEncryptedPartLen, CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen);
    virtual void SignEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                   CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen);
    virtual void DecryptVerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart,
                                     CK_ULONG ulEncryptedPartLen, CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen);
    virtual void GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                             CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey);
    virtual void GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism,
                                 CK_ATTRIBUTE_PTR pPublicKeyTemplate, CK_ULONG ulPublicKeyAttributeCount,
                                 CK_ATTRIBUTE_PTR pPrivateKeyTemplate, CK_ULONG ulPrivateKeyAttributeCount,
                                 CK_OBJECT_HANDLE_PTR phPublicKey, CK_OBJECT_HANDLE_PTR phPrivateKey);
    virtual void WrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hWrappingKey,
                         CK_OBJECT_HANDLE hKey, CK_BYTE_PTR pWrappedKey, CK_ULONG_PTR pulWrappedKeyLen);
    virtual void UnwrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hUnwrappingKey,
                           CK_BYTE_PTR pWrappedKey, CK_ULONG ulWrappedKeyLen, CK_ATTRIBUTE_PTR pTemplate,
                           CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey);
    virtual void DeriveKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hBaseKey,
                           CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey);
    virtual void SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen);
    virtual void GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen);
    virtual void GetFunctionStatus(CK_SESSION_HANDLE hSession);
    virtual void CancelFunction(CK_SESSION_HANDLE hSession);

    // --- sessions and objects

    CP11Session* GetSession(CK_SESSION_HANDLE hSession) const;
    /// The session that holds a session object; null when none does, or an exception when one must.
    CP11Session* GetSession(CK_OBJECT_HANDLE hObject, bool mustExist) const;
    CP11Object* GetObject(CK_OBJECT_HANDLE hObject) const;
    /// Null when there is none.
    CP11Object* FindObject(CK_OBJECT_HANDLE hObject) const;

    // Out of the list, but not deleted.
    CP11Object* RemoveObject(CK_OBJECT_HANDLE hObject);
    void RemoveObject(CP11Object* object);

    /// Every object that the token shows: its own, and those of all its sessions.
    CTList<CP11Object*>& GetObjects() { return m_objects; }

protected:
    /// A call of a function that the token's class doesn't override, as the log is to show it.
    struct refused_call
    {
        const char* function;
        const char* failsAs; // the function that the failure line names
        const char* arguments;
    };
    /// Logs the call and throws CKR_FUNCTION_NOT_SUPPORTED. An override throws too.
    virtual void refuseCall(const refused_call& call);

    /// A new session with its handle, in the state that a login of this type gives. The two counters of C_GetTokenInfo
    /// are the caller's.
    CP11Session& addSession(CK_FLAGS flags, CK_USER_TYPE loggedIn);
    /// Out of the list, but not deleted.
    void removeSession(CP11Session* session);
    void releaseSessions();
    void releaseObjects();
    void releaseMechanisms();

    void logoutSessions();
    /// Gives every session its state after a login or, with any type but CKU_SO and CKU_USER, after a logout.
    void updateSessionsState(CK_USER_TYPE userType);
    /// Shows the session objects again, after the list was emptied: all of them, or the public ones.
    void updateSessionObjects(bool all);

    /// Where the numbers of sessions and objects begin: at 0, unless a card has left the slot with sessions open.
    spent_handles getSpentHandles() const { return m_slot != nullptr ? m_slot->GetSpentHandles() : spent_handles{}; }
    /// Counts sessions and objects from there again, once all are gone.
    void restartHandles();

    CK_ULONG getSessionCount(CK_FLAGS flags, bool exact) const;
    /// The smallest number that no session has; 0 when all are taken.
    CK_ULONG getFreeSessionId(CK_SLOT_ID slotId) const;

    CP11Slot* m_slot;
    CTList<CP11Mechanism*> m_mechanisms; // owned
    CTList<CP11Session*> m_sessions;     // owned, in the order of their opening
    CTList<CP11Object*> m_objects;       // session objects among them belong to their sessions
    CK_ULONG m_lastSessionNumber = 0;
    CK_ULONG m_lastObjectHandle = 0;
    std::unique_ptr<CCardConnection> m_cardConnection;

private:
    template <typename... Args>
    void refuse(const char* function, Args... args);
};
