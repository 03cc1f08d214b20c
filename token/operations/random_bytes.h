/// The bytes of C_GenerateRandom. They come from the operating system; no card is asked.
#pragma once

#include "pkcs11/api/cryptoki.h"

/// Any length, also 0. After a failure, which is CKR_FUNCTION_FAILED, no byte of the draw is left in the buffer.
void FillWithRandom(CK_BYTE* buffer, CK_ULONG length);
