/*
 * These free functions pass each call to the one sink in g_pLogger, and do nothing while it is
 * null. LogEnter and the two leave functions also move the sink's indentation, so each enter needs
 * exactly one leave on the same thread.
 */
#include "common/log/log.h"

CLogSink* g_pLogger = nullptr;

namespace {

// Doesn't test the sink: the caller must have found it non-null.
void Forward(uint64_t level, const char* format, va_list args) { g_pLogger->PrintV(level, format, args); }

} // namespace

// A macro, because va_start must run in the variadic function itself and names its last fixed
// parameter, format.
#define FORWARD(level)                                                                                                 \
    va_list args;                                                                                                      \
    va_start(args, format);                                                                                            \
    Forward(level, format, args);                                                                                      \
    va_end(args)

void LogPrint(uint64_t level, const char* format, ...)
{
    if (g_pLogger == nullptr)
        return;
    FORWARD(level);
}

void LogDump(uint64_t level, const void* data, size_t size)
{
    if (g_pLogger != nullptr)
        g_pLogger->Dump(level, data, size);
}

void LogEnter(const char* format, ...)
{
    if (g_pLogger == nullptr)
        return;
    FORWARD(LOG_ENTER);
    // Only after the entry line, which so stays one step left of what follows.
    g_pLogger->IncreaseIndent();
}

void LogLeave(const char* format, ...)
{
    if (g_pLogger == nullptr)
        return;
    g_pLogger->DecreaseIndent();
    FORWARD(LOG_LEAVE);
}

void LogLeaveAt(uint64_t level, const char* format, ...)
{
    if (g_pLogger == nullptr)
        return;
    g_pLogger->DecreaseIndent();
    FORWARD(level);
}
