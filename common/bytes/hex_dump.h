/// The lines of a hex dump.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t kHexDumpBytes = 16;
constexpr size_t kHexDumpLineSize = 8 + 3 + 3 * kHexDumpBytes + 1 + kHexDumpBytes + 2;

/// Writes the line, with its line feed, that shows up to 16 bytes from the offset on; `data` and `size` are those of
/// the whole dump, and the offset lies inside.
void FormatHexDumpLine(char (&line)[kHexDumpLineSize], const void* data, size_t size, size_t offset);
