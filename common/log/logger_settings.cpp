// What can be asked of a logger, and changed while it is open.

#include "common/log/logger.h"

// The field comes in by reference and is copied out under the lock: the return value is built
// before the guard is destroyed. A caller thus gets a whole string or optional even while another
// thread is setting it.
template <typename T>
T CLogger::Get(const T& field)
{
    std::lock_guard lock(m_lock);
    return field;
}

// Changes the field in place and leaves the open target alone, unlike the setters for kind, path
// and number.
template <typename T, typename V>
void CLogger::Set(T* field, V value)
{
    std::lock_guard lock(m_lock);
    *field = value;
}

// The pointer leads into the level's own string and outlives the lock, so it holds only as long as
// that level and its name stay unchanged. An unknown mask gives null.
const char* CLogger::GetLevelName(uint64_t mask)
{
    std::lock_guard lock(m_lock);
    const Level* level = FindLevel(mask);
    return level ? level->name.c_str() : nullptr;
}

uint64_t CLogger::GetLevelColour(uint64_t mask)
{
    std::lock_guard lock(m_lock);
    const Level* level = FindLevel(mask);
    return level ? level->colour : 0;
}

uint32_t CLogger::GetMaxLevelNameLength() { return static_cast<uint32_t>(Get(m_levelNameWidth)); }

bool CLogger::SetTargetKind(uint32_t kind)
{
    std::lock_guard lock(m_lock);
    // The change is made on a copy and compared first, so setting the present kind again doesn't
    // disturb the target.
    CLogTarget target = m_target;
    target.kind = kind;
    if (!(target == m_target))
        ReplaceTarget(std::move(target));
    return true;
}

bool CLogger::SetTargetPath(const char* path)
{
    if (path == nullptr)
        return false;
    std::lock_guard lock(m_lock);
    CLogTarget target = m_target;
    target.path = path;
    // The path already in use counts as success without a reopen; otherwise the result is that of
    // ReopenAt, which runs with the lock held.
    return target == m_target || ReopenAt(std::move(target));
}

bool CLogger::SetTargetNumber(uint64_t number)
{
    std::lock_guard lock(m_lock);
    CLogTarget target = m_target;
    target.number = number;
    // Only a UDP target is reopened for a new number. For the other kinds the number is just
    // stored.
    if (target.kind == CLogTarget::Udp && !(target == m_target))
        return ReopenAt(std::move(target));
    m_target.number = number;
    return true;
}

void CLogger::SetLevelMask(uint64_t mask)
{
    // The mask is kept in two places, and one lock covers both writes so that they agree.
    std::lock_guard lock(m_lock);
    m_target.levelMask = mask;
    m_levelMask = mask;
}

uint32_t CLogger::GetTargetKind() { return Get(m_target.kind); }
std::string CLogger::GetTargetPath() { return Get(m_target.path); }
uint64_t CLogger::GetTargetNumber() { return Get(m_target.number); }
uint64_t CLogger::GetFormatFlags() { return Get(m_target.formatFlags); }
void CLogger::SetFormatFlags(uint64_t flags) { Set(&m_target.formatFlags, flags); }
uint64_t CLogger::GetLevelMask() { return Get(m_target.levelMask); }
int CLogger::GetMaxIndent() { return static_cast<int>(Get(m_target.maxIndent)); }
void CLogger::SetMaxIndent(int depth) { Set(&m_target.maxIndent, int64_t{depth}); } // -1: no limit
int CLogger::GetRotationCount() { return static_cast<int>(Get(m_target.rotationCount)); }
void CLogger::SetRotationCount(int count) { Set(&m_target.rotationCount, int64_t{count}); }
std::optional<std::string> CLogger::GetExtraText() { return Get(m_target.extraText); }
uint64_t CLogger::GetDumpLimit() { return Get(m_target.dumpLimit); }
void CLogger::SetDumpLimit(uint64_t limit) { Set(&m_target.dumpLimit, limit); }

bool CLogger::SetExtraText(const char* text)
{
    // Null removes the text, while "" stores an empty one.
    Set(&m_target.extraText, text ? std::optional<std::string>(text) : std::nullopt);
    return true;
}
