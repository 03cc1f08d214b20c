/// The checks of a token's operations, each in one line.
#pragma once

#include "common/log/log.h"
#include "crypto/keys/key_context.h"
#include "pkcs11/api/p11_exception.h"

/// Ends the operation with this code unless the condition holds.
inline void Require(bool condition, CK_RV code)
{
    if (!condition)
        throw CP11Exception(code);
}

/// The same after an error line, whose format carries its own line feed.
template <typename... Values>
void Require(bool condition, CK_RV code, const char* format, Values... values)
{
    if (condition)
        return;
    if constexpr (sizeof...(values) == 0)
        LogPrint(LOG_ERROR, "%s", format);
    else
        LogPrint(LOG_ERROR, format, values...);
    throw CP11Exception(code);
}

/// For a call of a software key, which keeps the reason when it fails.
inline void RequireDone(bool done, const CKeyContext& context)
{
    if (!done)
        throw CP11Exception(context.GetLastError());
}
