#include "base/ground/trace_sink.h"

#include "base/ground/trace_log.h"
#include "base/ground/trace_wording.h"
#include "common/log/log.h"

#include <algorithm>
#include <cstdio>

using namespace linux_log;

namespace {

/// The trace logger never writes TRACE_DEBUG.
uint32_t ToTraceLevel(uint64_t level)
{
    constexpr struct
    {
        uint64_t level;
        uint32_t trace;
    } kLevels[] = {
        {LOG_DEBUG, TRACE_DEBUG},         {LOG_DATA, TRACE_DATA},
        {LOG_ENTER, TRACE_ENTER},         {LOG_LEAVE, TRACE_LEAVE},
        {LOG_EXCEPTION, TRACE_EXCEPTION}, {LOG_ERROR | LOG_CRITICAL | LOG_ALERT, TRACE_ERROR},
        {LOG_WARNING, TRACE_WARNING},
    };
    for (const auto& row : kLevels)
        if (level & row.level)
            return row.trace;
    return TRACE_INFO;
}

class CTraceSink final : public CLogSink
{
public:
    void PrintV(uint64_t level, const char* format, va_list args) override
    {
        if (!Accepts(level))
            return;
        trace_line line{level, ""};
        vsnprintf(line.text, sizeof line.text, format, args);
        if (RewordForTrace(line))
            Write(line);
    }

    void Dump(uint64_t level, const void* data, size_t size) override
    {
        if (Accepts(level))
            logDumpHex(data, static_cast<int32_t>(std::min<size_t>(size, INT32_MAX)));
    }

    void IncreaseIndent() override { logIndentInc(); }
    void DecreaseIndent() override { logIndentDec(); }
    bool Accepts(uint64_t level) const override { return (level & LOG_DEBUG) == 0 && logIsOpen(); }

private:
    /// The log functions move the depth after an entry line and before an exit line. The trace logger does so itself,
    /// the other way round, so its own step is taken back.
    static void Write(const trace_line& line)
    {
        const uint32_t level = ToTraceLevel(line.level);
        if (level == TRACE_DATA)
            return logPrint("%s", line.text); // where shared code writes data lines, this log has plain ones
        if (level == TRACE_LEAVE)
            logIndentInc();
        logWrite(level, "%s", line.text);
        if (level == TRACE_ENTER)
            logIndentDec();
    }
};

CTraceSink g_sink; // has nothing to destroy

} // namespace

void OpenTraceLog(const std::string& setting)
{
    logInit(setting.c_str());
    g_pLogger = logIsOpen() ? &g_sink : nullptr;
}

void CloseTraceLog()
{
    g_pLogger = nullptr;
    linux_log::closelog();
}
