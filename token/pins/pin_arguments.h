/// The checks of PIN arguments and session states that logins and the administration of PINs begin with.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

/// Throws CKR_ARGUMENTS_BAD for a length without a PIN.
void CheckPinArgument(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);
/// The same test, then the bytes.
CSecureBytes CopyPinArgument(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);

constexpr bool IsLoggedInState(CK_STATE state)
{
    return state == CKS_RO_USER_FUNCTIONS || state == CKS_RW_USER_FUNCTIONS || state == CKS_RW_SO_FUNCTIONS;
}

/// The log line for a session in the wrong state; takes its handle and the state.
inline constexpr char kInvalidSessionState[] = "Session(0x%.8lx) state invalid (0x%.8lx).\n";
