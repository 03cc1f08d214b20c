/// The curve of an EC key object, loaded into a software key.
#pragma once

#include "pkcs11/api/cryptoki.h"

class CKeyContext;

/// From the value of CKA_EC_PARAMS; CKR_ATTRIBUTE_VALUE_INVALID when it names no curve.
void LoadEcDomain(const void* params, CK_ULONG length, CKeyContext& context);
