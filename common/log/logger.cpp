/*
 * Manages the logger's state: its target, the writer opened from it, the count of opens, the level
 * names and each thread's depth. Configure parses a text and replaces the target, OpenTarget makes
 * the writer and lets lines pass, and CloseTarget takes both back when the count reaches 0.
 * Target, writer and levels are guarded by m_lock, while m_isOpen and m_levelMask are atomic so
 * that Accepts can read them without it. Depths need no lock, as a thread changes only its own.
 */
#include "common/log/logger.h"

#include "common/linux/process_info.h"
#include "common/threads/no_cancel.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

namespace {

constexpr int kDeepestIndent = 24;
constexpr unsigned kUdpPause = 1000;

struct level_row
{
    const char* name;
    uint64_t mask;
    uint64_t colour; // 1 green, 2 red, 3 yellow, 4 magenta, 5 blue
};
constexpr level_row kDefaultLevels[] = {
    {"INFO", LOG_INFO, 0},           {"WARNING", LOG_WARNING, 3}, {"ERROR", LOG_ERROR, 2},
    {"CRITICAL", LOG_CRITICAL, 2},   {"ALERT", LOG_ALERT, 3},     {"NOTICE", LOG_NOTICE, 5},
    {"EXCEPTION", LOG_EXCEPTION, 2}, {"EVENT", LOG_EVENT, 4},     {"DEBUG", LOG_DEBUG, 0},
    {"DATA", LOG_DATA, 0},           {">>", LOG_ENTER, 0},        {"<<", LOG_LEAVE, 0},
    {"SUCCESS", LOG_SUCCESS, 1},     {"STATUS", LOG_STATUS, 0},   {" ", LOG_CONTINUATION, 0},
};

/// The target text itself, or the first line of the file it names that is no comment.
std::string ReadSpec(const char* specOrFile)
{
    // A text that is neither a target nor a readable file is returned as it is, and fails later in
    // the parser.
    FILE* file = IsLogTargetText(specOrFile) ? nullptr : fopen(specOrFile, "re");
    if (file == nullptr)
        return specOrFile;
    std::string spec;
    char* line = nullptr;
    size_t capacity = 0;
    while (getline(&line, &capacity, file) > 0)
        if (*line != '#') {
            spec = line;
            break;
        }
    free(line);
    fclose(file);
    // getline keeps the line feed. For a blank line find_last_not_of gives npos, and npos + 1 is
    // 0, so the result is empty and the parser refuses it.
    return spec.substr(0, spec.find_last_not_of("\r\n") + 1);
}

tm GetToday()
{
    const time_t now = time(nullptr);
    tm today{};
    localtime_r(&now, &today);
    return today;
}

std::unique_ptr<CLogWriter> OpenWriter(const CLogTarget& target)
{
    switch (target.kind) {
    case CLogTarget::File:
        return OpenLogFile(target);
    case CLogTarget::Udp:
        return OpenLogUdp(target, kUdpPause);
    case CLogTarget::Terminal:
        return OpenLogTerminal(target);
    default:
        // A target of kind None has no writer, so opening an unconfigured logger fails.
        return nullptr;
    }
}

} // namespace

CLogger::CLogger(size_t maxOptions) : m_process(getpid()), m_maxOptions(maxOptions) { RegisterDefaultLevels(); }

CLogger::CLogger(const char* spec, bool open) : CLogger() { Configure(spec, open); }

// m_writer is declared after m_target and so is destroyed before it, as a writer that follows the
// target's numbers requires.
CLogger::~CLogger() { Close(); }

bool CLogger::IsForkedChild() const { return getpid() != m_process; }

bool CLogger::ParseTarget(const char* spec, CLogTarget* target) const
{
    return ParseLogTarget(spec, target, m_maxOptions);
}

bool CLogger::Configure(const char* specOrFile, bool open)
{
    // Parsed into a local first: a bad text leaves the present target and an open log untouched.
    CLogTarget target;
    if (specOrFile == nullptr || !ParseTarget(ReadSpec(specOrFile).c_str(), &target))
        return false;
    std::lock_guard lock(m_lock);
    // An equal target keeps its writer and its count of opens.
    if (!(target == m_target))
        ReplaceTarget(std::move(target));
    // A log that is already open counts as success here and gets no further reference. A replaced
    // target has none left, so it is opened only on request.
    return !open || m_references > 0 || OpenTarget();
}

bool CLogger::Open()
{
    std::lock_guard lock(m_lock);
    return OpenTarget();
}

bool CLogger::OpenTarget()
{
    // The day of opening counts as seen, so the date isn't forced on the first line, only on the
    // first one after midnight.
    if (m_target.kind != CLogTarget::None)
        m_lastDay = GetToday();
    if (m_references > 0) {
        // A further open is only counted; false tells the caller that it wasn't the one that
        // opened the log.
        ++m_references;
        return false;
    }
    CTNoCancel whileOpening;
    m_writer = OpenWriter(m_target);
    if (m_writer == nullptr)
        return false;
    m_references = 1;
    // Before m_isOpen, or another thread could test a line against the old mask.
    m_levelMask = m_target.levelMask;
    m_isOpen = true;
    WriteBanner(true);
    return true;
}

