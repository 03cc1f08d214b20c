// How the logger writes a line.

#include "common/bytes/hex_dump.h"
#include "common/log/log_line.h"
#include "common/log/logger.h"
#include "common/threads/no_cancel.h"

#include <algorithm>
#include <cerrno>
#include <exception>

namespace {

// Appends to what is in the text, but on failure empties it altogether, prefix included, so that
// WriteLine drops the line.
void AppendFormatted(std::string* text, const char* format, va_list args)
{
    const size_t start = text->size();
    size_t room = 128;
    // The first attempt learns the length, the second has room for it. 127 characters fit at once;
    // 300 need a second attempt with 301, for the closing null.
    for (int attempt = 0; attempt < 2; ++attempt) {
        text->resize(start + room);
        va_list copy;
        // vsnprintf uses up its list, and a second attempt needs it from the start.
        va_copy(copy, args);
        const int length = vsnprintf(text->data() + start, room, format, copy);
        va_end(copy);
        if (length < 0)
            break;
        if (static_cast<size_t>(length) < room) {
            text->resize(start + static_cast<size_t>(length));
            return;
        }
        room = static_cast<size_t>(length) + 1;
    }
    text->clear();
}

} // namespace

void CLogger::Print(uint64_t level, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    PrintV(level, format, args);
    va_end(args);
}

void CLogger::PrintV(uint64_t level, const char* format, va_list args)
{
    // Ahead of the lock, so an unwanted line costs little and a forked child never waits.
    if (!Accepts(level) || IsForkedChild())
        return;
    const int error = errno; // The caller may still want its errno.
    CTNoCancel whileWriting; // destructors log too, and no cancellation may leave them
    try {
        std::lock_guard lock(m_lock);
        // Tested again under the lock, since the log may have been closed after Accepts.
        if (m_writer != nullptr)
            WriteLine(level, format, args);
    } catch (const std::exception&) {
    }
    errno = error;
}

void CLogger::WriteLine(uint64_t level, const char* format, va_list args)
{
    const int* depth = m_threads.GetDepth();
    // Lines that are too deep are dropped, not just indented less: with a maximum of 2, depth 2 is
    // written and depth 3 isn't.
    if (depth == nullptr || static_cast<uint64_t>(*depth) > m_target.maxIndent)
        return;

    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const Level* named = FindLevel(level);
    CLogLine line{};
    localtime_r(&now.tv_sec, &line.time);
    line.milliseconds = now.tv_nsec / 1000000;
    // Changes m_lastDay, so it is asked only once the depth has let the line through; a dropped
    // line would otherwise use up the day's date.
    line.firstOfDay = IsFirstOfDay(line.time);
    line.depth = *depth;
    line.levelName = named ? named->name.c_str() : nullptr;
    line.nameWidth = m_levelNameWidth;
    line.continuation = level == LOG_CONTINUATION;

    std::string text = FormatLogPrefix(m_target.formatFlags, line);
    AppendFormatted(&text, format, args);
    if (!text.empty())
        m_writer->Write(text, named ? named->colour : 0);
}

bool CLogger::IsFirstOfDay(const tm& time)
{
    // For time that moves forward, one larger field is enough: from 31 January to 1 February the
    // day falls but the month rises, and at New Year the year does.
    const bool isNew =
        time.tm_year > m_lastDay.tm_year || time.tm_mon > m_lastDay.tm_mon || time.tm_mday > m_lastDay.tm_mday;
    if (isNew)
        m_lastDay = time;
    return isNew;
}

void CLogger::Dump(uint64_t level, const void* data, size_t size)
{
    if (data == nullptr || !Accepts(level) || IsForkedChild())
        return;
    const size_t shown = std::min<uint64_t>(size, GetDumpLimit());
    // Print takes the lock for each line, so lines of other threads may come between those of a
    // dump. With a size of 0 nothing is written.
    for (size_t offset = 0; offset < shown; offset += kHexDumpBytes) {
        char line[kHexDumpLineSize];
        FormatHexDumpLine(line, data, shown, offset);
        // Through "%s", because a percent sign in the dumped text must not be read as a format.
        Print(level, "%s", line);
    }
    if (shown < size)
        Print(level, "..... data incomplete .....\n");
}
