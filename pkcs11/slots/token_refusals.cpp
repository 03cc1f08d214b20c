// What a token refuses unless its class does better.

#include "pkcs11/slots/token.h"

#include "pkcs11/api/argument_text.h"
#include "pkcs11/api/log_frame.h"

namespace {

template <typename... Args>
[[noreturn]] void RefuseAs(const char* method, const char* failure, Args... args)
{
    CLogFrame(method, "%s", IsLogging() ? CArgumentText(args...).Get() : "")
        .FailsAs(failure)
        .Run([] { throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED); }, LOG_ERROR);
    throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED); // not reached
}

template <typename... Args>
[[noreturn]] void Refuse(const char* method, Args... args)
{
    RefuseAs(method, method, args...);
}

} // namespace

void CP11Token::InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    Refuse("CP11Token::InitToken", pPin, ulPinLen, pLabel);
}

void CP11Token::InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    Refuse("CP11Token::InitPIN", hSession, pPin, ulPinLen);
}

void CP11Token::SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                       CK_ULONG ulNewLen)
{
    Refuse("CP11Token::SetPIN", hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}

void CP11Token::OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify, CK_SESSION_HANDLE_PTR phSession)
{
    Refuse("CP11Token::OpenSession", flags, pApplication, Notify, phSession);
}

void CP11Token::CloseSession(CK_SESSION_HANDLE hSession) { Refuse("CP11Token::CloseSession", hSession); }

void CP11Token::GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    Refuse("CP11Token::GetSessionInfo", hSession, pInfo);
}

void CP11Token::GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                  CK_ULONG_PTR pulOperationStateLen)
{
    Refuse("CP11Token::GetOperationState", hSession, pOperationState, pulOperationStateLen);
}

void CP11Token::SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState, CK_ULONG ulOperationStateLen,
                                  CK_OBJECT_HANDLE hEncryptionKey, CK_OBJECT_HANDLE hAuthenticationKey)
{
    Refuse("CP11Token::SetOperationState", hSession, pOperationState, ulOperationStateLen, hEncryptionKey,
           hAuthenticationKey);
}

void CP11Token::Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    Refuse("CP11Token::Login", hSession, userType, pPin, ulPinLen);
}

void CP11Token::Logout(CK_SESSION_HANDLE hSession) { Refuse("CP11Token::Logout", hSession); }

void CP11Token::CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                             CK_OBJECT_HANDLE_PTR phObject)
{
    Refuse("CP11Token::CreateObject", hSession, pTemplate, ulCount, phObject);
}

void CP11Token::CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                           CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phNewObject)
{
    Refuse("CP11Token::CopyObject", hSession, hObject, pTemplate, ulCount, phNewObject);
}

void CP11Token::DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject)
{
    Refuse("CP11Token::DestroyObject", hSession, hObject);
}

void CP11Token::GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize)
{
    Refuse("CP11Token::GetObjectSize", hSession, hObject, pulSize);
}

void CP11Token::GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                  CK_ULONG ulCount)
{
    Refuse("CP11Token::GetAttributeValue", hSession, hObject, pTemplate, ulCount);
}

void CP11Token::SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                  CK_ULONG ulCount)
{
    Refuse("CP11Token::SetAttributeValue", hSession, hObject, pTemplate, ulCount);
}

void CP11Token::FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount)
{
    Refuse("CP11Token::FindObjectsInit", hSession, pTemplate, ulCount);
}

void CP11Token::FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                            CK_ULONG_PTR pulObjectCount)
{
    Refuse("CP11Token::FindObjects", hSession, phObject, ulMaxObjectCount, pulObjectCount);
}

void CP11Token::FindObjectsFinal(CK_SESSION_HANDLE hSession) { Refuse("CP11Token::FindObjectsFinal", hSession); }

void CP11Token::EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::EncryptInit", hSession, pMechanism, hKey);
}

void CP11Token::Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pEncryptedData,
                        CK_ULONG_PTR pulEncryptedDataLen)
{
    Refuse("CP11Token::Encrypt", hSession, pData, ulDataLen, pEncryptedData, pulEncryptedDataLen);
}

void CP11Token::EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                              CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    Refuse("CP11Token::EncryptUpdate", hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart,
                             CK_ULONG_PTR pulLastEncryptedPartLen)
{
    Refuse("CP11Token::EncryptFinal", hSession, pLastEncryptedPart, pulLastEncryptedPartLen);
}

void CP11Token::DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::DecryptInit", hSession, pMechanism, hKey);
}

void CP11Token::Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen,
                        CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen)
{
    Refuse("CP11Token::Decrypt", hSession, pEncryptedData, ulEncryptedDataLen, pData, pulDataLen);
}

void CP11Token::DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                              CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    Refuse("CP11Token::DecryptUpdate", hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen)
{
    Refuse("CP11Token::DecryptFinal", hSession, pLastPart, pulLastPartLen);
}

void CP11Token::DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism)
{
    Refuse("CP11Token::DigestInit", hSession, pMechanism);
}

