#include "common/bytes/hex_dump.h"

#include "common/bytes/hex_text.h"

#include <algorithm>
#include <cstdio>

void FormatHexDumpLine(char (&line)[kHexDumpLineSize], const void* data, size_t size, size_t offset)
{
    const uint8_t* bytes = static_cast<const uint8_t*>(data) + offset;
    const size_t count = std::min(size - offset, kHexDumpBytes);

    char hex[3 * kHexDumpBytes + 1];
    BytesToHex(bytes, count, hex, " ");
    char text[kHexDumpBytes + 1];
    for (size_t i = 0; i < count; ++i) {
        bool shown = bytes[i] >= 0x20 && bytes[i] < 0x80 && bytes[i] != '{' && bytes[i] != '}';
        text[i] = shown ? static_cast<char>(bytes[i]) : '.';
    }
    text[count] = 0;
    snprintf(line, sizeof line, "%08X:  %-48s %s\n", static_cast<unsigned>(offset), hex, text);
}
