#include "base/ground/trace_line.h"

#include "base/ground/trace_log.h"
#include "common/linux/process_info.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

namespace linux_log {
namespace {

constexpr int kDeepestIndentation = 8;

constexpr TRNAMES kLevelNames[] = {
    {TRACE_ENTER, ">>"},     {TRACE_LEAVE, "<<"}, {TRACE_WARNING, "WA"}, {TRACE_ERROR, "ER"},
    {TRACE_EXCEPTION, "EX"}, {TRACE_INFO, "IN"},  {TRACE_DEBUG, "DB"},   {TRACE_DATA, "DD"},
};

std::string FormatNumber(const char* format, unsigned long value)
{
    char text[32];
    snprintf(text, sizeof text, format, value);
    return text;
}

std::string FormatTime(const char* format, const tm& time)
{
    char text[kTimeTextSize];
    return {text, strftime(text, sizeof text, format, &time)};
}

std::string NameLevel(uint32_t level)
{
    if (level == 0)
        return "  ";
    std::string names;
    for (const TRNAMES& row : kLevelNames)
        if (level & row.value) {
            names.append("|").append(row.name);
            level &= ~row.value;
        }
    if (level != 0)
        names += FormatNumber("|%lX", level);
    return names.substr(1);
}

/// Puts a separator in front of each element, unless the one before it serves as one.
class CHeader
{
public:
    void Add(const std::string& element, char separator = ' ')
    {
        if (!m_isSeparated)
            m_text += separator;
        m_text += element;
        m_isSeparated = false;
    }
    void AddSeparating(const std::string& element)
    {
        Add(element);
        m_isSeparated = true;
    }
    void CloseBracket() { m_text += ']'; }
    std::string Finish() const { return m_text + (m_isSeparated ? ' ' : '\t'); }

private:
    std::string m_text = "[";
    bool m_isSeparated = true;
};

} // namespace

std::string MakeHeader(uint64_t flags, uint32_t level, int depth)
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    tm local{};
    localtime_r(&now.tv_sec, &local);

    CHeader header;
    if (flags & kShowDate)
        header.Add(FormatTime("%Y-%m-%d", local));
    if (flags & kShowTime)
        header.Add(FormatTime("%H:%M:%S", local));
    if (flags & kShowClock)
        header.Add(FormatNumber("%08lX", now.tv_sec * 1000 + now.tv_nsec / 1000000), '.');
    if (flags & kShowProcess)
        header.Add(FormatNumber("PID=%08lX", GetProcessId()));
    if (flags & kShowThread)
        header.Add(FormatNumber("TID=%08lu", GetThreadId()));
    header.CloseBracket();
    if (flags & kShowLevel)
        header.Add(NameLevel(level) + " ");
    if (flags & kShowDepth)
        header.Add(FormatNumber("L(%02lu)", depth));
    if (flags & kShowIndentation)
        header.AddSeparating(std::string(2 * std::min(depth, kDeepestIndentation), ' '));
    if (flags & kEndWithBlank)
        header.AddSeparating("");
    return header.Finish();
}

} // namespace linux_log