void CP11Token::Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
                       CK_ULONG_PTR pulDigestLen)
{
    Refuse("CP11Token::Digest", hSession, pData, ulDataLen, pDigest, pulDigestLen);
}

void CP11Token::DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    Refuse("CP11Token::DigestUpdate", hSession, pPart, ulPartLen);
}

void CP11Token::DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::DigestKey", hSession, hKey);
}

void CP11Token::DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen)
{
    Refuse("CP11Token::DigestFinal", hSession, pDigest, pulDigestLen);
}

void CP11Token::SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::SignInit", hSession, pMechanism, hKey);
}

void CP11Token::Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                     CK_ULONG_PTR pulSignatureLen)
{
    Refuse("CP11Token::Sign", hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

void CP11Token::SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    Refuse("CP11Token::SignUpdate", hSession, pPart, ulPartLen);
}

void CP11Token::SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen)
{
    Refuse("CP11Token::SignFinal", hSession, pSignature, pulSignatureLen);
}

void CP11Token::SignRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::SignRecoverInit", hSession, pMechanism, hKey);
}

void CP11Token::SignRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                            CK_ULONG_PTR pulSignatureLen)
{
    Refuse("CP11Token::SignRecover", hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

void CP11Token::VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::VerifyInit", hSession, pMechanism, hKey);
}

void CP11Token::Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                       CK_ULONG ulSignatureLen)
{
    Refuse("CP11Token::Verify", hSession, pData, ulDataLen, pSignature, ulSignatureLen);
}

void CP11Token::VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    Refuse("CP11Token::VerifyUpdate", hSession, pPart, ulPartLen);
}

void CP11Token::VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen)
{
    Refuse("CP11Token::VerifyFinal", hSession, pSignature, ulSignatureLen);
}

void CP11Token::VerifyRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    Refuse("CP11Token::VerifyRecoverInit", hSession, pMechanism, hKey);
}

void CP11Token::VerifyRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen,
                              CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen)
{
    Refuse("CP11Token::VerifyRecover", hSession, pSignature, ulSignatureLen, pData, pulDataLen);
}

void CP11Token::DigestEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                    CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    Refuse("CP11Token::DigestEncryptUpdate", hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::DecryptDigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                                    CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    Refuse("CP11Token::DecryptDigestUpdate", hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::SignEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                  CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    Refuse("CP11Token::SignEncryptUpdate", hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::DecryptVerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                                    CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    Refuse("CP11Token::DecryptVerifyUpdate", hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                            CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey)
{
    Refuse("CP11Token::GenerateKey", hSession, pMechanism, pTemplate, ulCount, phKey);
}

void CP11Token::GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism,
                                CK_ATTRIBUTE_PTR pPublicKeyTemplate, CK_ULONG ulPublicKeyAttributeCount,
                                CK_ATTRIBUTE_PTR pPrivateKeyTemplate, CK_ULONG ulPrivateKeyAttributeCount,
                                CK_OBJECT_HANDLE_PTR phPublicKey, CK_OBJECT_HANDLE_PTR phPrivateKey)
{
    Refuse("CP11Token::GenerateKeyPair", hSession, pMechanism, pPublicKeyTemplate, ulPublicKeyAttributeCount,
           pPrivateKeyTemplate, ulPrivateKeyAttributeCount, phPublicKey, phPrivateKey);
}

void CP11Token::WrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hWrappingKey,
                        CK_OBJECT_HANDLE hKey, CK_BYTE_PTR pWrappedKey, CK_ULONG_PTR pulWrappedKeyLen)
{
    Refuse("CP11Token::WrapKey", hSession, pMechanism, hWrappingKey, hKey, pWrappedKey, pulWrappedKeyLen);
}

void CP11Token::UnwrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hUnwrappingKey,
                          CK_BYTE_PTR pWrappedKey, CK_ULONG ulWrappedKeyLen, CK_ATTRIBUTE_PTR pTemplate,
                          CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    RefuseAs("CP11Token::UnwrapKey", "CP11Token::WrapKey", hSession, pMechanism, hUnwrappingKey, pWrappedKey,
             ulWrappedKeyLen, pTemplate, ulAttributeCount, phKey);
}

void CP11Token::DeriveKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hBaseKey,
                          CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    Refuse("CP11Token::DeriveKey", hSession, pMechanism, hBaseKey, pTemplate, ulAttributeCount, phKey);
}

void CP11Token::SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen)
{
    Refuse("CP11Token::SeedRandom", hSession, pSeed, ulSeedLen);
}

void CP11Token::GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen)
{
    Refuse("CP11Token::GenerateRandom", hSession, RandomData, ulRandomLen);
}

void CP11Token::GetFunctionStatus(CK_SESSION_HANDLE hSession) { Refuse("CP11Token::GetFunctionStatus", hSession); }

void CP11Token::CancelFunction(CK_SESSION_HANDLE hSession) { Refuse("CP11Token::CancelFunction", hSession); }
