/// How all shared code writes the diagnostic log. Which logger stands behind these functions is the deliverable's
/// choice; without one they return at once and no text is built.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// A line passes when all bits of its level are in the log's mask.
constexpr uint64_t LOG_INFO = 0x1;
constexpr uint64_t LOG_WARNING = 0x2;
constexpr uint64_t LOG_ERROR = 0x4;
constexpr uint64_t LOG_CRITICAL = 0x8;
constexpr uint64_t LOG_ALERT = 0x10;
constexpr uint64_t LOG_NOTICE = 0x20;
constexpr uint64_t LOG_EXCEPTION = 0x40;
constexpr uint64_t LOG_EVENT = 0x80;
constexpr uint64_t LOG_DEBUG = 0x100;
constexpr uint64_t LOG_DATA = 0x200;
constexpr uint64_t LOG_ENTER = 0x400;
constexpr uint64_t LOG_LEAVE = 0x800;
constexpr uint64_t LOG_SUCCESS = 0x1000;
constexpr uint64_t LOG_STATUS = 0x2000;
constexpr uint64_t LOG_CONTINUATION = 0x80000000;

/// A logger as the log functions see it.
class CLogSink
{
public:
    virtual void PrintV(uint64_t level, const char* format, va_list args) = 0;
    virtual void Dump(uint64_t level, const void* data, size_t size) = 0;
    virtual void IncreaseIndent() = 0;
    virtual void DecreaseIndent() = 0;
    /// False when no line of this level would be written.
    virtual bool Accepts(uint64_t) const { return true; }

protected:
    ~CLogSink() = default;
};

/// The deliverable's logger; null while nothing is logged. Set by the load hook or main program, which owns it.
extern CLogSink* g_pLogger;

inline bool IsLogging() { return g_pLogger != nullptr; }
/// Ask before you build something for lines of one level only.
inline bool IsLogging(uint64_t level) { return g_pLogger != nullptr && g_pLogger->Accepts(level); }

/// The format carries its own line feed.
void LogPrint(uint64_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));
void LogDump(uint64_t level, const void* data, size_t size);

/// How results and switches appear in the log.
constexpr const char* TrueFalse(bool value) { return value ? "true" : "false"; }
constexpr const char* TrueFalseCapitals(bool value) { return value ? "TRUE" : "FALSE"; }
constexpr const char* OkFailed(bool value) { return value ? "OK" : "FAILED"; }

/// The line of a method's entry, "Class::Method(args)\n"; what follows is indented.
void LogEnter(const char* format, ...) __attribute__((format(printf, 1, 2)));
/// The line of its exit, "Class::Method( result )\n", back at the entry's indentation.
void LogLeave(const char* format, ...) __attribute__((format(printf, 1, 2)));
/// The exit line of a method that ends otherwise: at LOG_EXCEPTION, for example.
void LogLeaveAt(uint64_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));

/// Indents what is logged in its scope.
class CLogIndent
{
public:
    CLogIndent() : m_sink(g_pLogger)
    {
        if (m_sink != nullptr)
            m_sink->IncreaseIndent();
    }
    ~CLogIndent()
    {
        if (m_sink != nullptr)
            m_sink->DecreaseIndent();
    }

    CLogIndent(const CLogIndent&) = delete;
    CLogIndent& operator=(const CLogIndent&) = delete;

private:
    CLogSink* m_sink;
};
