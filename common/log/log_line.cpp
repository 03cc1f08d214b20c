/*
 * Builds the text before a message in a fixed order: bracketed date, time, ids and depth, then the
 * level name, then one blank per depth. The flags choose the parts, and a continuation line keeps
 * only their width.
 */
#include "common/log/log_line.h"

#include "common/linux/process_info.h"
#include "common/log/log_target.h"

#include <cstdio>

namespace {

void AppendTime(std::string* text, const char* format, const tm& time)
{
    char buffer[64];
    // strftime returns 0 when the result doesn't fit, and then nothing is appended.
    text->append(buffer, strftime(buffer, sizeof buffer, format, &time));
}

template <typename T>
void AppendNumber(std::string* text, const char* format, T number)
{
    char buffer[64];
    snprintf(buffer, sizeof buffer, format, number);
    *text += buffer;
}

} // namespace

std::string FormatLogPrefix(uint64_t formatFlags, const CLogLine& line)
{
    auto shows = [formatFlags](uint64_t flag) { return (formatFlags & flag) != 0; };
    std::string text;
    if (line.firstOfDay || shows(CLogTarget::kDate))
        AppendTime(&text, "%Y-%m-%d ", line.time);
    if (shows(CLogTarget::kTime)) {
        AppendTime(&text, "%H:%M:%S", line.time);
        shows(CLogTarget::kMilliseconds) ? AppendNumber(&text, ".%03ld ", line.milliseconds) : text.push_back(' ');
    }
    if (shows(CLogTarget::kProcessId))
        AppendNumber(&text, "PID=%.8x ", static_cast<uint32_t>(GetProcessId()));
    if (shows(CLogTarget::kThreadId))
        AppendNumber(&text, "TID=%.8x ", static_cast<uint32_t>(GetThreadId()));
    if (shows(CLogTarget::kDepth))
        AppendNumber(&text, "L(%.3d) ", line.depth);
    // Each part above ends in a blank, and the last one becomes the bracket. Time and depth 2 give
    // "09:05:07 L(002) " and then "[09:05:07 L(002)]".
    if (!text.empty()) {
        text.insert(text.begin(), '[');
        text.back() = ']';
    }
    if (shows(CLogTarget::kLevelName) && line.levelName != nullptr) {
        std::string name(line.levelName);
        name.resize(std::max(name.size(), line.nameWidth), ' ');
        text += " " + name + ": ";
    }
    text.append(static_cast<size_t>(line.depth), ' ');
    // Last, when the full width is known, so that the text lines up below a line with the same
    // parts.
    if (line.continuation)
        text.assign(text.size(), ' ');
    return text;
}
