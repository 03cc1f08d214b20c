// The functions that PKCS#11 names. Each finds the manager, a slot or a token and calls its operation of the same name.

#include "pkcs11/api/function_list.h"
#include "pkcs11/entry/entry_frame.h"
#include "pkcs11/generation.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

namespace {

/// A handle carries its slot's id from bit 16 up.
CP11Token* GetSessionToken(CK_SESSION_HANDLE hSession)
{
    RequireManager();
    CK_SLOT_ID slotID = (hSession >> 16) & 0xFFFF;
    LogPrint(LOG_DEBUG, "SlotId = 0x%.8lx\n", slotID);
    try {
        CP11Token* token = g_pP11Manager->GetToken(slotID);
        LogPrint(LOG_DEBUG, "Token(0x%.8lx) = %p\n", slotID, static_cast<void*>(token));
        return token;
    } catch (const CP11Exception& e) {
        // The caller named a session, not a slot.
        throw CP11Exception(e.GetCode() == CKR_SLOT_ID_INVALID ? CKR_SESSION_HANDLE_INVALID : e.GetCode());
    }
}

template <auto Operation, typename... Args>
CK_RV CallSession(const char* name, CK_SESSION_HANDLE hSession, Args... args)
{
    return RunEntry(
        name, EEntryLocks::Token, [&] { (GetSessionToken(hSession)->*Operation)(hSession, args...); }, hSession,
        args...);
}

/// For the two functions that are left from the time when a token could work in parallel with the program.
template <auto Operation>
CK_RV CallParallelFunction(const char* name, CK_SESSION_HANDLE hSession)
{
    if (kPkcs11Generation.tokenAnswersParallelFunctions)
        return CallSession<Operation>(name, hSession);
    return RunEntry(
        name, EEntryLocks::Module, [] { return CKR_FUNCTION_NOT_PARALLEL; }, hSession);
}

template <auto Operation, typename... Args>
CK_RV CallSlot(const char* name, CK_SLOT_ID slotID, Args... args)
{
    return RunEntry(
        name, EEntryLocks::Token,
        [&] {
            RequireManager();
            (g_pP11Manager->GetToken(slotID)->*Operation)(args...);
        },
        slotID, args...);
}

} // namespace

CK_RV C_Initialize(CK_VOID_PTR pInitArgs)
{
    return RunEntry(
        __func__, EEntryLocks::Module,
        [&] {
            if (g_pP11Manager == nullptr || g_pModulePath == nullptr || g_pConfigPath == nullptr)
                throw CP11Exception(CKR_GENERAL_ERROR);
            g_pP11Manager->SetModuleName(g_pModulePath->GetString());
            g_pP11Manager->SetConfig(g_pConfigPath->GetString());
            g_pP11Manager->Initialize(pInitArgs);
        },
        pInitArgs);
}

CK_RV C_Finalize(CK_VOID_PTR pReserved)
{
    return RunEntry(
        __func__, EEntryLocks::Module,
        [&] {
            RequireManager();
            g_pP11Manager->Finalize(pReserved, g_bUnloading != 0);
        },
        pReserved);
}

CK_RV C_GetInfo(CK_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Module,
        [&] {
            RequireManager();
            g_pP11Manager->GetInfo(pInfo);
        },
        pInfo);
}

CK_RV C_GetFunctionList(CK_FUNCTION_LIST_PTR_PTR ppFunctionList)
{
    return RunEntry(
        __func__, EEntryLocks::Module,
        [&] {
            if (ppFunctionList == nullptr)
                throw CP11Exception(CKR_ARGUMENTS_BAD);
            *ppFunctionList = GetFunctionList();
        },
        ppFunctionList);
}

CK_RV C_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID_PTR pSlotList, CK_ULONG_PTR pulCount)
{
    return RunEntry(
        __func__, EEntryLocks::Module,
        [&] {
            RequireManager();
            g_pP11Manager->GetSlotList(tokenPresent, pSlotList, pulCount);
        },
        tokenPresent, pSlotList, pulCount);
}

