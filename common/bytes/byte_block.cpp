#include "common/bytes/byte_block.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

namespace {

constexpr uint64_t kTerminator = sizeof(uint32_t);
constexpr uint64_t kLongest = INT64_MAX / 4;

/// Copies the runs one behind the other into zero bytes and returns the end.
uint8_t* WriteRuns(uint8_t* output, std::initializer_list<CByteRun> runs)
{
    for (const CByteRun& run : runs) {
        if (run.data != nullptr && run.size > 0)
            memcpy(output, run.data, run.size);
        output += run.size;
    }
    return output;
}

} // namespace

void CByteBlock::Clear()
{
    if (m_capacity > 0) {
        SecureWipe(m_data, m_capacity);
        free(m_data);
    }
    m_data = nullptr;
    m_length = 0;
    m_capacity = 0;
}

bool CByteBlock::Holds(const void* data) const
{
    const std::less<const void*> before;
    return m_capacity > 0 && !before(data, m_data) && before(data, m_data + m_capacity);
}

bool CByteBlock::Borrow(const void* data, uint64_t length)
{
    if (Holds(data))
        return Assign({{data, length}});
    Clear();
    m_data = static_cast<uint8_t*>(const_cast<void*>(data));
    m_length = length;
    return true;
}

bool CByteBlock::Assign(std::initializer_list<CByteRun> runs)
{
    CByteBlock next;
    if (!next.Append(runs))
        return false;
    Swap(next);
    return true;
}

bool CByteBlock::Insert(uint64_t position, std::initializer_list<CByteRun> runs)
{
    uint64_t length = m_length;
    for (const CByteRun& run : runs) {
        if (run.size > kLongest - length)
            return false;
        length += run.size;
    }
    if (position == m_length && length + kTerminator <= m_capacity) {
        WriteRuns(m_data + position, runs);
        m_length = length;
        return true;
    }

    const uint64_t needed = length + kTerminator;
    const uint64_t capacity = position == m_length ? std::max(needed, 2 * m_capacity) : needed;
    auto* next = static_cast<uint8_t*>(calloc(1, capacity));
    if (next == nullptr)
        return false;
    uint8_t* end = WriteRuns(next, {{m_data, position}});
    end = WriteRuns(end, runs);
    WriteRuns(end, {{m_data + position, m_length - position}});
    Clear();
    m_data = next;
    m_length = length;
    m_capacity = capacity;
    return true;
}

bool CByteBlock::Resize(uint64_t length)
{
    const uint64_t kept = std::min(length, m_length);
    return Assign({{m_data, kept}, {nullptr, length - kept}});
}

void CByteBlock::Truncate(uint64_t length)
{
    SecureWipe(m_data + length, m_length - length);
    m_length = length;
}

void CByteBlock::Swap(CByteBlock& other)
{
    std::swap(m_data, other.m_data);
    std::swap(m_length, other.m_length);
    std::swap(m_capacity, other.m_capacity);
}

void ReverseBytes(void* data, uint64_t size)
{
    auto* bytes = static_cast<uint8_t*>(data);
    if (bytes != nullptr)
        std::reverse(bytes, bytes + size);
}
