/*
 * Refuses a PIN argument that cannot be read before a byte of it is copied.
 */
#include "token/pins/pin_arguments.h"

#include "pkcs11/objects/p11_base.h"
#include "token/require.h"

void CheckPinArgument(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    // A null PIN of length 0 passes, and its copy is empty.
    Require((pPin != nullptr || ulPinLen == 0) && !IsLengthImpossible(ulPinLen), CKR_ARGUMENTS_BAD);
}

CSecureBytes CopyPinArgument(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    CheckPinArgument(pPin, ulPinLen);
    return CSecureBytes(pPin, pPin + ulPinLen);
}
