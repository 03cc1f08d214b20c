/// Names of values, and the time, as texts for the trace log.
#include "base/ground/trace_log.h"
#include "base/ground/trace_state.h"

#include <cassert>
#include <cstdio>
#include <cstring>
#include <ctime>

namespace linux_log {
namespace {

constexpr size_t kScratchSize = TraceThreadState::kScratchSize;

/// The calling thread's next buffer, empty.
char* TakeScratch()
{
    static char withoutState[kScratchSize];
    char* text = withoutState;
    if (TraceThreadState* state = GetThreadState()) {
        state->scratchIndex = (state->scratchIndex + 1) % TraceThreadState::kScratchCount;
        text = state->scratch[state->scratchIndex];
    }
    *text = 0;
    return text;
}

size_t CountRows(const TRNAMES* t, size_t tsize)
{
    const size_t len = tsize / sizeof(TRNAMES);
    assert(sizeof(TRNAMES) * len == tsize);
    assert(t);
    return len;
}

/// As far as there is room.
void AppendName(char* text, const char* name)
{
    const size_t length = strlen(text);
    snprintf(text + length, kScratchSize - length, "%s%s", length > 0 ? "|" : "", name);
}

void FormatNow(char* text, size_t size, const char* format)
{
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    text[strftime(text, size, format, &local)] = 0;
}

} // namespace

const char* translateParam(const TRNAMES* t, size_t tsize, uint64_t value)
{
    for (size_t i = 0, rows = CountRows(t, tsize); i < rows; ++i)
        if (t[i].value == value)
            return t[i].name;
    char* text = TakeScratch();
    snprintf(text, kScratchSize, "0x%lX", value);
    return text;
}

const char* translateFlags(const TRNAMES* t, size_t tsize, uint64_t flags)
{
    if (flags == 0)
        return "0";
    char* text = TakeScratch();
    for (size_t i = 0, rows = CountRows(t, tsize); i < rows; ++i)
        if (flags & t[i].value) {
            AppendName(text, t[i].name);
            flags &= ~t[i].value;
        }
    char rest[24];
    const size_t restLength = snprintf(rest, sizeof rest, "0x%08lX", flags);
    if (flags != 0 && strlen(text) + 1 + restLength < kScratchSize) // half a number would mislead
        AppendName(text, rest);
    return text;
}

void logDateText(char (&text)[kTimeTextSize]) { FormatNow(text, sizeof text, "%x"); }

void logClockText(char (&text)[kTimeTextSize]) { FormatNow(text, sizeof text, "%X"); }

const char* logCTimeText()
{
    char* text = TakeScratch();
    const time_t now = time(nullptr);
    ctime_r(&now, text);
    text[strcspn(text, "\r\n")] = 0;
    return text;
}

} // namespace linux_log
