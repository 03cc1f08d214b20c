/// What C_GetFunctionList hands out.
#pragma once

#include "pkcs11/api/cryptoki.h"

CK_FUNCTION_LIST_PTR GetFunctionList();
