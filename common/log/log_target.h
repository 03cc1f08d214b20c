/// Where a log goes: the record that a target text like "file:/tmp/p11.log:1M(0x7f;;;3)" stands for.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct CLogTarget
{
    enum EKind : uint32_t
    {
        None = 0,
        Udp = 1,
        File = 2,
        Terminal = 3,
    };
    static constexpr uint64_t kNoLimit = ~uint64_t{0};

    // Format flags: what a line shows.
    static constexpr uint64_t kDate = 0x1;
    static constexpr uint64_t kTime = 0x2;
    static constexpr uint64_t kMilliseconds = 0x4;
    static constexpr uint64_t kProcessId = 0x8;
    static constexpr uint64_t kThreadId = 0x10;
    static constexpr uint64_t kDepth = 0x20;
    static constexpr uint64_t kLevelName = 0x40;
    // What the target does.
    static constexpr uint64_t kStarredBanner = 0x20000000;
    static constexpr uint64_t kDashedBanner = 0x40000000;
    static constexpr uint64_t kTruncate = 0x80000000;

    uint32_t kind = None;
    std::string path;           // file, or host
    uint64_t number = kNoLimit; // size limit, port, or colour switch
    uint64_t formatFlags = ~uint64_t{0};
    uint64_t levelMask = ~uint64_t{0};
    uint64_t maxIndent = ~uint64_t{0};
    uint64_t rotationCount = 0; // 0: one circular file
    std::optional<std::string> extraText;
    uint64_t dumpLimit = kNoLimit;

    bool operator==(const CLogTarget& other) const;
};

/// Whether the text starts as a target does.
bool IsLogTargetText(std::string_view text);

constexpr size_t kLogOptions = 6;

/// Reads a target text with at most so many options; after a failure the target has its defaults.
bool ParseLogTarget(std::string_view text, CLogTarget* target, size_t maxOptions = kLogOptions);

/// Replaces "~" and variables in a path with a "%"; never in a program with raised rights, whose caller may be less
/// trusted than the program.
std::string ExpandLogPath(const std::string& path, bool raisedRights);
