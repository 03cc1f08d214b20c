/// Bytes in the trace log.
#include "base/ground/trace_log.h"
#include "common/bytes/hex_text.h"

#include <algorithm>

namespace linux_log {
namespace {

constexpr int32_t kLongestDump = 4096;
constexpr int32_t kRowBytes = 16;

char Show(uint8_t byte)
{
    return byte > ' ' && byte < 0x7F && byte != '{' && byte != '}' ? static_cast<char>(byte) : '.';
}

} // namespace

void logDumpHex(const void* data, int32_t length)
{
    if (!logIsOpen())
        return;
    if (data == nullptr)
        return logPrint("  NULL pointer\n");
    if (length <= 0)
        return logPrint("  Invalid length %d\n", length);
    if (length > kLongestDump)
        logPrint("  First 4K of %d..\n", length);

    length = std::min(length, kLongestDump);
    for (int32_t offset = 0; offset < length; offset += kRowBytes) {
        const uint8_t* row = static_cast<const uint8_t*>(data) + offset;
        const int32_t count = std::min(length - offset, kRowBytes);
        char hex[3 * kRowBytes + 1];
        BytesToHex(row, count, hex, " ");
        char text[kRowBytes + 1] = "";
        std::transform(row, row + count, text, Show);
        logPrint("  %04X %-48s %s\n", offset, hex, text);
    }
}

void logDump(uint32_t level, const void* data, int32_t length)
{
    if (logAccepts(level))
        logDumpHex(data, length);
}

} // namespace linux_log
