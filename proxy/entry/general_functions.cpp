// The functions that concern the proxy as a whole.

#include "pkcs11/api/function_list.h"
#include "pkcs11/api/init_args.h"
#include "pkcs11/api/padded_text.h"
#include "proxy/entry/entry_frame.h"

CK_RV C_Initialize(CK_VOID_PTR pInitArgs)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&] {
            if (pInitArgs != nullptr)
                LogInitArgs(*static_cast<const CK_C_INITIALIZE_ARGS*>(pInitArgs));
            const CK_RV rv = g_pProxy->Initialize(pInitArgs);
            WatchExit();
            return rv;
        },
        pInitArgs);
}

CK_RV C_Finalize(CK_VOID_PTR pReserved)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&] {
            if (g_bUnloading)
                LogPrint(LOG_INFO, "C_Finalize from dllmain !!\n");
            g_pProxy->Finalize(pReserved);
            ForgetExit();
            return CKR_OK;
        },
        pReserved);
}

CK_RV C_GetInfo(CK_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&]() -> CK_RV {
            if (pInfo == nullptr)
                return CKR_ARGUMENTS_BAD;
            *pInfo = {};
            pInfo->cryptokiVersion = {2, 20};
            SetPaddedText(pInfo->manufacturerID, "Brenk+,a.s.");
            SetPaddedText(pInfo->libraryDescription, "Talvo+ proxy PKCS#11 library");
            pInfo->libraryVersion = {1, 9};
            return CKR_OK;
        },
        pInfo);
}

CK_RV C_GetFunctionList(CK_FUNCTION_LIST_PTR_PTR ppFunctionList)
{
    return RunEntry(
        __func__, EEntryLocks::None,
        [&]() -> CK_RV {
            if (ppFunctionList == nullptr)
                return CKR_ARGUMENTS_BAD;
            *ppFunctionList = GetFunctionList();
            return CKR_OK;
        },
        ppFunctionList);
}
