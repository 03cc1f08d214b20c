/// What stands before the text of a log line.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

struct CLogLine
{
    tm time;
    long milliseconds;
    bool firstOfDay; // shows the date, whatever the flags say
    int depth;
    const char* levelName; // null for a level without one
    size_t nameWidth;
    bool continuation; // blanks in place of the prefix
};

std::string FormatLogPrefix(uint64_t formatFlags, const CLogLine& line);
