#include "base/cardlib/applet/pin_pad_commands.h"

#include "base/cardlib/applet/card_info.h"
#include "base/cardlib/transport/apdu_transport.h"

#include <algorithm>

namespace {

constexpr uint8_t kInsVerify = 0x20;
constexpr uint8_t kInsChange = 0x24;
constexpr size_t kHeaderLength = 5;

// Bits of P1 of a verification.
constexpr uint8_t kOnPinPad = 0x60;
constexpr uint8_t kFetchedLater = 0x80;

constexpr uint8_t kUnblockMark = 0x80; // in the length byte of the first value
constexpr uint8_t kPadding = 0xFF;

static_assert(kPinPadVerifyLength == kHeaderLength + kLongestOwnerPin);
static_assert(kPinPadChangeLength == kHeaderLength + kPinPadChangeHeadLength + 2 * kLongestOwnerPin);

void Build(uint8_t* command, size_t length, std::initializer_list<uint8_t> head)
{
    std::fill(std::copy(head.begin(), head.end(), command), command + length, kPadding);
}

} // namespace

void BKMD_BuildPinPadVerify(uint8_t* command, uint8_t pinIndex, bool fetchedLater)
{
    const uint8_t p1 = kOnPinPad | pinIndex | (fetchedLater ? kFetchedLater : 0);
    Build(command, kPinPadVerifyLength, {kAppletClass, kInsVerify, p1, 0x00, kPinPadVerifyLength - kHeaderLength});
}

void BKMD_BuildPinPadChange(uint8_t* command, bool unblocks, uint8_t presentedIndex, uint8_t targetIndex,
                            uint8_t tryLimit)
{
    const uint8_t firstLength = kLongestOwnerPin | (unblocks ? kUnblockMark : 0);
    Build(command, kPinPadChangeLength,
          {kAppletClass, kInsChange, presentedIndex, targetIndex, kPinPadChangeLength - kHeaderLength, firstLength,
           tryLimit});
}
