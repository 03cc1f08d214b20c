/// The trace logger's settings, and the way of a message into its lines.
#include "base/ground/trace_log.h"

#include "base/ground/trace_line.h"
#include "base/ground/trace_state.h"
#include "base/ground/trace_target.h"
#include "common/threads/no_cancel.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace linux_log {
namespace {

uint64_t g_levelMask = TRACE_ENTER | TRACE_LEAVE | TRACE_WARNING | TRACE_ERROR | TRACE_EXCEPTION | TRACE_INFO;
uint64_t g_flags =
    kShowDate | kShowTime | kShowClock | kShowProcess | kShowThread | kShowIndentation | kEndWithBlank | kShowLevel;
uint64_t g_depthLimit = UINT64_MAX;

CTraceTarget* g_target = nullptr; // no owning pointer: a module has no static object with a destructor
pid_t g_process = 0;              // that opened the target; in a forked child the lock may be held for ever
std::mutex g_targetLock;

/// Without a state the text has no header.
void WriteLine(const TraceThreadState* state, std::string_view text)
{
    const int error = errno;       // of the caller, who may still want it
    const CTNoCancel whileWriting; // destructors log too, and no cancellation may leave them
    try {
        const std::lock_guard lock(g_targetLock);
        g_target->Write(state != nullptr ? MakeHeader(g_flags, state->level, state->depth) : "", text);
    } catch (const std::exception&) {
        // The line is dropped.
    }
    errno = error;
}

/// Moves the text into the thread's line up to the end of that line, and returns the rest.
const char* FillLine(TraceThreadState& state, const char* text)
{
    const size_t count = std::min(strcspn(text, "\r\n"), TraceThreadState::kLongestLine - state.lineLength);
    memcpy(state.line + state.lineLength, text, count);
    state.lineLength += count;
    text += count;

    if (state.lineLength == TraceThreadState::kLongestLine) {
        state.line[state.lineLength++] = '\n';
        state.flushPending = true;
    } else if (*text != 0) {
        // CR and LF together, in either order, are one line end.
        const char other = *text == '\r' ? '\n' : '\r';
        do
            state.line[state.lineLength++] = *text++;
        while (*text == other && state.lineLength < sizeof state.line);
        state.flushPending = true;
    }
    return text;
}

} // namespace

void logInit(const char* setting)
{
    int numbers[3] = {};
    if (sscanf(setting, "(%i,%i,%i)", &numbers[0], &numbers[1], &numbers[2]) != 3)
        return openlog(setting);
    const char* end = strchr(setting, ')');
    openlog(end != nullptr ? end + 1 : "");
    const auto orKept = [](int number, uint64_t present) { return number != 0 ? uint64_t(int64_t{number}) : present; };
    logSetLevels(orKept(numbers[0], g_levelMask), orKept(numbers[1], g_flags), orKept(numbers[2], g_depthLimit));
}

void openlog(const char* target)
{
    closelog();
    g_target = OpenTraceTarget(target).release();
    g_process = getpid();
    if (g_target != nullptr)
        CreateThreadKey();
}

void closelog()
{
    delete g_target;
    g_target = nullptr;
    DeleteThreadKey();
}

void logSetLevels(uint64_t mask, uint64_t flags, uint64_t depthLimit)
{
    g_levelMask = mask & ~uint64_t{TRACE_DEBUG | TRACE_DATA};
    g_flags = flags;
    g_depthLimit = depthLimit;
}

bool logIsOpen() { return g_target != nullptr && g_process == getpid(); }

bool logAccepts(uint32_t level)
{
    const TraceThreadState* state = (level & g_levelMask) != 0 && logIsOpen() ? GetThreadState() : nullptr;
    return state != nullptr && static_cast<uint64_t>(state->depth) <= g_depthLimit;
}

void logWrite(uint32_t level, const char* format, ...)
{
    const bool movesDepth = (level & (TRACE_ENTER | TRACE_LEAVE)) != 0;
    TraceThreadState* state = (movesDepth || (level & g_levelMask) != 0) && logIsOpen() ? GetThreadState() : nullptr;
    if (state == nullptr)
        return;
    if (level & TRACE_ENTER)
        logIndentInc();
    if (logAccepts(level)) {
        char text[kMessageSize];
        va_list args;
        va_start(args, format);
        vsnprintf(text, sizeof text, format, args);
        va_end(args);
        state->level = level;
        logPrint("%s%s", movesDepth ? "" : "  ", text);
        state->level = 0;
    }
    if (level & TRACE_LEAVE)
        logIndentDec();
}

void logPrint(const char* format, ...)
{
    if (!logIsOpen())
        return;
    char text[kMessageSize] = "";
    va_list args;
    va_start(args, format);
    // A message that fills the buffer was cut, here or by the caller. The next one must not join its last line.
    if (vsnprintf(text, sizeof text, format, args) >= static_cast<int>(sizeof text - 1))
        text[sizeof text - 2] = '\n';
    va_end(args);

    TraceThreadState* state = GetThreadState();
    if (state == nullptr)
        return WriteLine(nullptr, text);
    for (const char* rest = text; *rest != 0;) {
        rest = FillLine(*state, rest);
        if (state->flushPending) {
            WriteLine(state, {state->line, state->lineLength});
            state->flushPending = false;
            state->lineLength = 0;
        }
    }
}

void logSetIndent(int depth)
{
    if (TraceThreadState* state = GetThreadState())
        state->depth = std::max(depth, 0);
}

void logIndentInc()
{
    if (TraceThreadState* state = GetThreadState())
        ++state->depth;
}

void logIndentDec()
{
    if (TraceThreadState* state = GetThreadState())
        state->depth = std::max(state->depth - 1, 0);
}

void logResetState()
{
    if (TraceThreadState* state = GetThreadState()) {
        state->depth = 0;
        state->lineLength = 0;
        state->flushPending = true;
    }
}

} // namespace linux_log
