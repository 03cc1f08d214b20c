/// What the generations of the card module do differently in this room, as far as it is a number or one condition.
#pragma once

#include "pkcs11/api/cryptoki.h"

struct pkcs11_generation
{
    CK_VERSION libraryVersion;
    /// C_GetFunctionStatus and C_CancelFunction look for the session. Otherwise they refuse at once.
    bool tokenAnswersParallelFunctions;
};

extern const pkcs11_generation kPkcs11Generation;