CK_RV C_WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID_PTR pSlot, CK_VOID_PTR pReserved)
{
    const CModuleCall call;
    if (!call.IsAdmitted())
        return CKR_GENERAL_ERROR;
    const bool isPoll = flags != 0; // would fill the log
    if (!isPoll)
        LogPrint(LOG_ENTER, "%s(%s)\n", __func__, CArgumentText(flags, pSlot, pReserved).Get());
    std::optional<CLogIndent> indent;
    if (!isPoll)
        indent.emplace();
    const CK_RV rv = GetResult([&] {
        RequireManager();
        g_pP11Manager->WaitForSlotEvent(flags, pSlot, pReserved);
    });
    if (!kLogStyle.indentsFailedWait)
        indent.reset();
    if (rv != CKR_OK && rv != CKR_NO_EVENT)
        LogPrint(LOG_ERROR, kLogStyle.exportedResult, __func__, rv, GetCkrName(rv));
    indent.reset();
    if (!isPoll)
        LogPrint(LOG_LEAVE, kLogStyle.exportedResult, __func__, rv, GetCkrName(rv));
    return rv;
}

CK_RV C_GetSlotInfo(CK_SLOT_ID slotID, CK_SLOT_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Token,
        [&] {
            RequireManager();
            g_pP11Manager->GetSlot(slotID)->GetInfo(pInfo);
        },
        slotID, pInfo);
}

CK_RV C_GetTokenInfo(CK_SLOT_ID slotID, CK_TOKEN_INFO_PTR pInfo)
{
    return CallSlot<&CP11Token::GetInfo>(__func__, slotID, pInfo);
}

CK_RV C_GetMechanismList(CK_SLOT_ID slotID, CK_MECHANISM_TYPE_PTR pMechanismList, CK_ULONG_PTR pulCount)
{
    return CallSlot<&CP11Token::GetMechanismList>(__func__, slotID, pMechanismList, pulCount);
}

CK_RV C_GetMechanismInfo(CK_SLOT_ID slotID, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO_PTR pInfo)
{
    return CallSlot<&CP11Token::GetMechanismInfo>(__func__, slotID, type, pInfo);
}

CK_RV C_InitToken(CK_SLOT_ID slotID, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    return CallSlot<&CP11Token::InitToken>(__func__, slotID, pPin, ulPinLen, pLabel);
}

CK_RV C_InitPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    return CallSession<&CP11Token::InitPIN>(__func__, hSession, pPin, ulPinLen);
}

CK_RV C_SetPIN(CK_SESSION_HANDLE hSession, CK_UTF8CHAR_PTR pOldPin, CK_ULONG ulOldLen, CK_UTF8CHAR_PTR pNewPin,
               CK_ULONG ulNewLen)
{
    return CallSession<&CP11Token::SetPIN>(__func__, hSession, pOldPin, ulOldLen, pNewPin, ulNewLen);
}

CK_RV C_OpenSession(CK_SLOT_ID slotID, CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                    CK_SESSION_HANDLE_PTR phSession)
{
    return CallSlot<&CP11Token::OpenSession>(__func__, slotID, flags, pApplication, Notify, phSession);
}

CK_RV C_CloseSession(CK_SESSION_HANDLE hSession) { return CallSession<&CP11Token::CloseSession>(__func__, hSession); }

CK_RV C_CloseAllSessions(CK_SLOT_ID slotID) { return CallSlot<&CP11Token::CloseAllSessions>(__func__, slotID); }

CK_RV C_GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    return CallSession<&CP11Token::GetSessionInfo>(__func__, hSession, pInfo);
}

CK_RV C_GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState, CK_ULONG_PTR pulOperationStateLen)
{
    return CallSession<&CP11Token::GetOperationState>(__func__, hSession, pOperationState, pulOperationStateLen);
}

CK_RV C_SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState, CK_ULONG ulOperationStateLen,
                          CK_OBJECT_HANDLE hEncryptionKey, CK_OBJECT_HANDLE hAuthenticationKey)
{
    return CallSession<&CP11Token::SetOperationState>(__func__, hSession, pOperationState, ulOperationStateLen,
                                                      hEncryptionKey, hAuthenticationKey);
}

CK_RV C_Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    return CallSession<&CP11Token::Login>(__func__, hSession, userType, pPin, ulPinLen);
}

CK_RV C_Logout(CK_SESSION_HANDLE hSession) { return CallSession<&CP11Token::Logout>(__func__, hSession); }

CK_RV C_CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                     CK_OBJECT_HANDLE_PTR phObject)
{
    return CallSession<&CP11Token::CreateObject>(__func__, hSession, pTemplate, ulCount, phObject);
}

CK_RV C_CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                   CK_OBJECT_HANDLE_PTR phNewObject)
{
    return CallSession<&CP11Token::CopyObject>(__func__, hSession, hObject, pTemplate, ulCount, phNewObject);
}

