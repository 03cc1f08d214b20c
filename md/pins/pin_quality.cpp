#include "md/pins/pin_quality.h"

#include <algorithm>

namespace {

constexpr uint8_t kBelowPadding = 0xE0; // every padding byte is greater

bool IsDigit(uint8_t character) { return character >= '0' && character <= '9'; }

/// Whether each digit differs by `step` from the one before. From 9 to 0 is no step.
bool IsRun(const uint8_t* begin, const uint8_t* end, int step)
{
    return std::adjacent_find(begin, end, [step](uint8_t first, uint8_t next) { return next - first != step; }) == end;
}

} // namespace

bool CMDPinPolicy::CheckVerifyPin(const uint8_t*, uint64_t) { return true; }

bool CMDPinPolicy::CheckChangePin(const uint8_t*, uint64_t, const uint8_t*, uint64_t) { return true; }

bool CMDPinPolicy::CheckUnblockPin(const uint8_t*, uint64_t, const uint8_t*, uint64_t) { return true; }

bool CMDPinPolicy_Tev::CheckChangePin(const uint8_t*, uint64_t, const uint8_t* changed, uint64_t changedLength)
{
    return CheckNewPin(changed, changedLength);
}

bool CMDPinPolicy_Tev::CheckUnblockPin(const uint8_t*, uint64_t, const uint8_t* changed, uint64_t changedLength)
{
    return CheckNewPin(changed, changedLength);
}

bool CMDPinPolicy_Tev::CheckNewPin(const uint8_t* block, uint64_t length)
{
    if (block == nullptr)
        return false;
    while (length > 0 && block[length - 1] > kBelowPadding)
        --length;
    const uint8_t* end = block + length;
    if (length == 0 || !std::all_of(block, end, IsDigit))
        return false;
    return length == 1 || !(IsRun(block, end, 0) || IsRun(block, end, 1) || IsRun(block, end, -1));
}
