// The functions that open sessions or take their handle.

#include "proxy/entry/forwarding.h"

CK_RV C_OpenSession(CK_SLOT_ID slotID, CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                    CK_SESSION_HANDLE_PTR phSession)
{
    return CallSlot(
        __func__,
        [](CP11Module& module, CK_SLOT_ID moduleSlot, CK_FLAGS f, CK_VOID_PTR application, CK_NOTIFY notify,
           CK_SESSION_HANDLE_PTR handle) -> CK_RV {
            if (handle == nullptr)
                return CKR_ARGUMENTS_BAD;
            const CK_RV rv = module.C_OpenSession(moduleSlot, f, application, notify, handle);
            if (rv != CKR_OK)
                return rv;
            const CP11ProxySession* session = g_pProxy->GetManager().AddSession(&module, moduleSlot, *handle);
            if (session == nullptr) {
                module.C_CloseSession(*handle);
                return CKR_FUNCTION_FAILED;
            }
            *handle = session->GetHandle();
            return CKR_OK;
        },
        slotID, flags, pApplication, Notify, phSession);
}

CK_RV C_CloseSession(CK_SESSION_HANDLE hSession)
{
    return CallSession(
        __func__,
        [&](CP11Module& module, CK_SESSION_HANDLE moduleSession) {
            const CK_RV rv = module.C_CloseSession(moduleSession);
            g_pProxy->GetManager().RemoveSession(hSession); // whatever the module says
            return rv;
        },
        hSession);
}

CK_RV C_CloseAllSessions(CK_SLOT_ID slotID)
{
    return CallSlot(
        __func__,
        [](CP11Module& module, CK_SLOT_ID moduleSlot) {
            const CK_RV rv = module.C_CloseAllSessions(moduleSlot);
            if (rv == CKR_OK)
                g_pProxy->GetManager().RemoveSessions(&module, moduleSlot);
            return rv;
        },
        slotID);
}

CK_RV C_GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&]() -> CK_RV {
            CK_SESSION_HANDLE moduleSession;
            const CP11ProxySlot* slot = g_pProxy->GetManager().GetModuleSession(hSession, &moduleSession);
            if (pInfo == nullptr)
                return CKR_ARGUMENTS_BAD;
            const CK_RV rv = slot->GetModule()->C_GetSessionInfo(moduleSession, pInfo);
            if (rv == CKR_OK)
                pInfo->slotID = slot->GetId();
            return rv;
        },
        hSession, pInfo);
}

FORWARD(CallSession, 3, C_InitPIN)
FORWARD(CallSession, 5, C_SetPIN)
FORWARD(CallSession, 3, C_GetOperationState)
FORWARD(CallSession, 5, C_SetOperationState)
FORWARD(CallSession, 4, C_Login)
FORWARD(CallSession, 1, C_Logout)
FORWARD(CallSession, 4, C_CreateObject)
FORWARD(CallSession, 5, C_CopyObject)
FORWARD(CallSession, 2, C_DestroyObject)
FORWARD(CallSession, 3, C_GetObjectSize)
FORWARD(CallSession, 4, C_GetAttributeValue)
FORWARD(CallSession, 4, C_SetAttributeValue)
FORWARD(CallSession, 3, C_FindObjectsInit)
FORWARD(CallSession, 4, C_FindObjects)
FORWARD(CallSession, 1, C_FindObjectsFinal)
FORWARD(CallSession, 3, C_EncryptInit)
FORWARD(CallSession, 5, C_Encrypt)
FORWARD(CallSession, 5, C_EncryptUpdate)
FORWARD(CallSession, 3, C_EncryptFinal)
FORWARD(CallSession, 3, C_DecryptInit)
FORWARD(CallSession, 5, C_Decrypt)
FORWARD(CallSession, 5, C_DecryptUpdate)
FORWARD(CallSession, 3, C_DecryptFinal)
FORWARD(CallSession, 2, C_DigestInit)
FORWARD(CallSession, 5, C_Digest)
FORWARD(CallSession, 3, C_DigestUpdate)
FORWARD(CallSession, 2, C_DigestKey)
FORWARD(CallSession, 3, C_DigestFinal)
FORWARD(CallSession, 3, C_SignInit)
FORWARD(CallSession, 5, C_Sign)
FORWARD(CallSession, 3, C_SignUpdate)
FORWARD(CallSession, 3, C_SignFinal)
FORWARD(CallSession, 3, C_SignRecoverInit)
FORWARD(CallSession, 5, C_SignRecover)
FORWARD(CallSession, 3, C_VerifyInit)
FORWARD(CallSession, 5, C_Verify)
FORWARD(CallSession, 3, C_VerifyUpdate)
FORWARD(CallSession, 3, C_VerifyFinal)
FORWARD(CallSession, 3, C_VerifyRecoverInit)
FORWARD(CallSession, 5, C_VerifyRecover)
FORWARD(CallSession, 5, C_DigestEncryptUpdate)
FORWARD(CallSession, 5, C_DecryptDigestUpdate)
FORWARD(CallSession, 5, C_SignEncryptUpdate)
FORWARD(CallSession, 5, C_DecryptVerifyUpdate)
FORWARD(CallSession, 5, C_GenerateKey)
FORWARD(CallSession, 8, C_GenerateKeyPair)
FORWARD(CallSession, 6, C_WrapKey)
FORWARD(CallSession, 8, C_UnwrapKey)
FORWARD(CallSession, 6, C_DeriveKey)
FORWARD(CallSession, 3, C_SeedRandom)
FORWARD(CallSession, 3, C_GenerateRandom)
FORWARD(CallSession, 1, C_GetFunctionStatus)
FORWARD(CallSession, 1, C_CancelFunction)
