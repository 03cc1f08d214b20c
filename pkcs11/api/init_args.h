/// What C_Initialize is given.
#pragma once

#include "common/log/log.h"
#include "pkcs11/api/cryptoki.h"

inline void LogInitArgs(const CK_C_INITIALIZE_ARGS& args)
{
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(pReserved)   = %p\n", args.pReserved);
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(flags)       = 0x%.8lx\n", args.flags);
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(CreateMutex) = %p\n", reinterpret_cast<const void*>(args.CreateMutex));
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(DestroyMutex)= %p\n", reinterpret_cast<const void*>(args.DestroyMutex));
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(LockMutex)   = %p\n", reinterpret_cast<const void*>(args.LockMutex));
    LogPrint(LOG_DATA, "CK_C_INITIALIZE_ARGS(UnlockMutex) = %p\n", reinterpret_cast<const void*>(args.UnlockMutex));
}
