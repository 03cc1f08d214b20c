/// The diagnostic logger of the newer generation: levels, indentation, and one target.
#pragma once

#include "common/log/log.h"
#include "common/log/log_target.h"
#include "common/log/log_threads.h"
#include "common/log/log_writer.h"

#include <ctime>
#include <list>
#include <mutex>
#include <sys/types.h>

/// Never reports a failure and never throws: a line that can't be written is dropped. In a forked child it is silent,
/// because another thread may have held its lock.
class CLogger final : public CLogSink
{
public:
    /// A log whose target texts end before the dump limit takes kLogOptions - 1 of them.
    explicit CLogger(size_t maxOptions = kLogOptions);
    CLogger(const char* spec, bool open);
    ~CLogger();

    CLogger(const CLogger&) = delete;
    CLogger& operator=(const CLogger&) = delete;

    /// Takes a target text, or the path of a file that holds one.
    bool Configure(const char* specOrFile, bool open);
    bool ParseTarget(const char* spec, CLogTarget* target) const;
    /// True only for the first, successful open; each open wants its close.
    bool Open();
    void Close();
    /// A log that goes to the terminal counts as open at all times.
    bool IsOpen();

    void Print(uint64_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));
    void PrintV(uint64_t level, const char* format, va_list args) override;
    void Dump(uint64_t level, const void* data, size_t size) override;
    /// Decides about most lines without the lock.
    bool Accepts(uint64_t level) const override { return m_isOpen && (level & ~m_levelMask) == 0; }

    // Of the calling thread; from 0 to 24.
    void IncreaseIndent() override;
    void DecreaseIndent() override;
    bool SetIndent(int depth);
    bool RegisterThread();
    bool UnregisterThread();

    /// The first name of a mask stays.
    bool RegisterLevel(const char* name, uint64_t mask, uint64_t colour);
    bool RegisterDefaultLevels();
    const char* GetLevelName(uint64_t mask);
    uint64_t GetLevelColour(uint64_t mask);
    uint32_t GetMaxLevelNameLength();

    uint32_t GetTargetKind();
    /// Closes an open target of another kind.
    bool SetTargetKind(uint32_t kind);
    std::string GetTargetPath();
    /// An open target goes on at the new place.
    bool SetTargetPath(const char* path);
    uint64_t GetTargetNumber();
    bool SetTargetNumber(uint64_t number);
    uint64_t GetFormatFlags();
    void SetFormatFlags(uint64_t flags);
    uint64_t GetLevelMask();
    void SetLevelMask(uint64_t mask);
    int GetMaxIndent();
    void SetMaxIndent(int depth);
    int GetRotationCount();
    void SetRotationCount(int count);
    std::optional<std::string> GetExtraText();
    bool SetExtraText(const char* text);
    uint64_t GetDumpLimit();
    void SetDumpLimit(uint64_t limit);

private:
    struct Level
    {
        std::string name;
        uint64_t mask;
        uint64_t colour;
    };

    bool IsForkedChild() const;

    // With m_lock held.
    bool OpenTarget();
    void CloseTarget();
    void ReplaceTarget(CLogTarget target);
    bool ReopenAt(CLogTarget target);
    void WriteBanner(bool open);
    void WriteLine(uint64_t level, const char* format, va_list args);
    bool IsFirstOfDay(const tm& time);
    const Level* FindLevel(uint64_t mask) const;

    template <typename T>
    T Get(const T& field);
    template <typename T, typename V>
    void Set(T* field, V value);

    std::mutex m_lock;
    const pid_t m_process;
    const size_t m_maxOptions;

    CLogTarget m_target;
    std::unique_ptr<CLogWriter> m_writer;
    uint64_t m_references = 0; // opens without their close
    std::atomic<bool> m_isOpen{false};
    std::atomic<uint64_t> m_levelMask{0}; // the target's

    std::list<Level> m_levels;
    size_t m_levelNameWidth = 0;
    CLogThreads m_threads;
    tm m_lastDay{};
};
