#include "base/ground/trace_wording.h"

#include "common/log/log.h"

#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

constexpr uint64_t kDropped = 0;

struct wording
{
    uint64_t level;
    std::string_view beginning; // of the finished text
    const char* piece;          // of the text; a line without it is not meant
    const char* newPiece;
    uint64_t newLevel;
};

// The first row that fits decides.
constexpr wording kWordings[] = {
    {LOG_LEAVE, "CP11Manager::SetModuleName(", "SetModuleName", "SetConfig", LOG_LEAVE},
    {LOG_ERROR, "SCardGetAttrib(", "", "", LOG_WARNING},
};

} // namespace

bool RewordForTrace(trace_line& line)
{
    for (const wording& row : kWordings) {
        if (row.level != line.level || strncmp(line.text, row.beginning.data(), row.beginning.size()) != 0)
            continue;
        char* piece = strstr(line.text, row.piece);
        if (piece == nullptr)
            continue;
        const trace_line former = line;
        const size_t at = piece - line.text;
        snprintf(piece, sizeof line.text - at, "%s%s", row.newPiece, former.text + at + strlen(row.piece));
        line.level = row.newLevel;
        return row.newLevel != kDropped;
    }
    return true;
}
