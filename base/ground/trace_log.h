/// The trace logger: the diagnostic log of the older generation. Shared code reaches it through `CTraceSink`.
#pragma once

#include <cstddef>
#include <cstdint>

// Levels are bits; a line is written when its level has a bit in the mask.
constexpr uint32_t TRACE_ENTER = 0x01; // raises the thread's depth
constexpr uint32_t TRACE_LEAVE = 0x02; // lowers it
constexpr uint32_t TRACE_WARNING = 0x04;
constexpr uint32_t TRACE_ERROR = 0x08;
constexpr uint32_t TRACE_EXCEPTION = 0x10;
constexpr uint32_t TRACE_INFO = 0x20;
constexpr uint32_t TRACE_DEBUG = 0x40; // this level and the next are never in the mask
constexpr uint32_t TRACE_DATA = 0x80;

/// The namespace keeps `openlog` and `closelog` apart from those of the C library. No function reports a failure, and
/// nothing is written until a target is open, or in a forked child.
namespace linux_log {

// For the start and the end of a deliverable, while no other thread logs.

/// A target, perhaps behind "(mask,flags,depth limit)", where a 0 keeps the present value.
void logInit(const char* setting);
/// "udp:HOST", "file:PATH", or "file:(FILES,SIZE)PATH" for a ring of numbered files.
void openlog(const char* target);
void closelog();
void logSetLevels(uint64_t mask, uint64_t flags, uint64_t depthLimit);

bool logIsOpen();
/// Whether a line of this level would be written by the calling thread now.
bool logAccepts(uint32_t level);

/// A message has 2047 characters at most; the rest is cut off.
constexpr size_t kMessageSize = 2048;

void logWrite(uint32_t level, const char* format, ...) __attribute__((format(printf, 2, 3)));
/// Whatever the mask. A text without a line end waits for the thread's next one.
void logPrint(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// The first 4096 bytes, whatever the mask.
void logDumpHex(const void* data, int32_t length);
void logDump(uint32_t level, const void* data, int32_t length);

// The calling thread's depth; it never goes below 0.
void logIndentInc();
void logIndentDec();
void logSetIndent(int depth);
/// Depth 0 and an empty line.
void logResetState();

struct TRNAMES
{
    uint64_t value;
    const char* name;
};

// The table's size is given in bytes. A text that had to be made stays until the thread has made four more.

/// The name of the value, else the value in hexadecimal.
const char* translateParam(const TRNAMES* t, size_t tsize, uint64_t value);
/// The names of the bits, joined by "|", and the other bits in hexadecimal.
const char* translateFlags(const TRNAMES* t, size_t tsize, uint64_t flags);

constexpr size_t kTimeTextSize = 64;
void logDateText(char (&text)[kTimeTextSize]);
void logClockText(char (&text)[kTimeTextSize]);
const char* logCTimeText();

} // namespace linux_log
