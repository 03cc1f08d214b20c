/// A log that keeps its text, for tests of what is written there.
#pragma once

#include "common/bytes/hex_text.h"
#include "common/log/log.h"

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

/// The deliverable's logger for the length of a scope, for all threads.
class CRecordingLog final : public CLogSink
{
public:
    CRecordingLog() { g_pLogger = this; }
    ~CRecordingLog() { g_pLogger = nullptr; }

    std::string GetText() const
    {
        std::lock_guard<std::mutex> lock(m_lock);
        return m_text;
    }
    int GetIndent() const { return m_indent; }

    void PrintV(uint64_t, const char* format, va_list args) override
    {
        char line[1024];
        vsnprintf(line, sizeof line, format, args);
        std::lock_guard<std::mutex> lock(m_lock);
        m_text += std::string(m_indent, ' ') + line;
    }
    void Dump(uint64_t, const void* data, size_t size) override
    {
        std::lock_guard<std::mutex> lock(m_lock);
        m_text += std::string(m_indent, ' ') + ToHexText(data, size) + "\n";
    }
    void IncreaseIndent() override { ++m_indent; }
    void DecreaseIndent() override { --m_indent; }

private:
    mutable std::mutex m_lock;
    std::string m_text;
    std::atomic<int> m_indent{0};
};
