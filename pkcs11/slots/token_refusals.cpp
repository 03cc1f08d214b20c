// What a token refuses unless its class does better.

#include "pkcs11/slots/token.h"

#include "pkcs11/api/argument_text.h"
#include "pkcs11/api/log_frame.h"

namespace {

template <typename... Args>
CArgumentText FormatArguments(Args... args)
{
    return IsLogging() ? CArgumentText(args...) : CArgumentText();
}

} // namespace

template <typename... Args>
void CP11Token::refuse(const char* function, Args... args)
{
    refuseCall({function, function, FormatArguments(args...).Get()});
}

void CP11Token::refuseCall(const refused_call& call)
{
    const CMethodName method("CP11Token", call.function);
    const CMethodName failure("CP11Token", call.failsAs);
    CLogFrame(method.Get(), "%s", call.arguments)
        .FailsAs(failure.Get())
        .Run([] { throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED); }, LOG_ERROR);
}

void CP11Token::InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    refuse(__func__, pPin, ulPinLen, pLabel);
}

void CP11Token::InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    refuse(__func__, hSession, pPin, ulPinLen);
}

void CP11Token::SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
                       CK_ULONG ulNewLen)
{
    refuse(__func__, hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}

void CP11Token::OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify, CK_SESSION_HANDLE_PTR phSession)
{
    refuse(__func__, flags, pApplication, Notify, phSession);
}

void CP11Token::CloseSession(CK_SESSION_HANDLE hSession) { refuse(__func__, hSession); }

void CP11Token::GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    refuse(__func__, hSession, pInfo);
}

void CP11Token::GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                  CK_ULONG_PTR pulOperationStateLen)
{
    refuse(__func__, hSession, pOperationState, pulOperationStateLen);
}

void CP11Token::SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState, CK_ULONG ulOperationStateLen,
                                  CK_OBJECT_HANDLE hEncryptionKey, CK_OBJECT_HANDLE hAuthenticationKey)
{
    refuse(__func__, hSession, pOperationState, ulOperationStateLen, hEncryptionKey, hAuthenticationKey);
}

void CP11Token::Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    refuse(__func__, hSession, userType, pPin, ulPinLen);
}

void CP11Token::Logout(CK_SESSION_HANDLE hSession) { refuse(__func__, hSession); }

void CP11Token::CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                             CK_OBJECT_HANDLE_PTR phObject)
{
    refuse(__func__, hSession, pTemplate, ulCount, phObject);
}

void CP11Token::CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                           CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phNewObject)
{
    refuse(__func__, hSession, hObject, pTemplate, ulCount, phNewObject);
}

void CP11Token::DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject)
{
    refuse(__func__, hSession, hObject);
}

void CP11Token::GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize)
{
    refuse(__func__, hSession, hObject, pulSize);
}

void CP11Token::GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                  CK_ULONG ulCount)
{
    refuse(__func__, hSession, hObject, pTemplate, ulCount);
}

void CP11Token::SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                  CK_ULONG ulCount)
{
    refuse(__func__, hSession, hObject, pTemplate, ulCount);
}

void CP11Token::FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount)
{
    refuse(__func__, hSession, pTemplate, ulCount);
}

void CP11Token::FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                            CK_ULONG_PTR pulObjectCount)
{
    refuse(__func__, hSession, phObject, ulMaxObjectCount, pulObjectCount);
}

void CP11Token::FindObjectsFinal(CK_SESSION_HANDLE hSession) { refuse(__func__, hSession); }

void CP11Token::EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pEncryptedData,
                        CK_ULONG_PTR pulEncryptedDataLen)
{
    refuse(__func__, hSession, pData, ulDataLen, pEncryptedData, pulEncryptedDataLen);
}

void CP11Token::EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                              CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart,
                             CK_ULONG_PTR pulLastEncryptedPartLen)
{
    refuse(__func__, hSession, pLastEncryptedPart, pulLastEncryptedPartLen);
}

void CP11Token::DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen,
                        CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen)
{
    refuse(__func__, hSession, pEncryptedData, ulEncryptedDataLen, pData, pulDataLen);
}

