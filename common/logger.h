/// The diagnostic logger of the newer generation: levels, indentation, and one target.
#pragma once

#include "common/log.h"
#include "common/log_target.h"

#include <memory>

/// Never reports a failure and never throws: a line that can't be written is dropped. In a forked child it is silent,
/// because another thread may have held its lock.
class CLogger final : public CLogSink
{
public:
    CLogger();
    CLogger(const char* spec, bool open);
    ~CLogger();

    CLogger(const CLogger&) = delete;
    CLogger& operator=(const CLogger&) = delete;

    /// Takes a target text, or the path of a file that holds one.
    bool Configure(const char* specOrFile, bool open);
    static bool ParseTarget(const char* spec, CLogTarget* target);
    /// True only for the first, successful open; each open wants its close.
    bool Open();
    void Close();
    bool IsOpen();

    void Print(uint64_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));
    void PrintV(uint64_t level, const char* format, va_list args) override;
    void Dump(uint64_t level, const void* data, size_t size) override;

    // Of the calling thread.
    void IncreaseIndent() override;
    void DecreaseIndent() override;
    bool SetIndent(int depth);
    bool RegisterThread();
    bool UnregisterThread();

    bool RegisterLevel(const char* name, uint64_t mask, uint64_t colour);
    bool RegisterDefaultLevels();
    const char* GetLevelName(uint64_t mask);
    uint64_t GetLevelColour(uint64_t mask);
    uint32_t GetMaxLevelNameLength();

    uint32_t GetTargetKind();
    bool SetTargetKind(uint32_t kind);
    std::string GetTargetPath();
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
    struct State;
    std::unique_ptr<State> m_state;
};
