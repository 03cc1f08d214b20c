/// Where the trace logger's lines go.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace linux_log {

/// For one thread at a time. Failures to write are ignored.
class CTraceTarget
{
public:
    virtual ~CTraceTarget() = default;
    /// The header is empty for a text that has none.
    virtual void Write(std::string_view header, std::string_view text) = 0;
};

/// Null when the text names no target, or one that can't be opened.
std::unique_ptr<CTraceTarget> OpenTraceTarget(const std::string& text);

} // namespace linux_log