void CP11Token::DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                              CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    refuse(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen)
{
    refuse(__func__, hSession, pLastPart, pulLastPartLen);
}

void CP11Token::DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism)
{
    refuse(__func__, hSession, pMechanism);
}

void CP11Token::Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
                       CK_ULONG_PTR pulDigestLen)
{
    refuse(__func__, hSession, pData, ulDataLen, pDigest, pulDigestLen);
}

void CP11Token::DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen);
}

void CP11Token::DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey) { refuse(__func__, hSession, hKey); }

void CP11Token::DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen)
{
    refuse(__func__, hSession, pDigest, pulDigestLen);
}

void CP11Token::SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                     CK_ULONG_PTR pulSignatureLen)
{
    refuse(__func__, hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

void CP11Token::SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen);
}

void CP11Token::SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen)
{
    refuse(__func__, hSession, pSignature, pulSignatureLen);
}

void CP11Token::SignRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::SignRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                            CK_ULONG_PTR pulSignatureLen)
{
    refuse(__func__, hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

void CP11Token::VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                       CK_ULONG ulSignatureLen)
{
    refuse(__func__, hSession, pData, ulDataLen, pSignature, ulSignatureLen);
}

void CP11Token::VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen);
}

void CP11Token::VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen)
{
    refuse(__func__, hSession, pSignature, ulSignatureLen);
}

void CP11Token::VerifyRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    refuse(__func__, hSession, pMechanism, hKey);
}

void CP11Token::VerifyRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen,
                              CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen)
{
    refuse(__func__, hSession, pSignature, ulSignatureLen, pData, pulDataLen);
}

void CP11Token::DigestEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                    CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::DecryptDigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                                    CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    refuse(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::SignEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                  CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    refuse(__func__, hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11Token::DecryptVerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                                    CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    refuse(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11Token::GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                            CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey)
{
    refuse(__func__, hSession, pMechanism, pTemplate, ulCount, phKey);
}

void CP11Token::GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism,
                                CK_ATTRIBUTE_PTR pPublicKeyTemplate, CK_ULONG ulPublicKeyAttributeCount,
                                CK_ATTRIBUTE_PTR pPrivateKeyTemplate, CK_ULONG ulPrivateKeyAttributeCount,
                                CK_OBJECT_HANDLE_PTR phPublicKey, CK_OBJECT_HANDLE_PTR phPrivateKey)
{
    refuse(__func__, hSession, pMechanism, pPublicKeyTemplate, ulPublicKeyAttributeCount, pPrivateKeyTemplate,
           ulPrivateKeyAttributeCount, phPublicKey, phPrivateKey);
}

void CP11Token::WrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hWrappingKey,
                        CK_OBJECT_HANDLE hKey, CK_BYTE_PTR pWrappedKey, CK_ULONG_PTR pulWrappedKeyLen)
{
    refuse(__func__, hSession, pMechanism, hWrappingKey, hKey, pWrappedKey, pulWrappedKeyLen);
}

void CP11Token::UnwrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hUnwrappingKey,
                          CK_BYTE_PTR pWrappedKey, CK_ULONG ulWrappedKeyLen, CK_ATTRIBUTE_PTR pTemplate,
                          CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    refuseCall({__func__, "WrapKey",
                FormatArguments(hSession, pMechanism, hUnwrappingKey, pWrappedKey, ulWrappedKeyLen, pTemplate,
                                ulAttributeCount, phKey)
                    .Get()});
}

void CP11Token::DeriveKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hBaseKey,
                          CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    refuse(__func__, hSession, pMechanism, hBaseKey, pTemplate, ulAttributeCount, phKey);
}

void CP11Token::SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen)
{
    refuse(__func__, hSession, pSeed, ulSeedLen);
}

void CP11Token::GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen)
{
    refuse(__func__, hSession, RandomData, ulRandomLen);
}

void CP11Token::GetFunctionStatus(CK_SESSION_HANDLE hSession) { refuse(__func__, hSession); }

void CP11Token::CancelFunction(CK_SESSION_HANDLE hSession) { refuse(__func__, hSession); }