CK_RV C_DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject)
{
    return CallSession<&CP11Token::DestroyObject>(__func__, hSession, hObject);
}

CK_RV C_GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize)
{
    return CallSession<&CP11Token::GetObjectSize>(__func__, hSession, hObject, pulSize);
}

CK_RV C_GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                          CK_ULONG ulCount)
{
    return CallSession<&CP11Token::GetAttributeValue>(__func__, hSession, hObject, pTemplate, ulCount);
}

CK_RV C_SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                          CK_ULONG ulCount)
{
    return CallSession<&CP11Token::SetAttributeValue>(__func__, hSession, hObject, pTemplate, ulCount);
}

CK_RV C_FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount)
{
    return CallSession<&CP11Token::FindObjectsInit>(__func__, hSession, pTemplate, ulCount);
}

CK_RV C_FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                    CK_ULONG_PTR pulObjectCount)
{
    return CallSession<&CP11Token::FindObjects>(__func__, hSession, phObject, ulMaxObjectCount, pulObjectCount);
}

CK_RV C_FindObjectsFinal(CK_SESSION_HANDLE hSession)
{
    return CallSession<&CP11Token::FindObjectsFinal>(__func__, hSession);
}

CK_RV C_EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::EncryptInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pEncryptedData,
                CK_ULONG_PTR pulEncryptedDataLen)
{
    return CallSession<&CP11Token::Encrypt>(__func__, hSession, pData, ulDataLen, pEncryptedData, pulEncryptedDataLen);
}

CK_RV C_EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen, CK_BYTE_PTR pEncryptedPart,
                      CK_ULONG_PTR pulEncryptedPartLen)
{
    return CallSession<&CP11Token::EncryptUpdate>(__func__, hSession, pPart, ulPartLen, pEncryptedPart,
                                                  pulEncryptedPartLen);
}

CK_RV C_EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart, CK_ULONG_PTR pulLastEncryptedPartLen)
{
    return CallSession<&CP11Token::EncryptFinal>(__func__, hSession, pLastEncryptedPart, pulLastEncryptedPartLen);
}

CK_RV C_DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::DecryptInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen, CK_BYTE_PTR pData,
                CK_ULONG_PTR pulDataLen)
{
    return CallSession<&CP11Token::Decrypt>(__func__, hSession, pEncryptedData, ulEncryptedDataLen, pData, pulDataLen);
}

CK_RV C_DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                      CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    return CallSession<&CP11Token::DecryptUpdate>(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart,
                                                  pulPartLen);
}

CK_RV C_DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen)
{
    return CallSession<&CP11Token::DecryptFinal>(__func__, hSession, pLastPart, pulLastPartLen);
}

CK_RV C_DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism)
{
    return CallSession<&CP11Token::DigestInit>(__func__, hSession, pMechanism);
}

CK_RV C_Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
               CK_ULONG_PTR pulDigestLen)
{
    return CallSession<&CP11Token::Digest>(__func__, hSession, pData, ulDataLen, pDigest, pulDigestLen);
}

CK_RV C_DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    return CallSession<&CP11Token::DigestUpdate>(__func__, hSession, pPart, ulPartLen);
}

CK_RV C_DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::DigestKey>(__func__, hSession, hKey);
}

CK_RV C_DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen)
{
    return CallSession<&CP11Token::DigestFinal>(__func__, hSession, pDigest, pulDigestLen);
}

CK_RV C_SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::SignInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
             CK_ULONG_PTR pulSignatureLen)
{
    return CallSession<&CP11Token::Sign>(__func__, hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

CK_RV C_SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    return CallSession<&CP11Token::SignUpdate>(__func__, hSession, pPart, ulPartLen);
}

CK_RV C_SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen)
{
    return CallSession<&CP11Token::SignFinal>(__func__, hSession, pSignature, pulSignatureLen);
}

CK_RV C_SignRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::SignRecoverInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_SignRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                    CK_ULONG_PTR pulSignatureLen)
{
    return CallSession<&CP11Token::SignRecover>(__func__, hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

CK_RV C_VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::VerifyInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
               CK_ULONG ulSignatureLen)
{
    return CallSession<&CP11Token::Verify>(__func__, hSession, pData, ulDataLen, pSignature, ulSignatureLen);
}

CK_RV C_VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    return CallSession<&CP11Token::VerifyUpdate>(__func__, hSession, pPart, ulPartLen);
}

