/// The log frame of a method that several token classes share, each under its own name.
#pragma once

#include "pkcs11/api/argument_text.h"
#include "pkcs11/api/log_frame.h"
#include "token/dialect.h"

/// A CLogFrame that needs no format: numbers are written as "0x%.8lx", pointers (texts too) as "%p".
///
///     CMethodFrame(dialect, __func__, hSession, pTemplate).Run([&] { ... });
class CMethodFrame : private CMethodName, public CLogFrame
{
public:
    template <typename... Args>
    CMethodFrame(const token_dialect& dialect, const char* method, Args... args)
        : CMethodName(dialect.className, method),
          CLogFrame(Get(), "%s", IsLogging() ? CArgumentText(dialect.toLogged(args)...).Get() : "")
    {}
};