void CLogger::Close()
{
    // Must come before the lock, which might never be released in the child.
    if (IsForkedChild())
        return;
    std::lock_guard lock(m_lock);
    CloseTarget();
}

void CLogger::CloseTarget()
{
    if (m_references == 0)
        return;
    CTNoCancel whileClosing;
    // While the writer still exists, as WriteBanner uses it unchecked.
    WriteBanner(false);
    if (--m_references > 0)
        return;
    // Turns new lines away first. A thread that has already passed Accepts finds the writer gone
    // once it has the lock.
    m_isOpen = false;
    m_writer.reset();
}

void CLogger::ReplaceTarget(CLogTarget target)
{
    // With three opens the count becomes 1, so the one CloseTarget below really closes.
    m_references = std::min<uint64_t>(m_references, 1); // whoever opened the old one, it ends here
    // Before the assignment: the closing banner goes to the old target with the old flags, and the
    // old writer must not see the new numbers.
    CloseTarget();
    m_target = std::move(target);
}

bool CLogger::ReopenAt(CLogTarget target)
{
    // Read first, because ReplaceTarget sets the count to 0. A log opened three times comes back
    // with a count of 1.
    const bool wasOpen = m_references > 0;
    ReplaceTarget(std::move(target));
    return !wasOpen || OpenTarget();
}

bool CLogger::IsOpen()
{
    std::lock_guard lock(m_lock);
    return m_target.kind == CLogTarget::Terminal || m_writer != nullptr;
}

void CLogger::WriteBanner(bool open)
{
    // Dashes win when both flags are set, as in the default flags with all bits. With 0x7f there
    // is no banner.
    const bool dashed = (m_target.formatFlags & CLogTarget::kDashedBanner) != 0;
    if (!dashed && (m_target.formatFlags & CLogTarget::kStarredBanner) == 0)
        return;
    char time[32];
    const tm now = GetToday();
    strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &now);
    char text[128];
    snprintf(text, sizeof text, "%s LOG [%s PID=%.8x TID=%.8x]", open ? "OPEN" : "CLOSE", time,
             static_cast<uint32_t>(GetProcessId()), static_cast<uint32_t>(GetThreadId()));

    const std::string line = std::string(67, '-') + "\n";
    m_writer->Write(
        dashed ? line + (open ? ">> " : "<< ") + text + "\n" + line : std::string("**** ") + text + " ****\n", 0);
}

bool CLogger::RegisterLevel(const char* name, uint64_t mask, uint64_t colour)
{
    if (name == nullptr || *name == 0)
        return false;
    std::lock_guard lock(m_lock);
    // A known mask is no error: the call returns true and changes nothing.
    if (FindLevel(mask) == nullptr) {
        m_levels.push_back({name, mask, colour});
        m_levelNameWidth = std::max(m_levelNameWidth, m_levels.back().name.size());
    }
    return true;
}

bool CLogger::RegisterDefaultLevels()
{
    {
        // The lock ends with this block, because RegisterLevel takes it again and a std::mutex
        // must not be locked twice by one thread.
        std::lock_guard lock(m_lock);
        m_levels.clear();
        m_levelNameWidth = 0;
    }
    return std::all_of(std::begin(kDefaultLevels), std::end(kDefaultLevels),
                       [this](const level_row& row) { return RegisterLevel(row.name, row.mask, row.colour); });
}

const CLogger::Level* CLogger::FindLevel(uint64_t mask) const
{
    // Compares the whole mask: a line at LOG_INFO | LOG_WARNING has no name and gets colour 0.
    for (const Level& level : m_levels)
        if (level.mask == mask)
            return &level;
    return nullptr;
}

void CLogger::IncreaseIndent()
{
    // Steps beyond the limit aren't remembered: after 26 increases the depth is 24, and three
    // decreases give 21. Without memory for a record nothing happens.
    if (int* depth = m_threads.GetDepth())
        *depth = std::min(*depth + 1, kDeepestIndent);
}

void CLogger::DecreaseIndent()
{
    // Stops at 0, so a leave without its enter can't make the depth negative; FormatLogPrefix
    // converts it to an unsigned count of blanks.
    if (int* depth = m_threads.GetDepth())
        *depth = std::max(*depth - 1, 0);
}

bool CLogger::SetIndent(int newDepth)
{
    // A negative depth is refused before a record is made; 30 is accepted and becomes 24.
    int* depth = newDepth < 0 ? nullptr : m_threads.GetDepth();
    if (depth != nullptr)
        *depth = std::min(newDepth, kDeepestIndent);
    return depth != nullptr;
}

// GetDepth makes the record as a side effect, so a later line needs no allocation for it.
bool CLogger::RegisterThread() { return m_threads.GetDepth() != nullptr; }

bool CLogger::UnregisterThread() { return m_threads.Remove(); }
