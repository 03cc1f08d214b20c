/// The header in front of each line of the trace log.
#pragma once

#include <cstdint>
#include <string>

namespace linux_log {

// The format flags: what a header shows.
constexpr uint64_t kShowDate = 0x001;
constexpr uint64_t kShowTime = 0x002;
constexpr uint64_t kShowClock = 0x004; // milliseconds since 1970
constexpr uint64_t kShowProcess = 0x008;
constexpr uint64_t kShowThread = 0x010;
constexpr uint64_t kShowDepth = 0x020;
constexpr uint64_t kShowIndentation = 0x040;
constexpr uint64_t kEndWithBlank = 0x080; // and not with a tab
constexpr uint64_t kShowLevel = 0x100;

/// Of this moment. The level is 0 for a line that has none.
std::string MakeHeader(uint64_t flags, uint32_t level, int depth);

} // namespace linux_log
