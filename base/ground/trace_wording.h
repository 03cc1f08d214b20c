/// The lines of the shared rooms that the older generation words otherwise, or writes at another level.
#pragma once

#include "base/ground/trace_log.h"

/// A finished text, never a format, with its level of common/log/log.h.
struct trace_line
{
    uint64_t level;
    char text[linux_log::kMessageSize];
};

/// False when the older generation has no such line.
[[nodiscard]] bool RewordForTrace(trace_line& line);
