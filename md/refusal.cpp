#include "md/refusal.h"

#include "common/log/log.h"
#include "ias/ias_exception.h"

void Refuse(unsigned long error, const char* format, ...)
{
    if (IsLogging()) {
        va_list args;
        va_start(args, format);
        g_pLogger->PrintV(LOG_ERROR, format, args);
        va_end(args);
    }
    throw c_ias_exception(error);
}
