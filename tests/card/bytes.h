/// Runs of bytes, as the simulated cards pass them around.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline Bytes& operator+=(Bytes& bytes, const Bytes& more)
{
    // With vector::insert g++ 12 warns, wrongly, of a write out of bounds.
    std::copy(more.begin(), more.end(), std::back_inserter(bytes));
    return bytes;
}

inline Bytes operator+(Bytes first, const Bytes& second) { return std::move(first += second); }

inline Bytes bytesOf(const std::string& text) { return Bytes(text.begin(), text.end()); }

/// Big-endian.
inline Bytes twoBytes(size_t value) { return {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)}; }

inline uint16_t twoBytesAt(const Bytes& bytes, size_t offset)
{
    return static_cast<uint16_t>(bytes.at(offset) << 8 | bytes.at(offset + 1));
}

inline Bytes slice(const Bytes& bytes, size_t offset, size_t length)
{
    return Bytes(bytes.begin() + offset, bytes.begin() + offset + length);
}

inline Bytes tail(const Bytes& bytes, size_t offset) { return slice(bytes, offset, bytes.size() - offset); }

/// As a big-endian number that starts again at 0.
inline void increment(Bytes& counter)
{
    for (size_t i = counter.size(); i-- > 0 && ++counter[i] == 0;) {
    }
}
