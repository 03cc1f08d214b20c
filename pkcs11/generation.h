/// What the generations of the card module do differently in this room, as far as it is a number or one condition.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstddef>

struct pkcs11_generation
{
    CK_VERSION libraryVersion;
    /// C_GetFunctionStatus and C_CancelFunction look for the session. Otherwise they refuse at once.
    bool tokenAnswersParallelFunctions;
    /// A private key that lives only in a session may have CKA_SENSITIVE false.
    bool allowsReadableSessionKeys;
    /// A stored container may end with its key link. Otherwise it holds nothing but its members.
    bool storesKeyLinks;
    /// The answer to a login of the security officer while a read-only session is open.
    CK_RV readOnlySessionCode;
    /// The first word of a reader's name is its maker, up to this length; the slot's field may cut it.
    size_t longestMakerWord;
};

extern const pkcs11_generation kPkcs11Generation;
