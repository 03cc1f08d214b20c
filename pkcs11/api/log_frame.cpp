#include "pkcs11/api/log_frame.h"

#include <cstdarg>
#include <cstdio>

CLogFrame::CLogFrame(const char* method, const char* format, ...) : m_return(method), m_failure(method)
{
    if (!IsLogging())
        return;
    char arguments[512];
    va_list args;
    va_start(args, format);
    vsnprintf(arguments, sizeof arguments, format, args);
    va_end(args);
    LogEnter("%s(%s)\n", method, arguments);
}