CK_RV C_VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen)
{
    return CallSession<&CP11Token::VerifyFinal>(__func__, hSession, pSignature, ulSignatureLen);
}

CK_RV C_VerifyRecoverInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    return CallSession<&CP11Token::VerifyRecoverInit>(__func__, hSession, pMechanism, hKey);
}

CK_RV C_VerifyRecover(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen, CK_BYTE_PTR pData,
                      CK_ULONG_PTR pulDataLen)
{
    return CallSession<&CP11Token::VerifyRecover>(__func__, hSession, pSignature, ulSignatureLen, pData, pulDataLen);
}

CK_RV C_DigestEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                            CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    return CallSession<&CP11Token::DigestEncryptUpdate>(__func__, hSession, pPart, ulPartLen, pEncryptedPart,
                                                        pulEncryptedPartLen);
}

CK_RV C_DecryptDigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                            CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    return CallSession<&CP11Token::DecryptDigestUpdate>(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart,
                                                        pulPartLen);
}

CK_RV C_SignEncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen, CK_BYTE_PTR pEncryptedPart,
                          CK_ULONG_PTR pulEncryptedPartLen)
{
    return CallSession<&CP11Token::SignEncryptUpdate>(__func__, hSession, pPart, ulPartLen, pEncryptedPart,
                                                      pulEncryptedPartLen);
}

CK_RV C_DecryptVerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                            CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    return CallSession<&CP11Token::DecryptVerifyUpdate>(__func__, hSession, pEncryptedPart, ulEncryptedPartLen, pPart,
                                                        pulPartLen);
}

CK_RV C_GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                    CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey)
{
    return CallSession<&CP11Token::GenerateKey>(__func__, hSession, pMechanism, pTemplate, ulCount, phKey);
}

CK_RV C_GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pPublicKeyTemplate,
                        CK_ULONG ulPublicKeyAttributeCount, CK_ATTRIBUTE_PTR pPrivateKeyTemplate,
                        CK_ULONG ulPrivateKeyAttributeCount, CK_OBJECT_HANDLE_PTR phPublicKey,
                        CK_OBJECT_HANDLE_PTR phPrivateKey)
{
    return CallSession<&CP11Token::GenerateKeyPair>(__func__, hSession, pMechanism, pPublicKeyTemplate,
                                                    ulPublicKeyAttributeCount, pPrivateKeyTemplate,
                                                    ulPrivateKeyAttributeCount, phPublicKey, phPrivateKey);
}

CK_RV C_WrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hWrappingKey,
                CK_OBJECT_HANDLE hKey, CK_BYTE_PTR pWrappedKey, CK_ULONG_PTR pulWrappedKeyLen)
{
    return CallSession<&CP11Token::WrapKey>(__func__, hSession, pMechanism, hWrappingKey, hKey, pWrappedKey,
                                            pulWrappedKeyLen);
}

CK_RV C_UnwrapKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hUnwrappingKey,
                  CK_BYTE_PTR pWrappedKey, CK_ULONG ulWrappedKeyLen, CK_ATTRIBUTE_PTR pTemplate,
                  CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    return CallSession<&CP11Token::UnwrapKey>(__func__, hSession, pMechanism, hUnwrappingKey, pWrappedKey,
                                              ulWrappedKeyLen, pTemplate, ulAttributeCount, phKey);
}

CK_RV C_DeriveKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hBaseKey,
                  CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulAttributeCount, CK_OBJECT_HANDLE_PTR phKey)
{
    return CallSession<&CP11Token::DeriveKey>(__func__, hSession, pMechanism, hBaseKey, pTemplate, ulAttributeCount,
                                              phKey);
}

CK_RV C_SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen)
{
    return CallSession<&CP11Token::SeedRandom>(__func__, hSession, pSeed, ulSeedLen);
}

CK_RV C_GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen)
{
    return CallSession<&CP11Token::GenerateRandom>(__func__, hSession, RandomData, ulRandomLen);
}

CK_RV C_GetFunctionStatus(CK_SESSION_HANDLE hSession)
{
    return CallParallelFunction<&CP11Token::GetFunctionStatus>(__func__, hSession);
}

CK_RV C_CancelFunction(CK_SESSION_HANDLE hSession)
{
    return CallParallelFunction<&CP11Token::CancelFunction>(__func__, hSession);
}
