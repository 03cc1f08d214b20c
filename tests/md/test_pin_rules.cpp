/// The block in which a PIN travels, and the host's rule for new PINs.
#include "common/bytes/hex_text.h"
#include "ias/ias_exception.h"
#include "md/pins/pin_block.h"
#include "md/pins/pin_quality.h"
#include "tests/card/bytes.h"

#include <gtest/gtest.h>

// The padding is laid out from the start of the block and the digits replace its beginning, so the
// pattern goes on at F3 behind four digits. It repeats after 16 bytes: the block of 20 ends with
// F1E1F2E2 again. A block as long as the PIN has no padding, and a shorter one is refused instead
// of cutting digits off.
TEST(PinBlock, ThePinLiesOverThePadding)
{
    const struct
    {
        size_t length;
        bool pattern;
        const char* block;
    } rows[] = {
        {4, true, "31323334"},
        {8, false, "31323334FFFFFFFF"},
        {8, true, "31323334F3E3F4E4"},
        {20, true, "31323334F3E3F4E4F5E5F6E6F7E7F8E8F1E1F2E2"},
    };
    for (const auto& row : rows) {
        const CSecureBytes block = MakePinBlock({"1234", 4}, row.length, row.pattern);
        EXPECT_EQ(row.block, ToHexText(block.data(), block.size()));
    }
    EXPECT_EQ(kScardInvalidChv, get_error_of([] { MakePinBlock({"1234", 4}, 3, false); }));
}

TEST(PinQuality, RefusesRunsRepeatsAndLetters)
{
    // A PIN is refused if all its steps are +1, all -1 or all 0, so "12" fails already. Padding is
    // ignored, but only at the end and only with its known bytes: E0 and digits behind an FF are
    // refused. The last literal is split because \xFF57 would be read as one escape.
    const std::string refused[] = {"1234",
                                   "4321",
                                   "0123",
                                   "1111",
                                   "11",
                                   "12",
                                   "12a4",
                                   "a",
                                   "",
                                   "1234\xFF\xFF\xFF\xFF",
                                   "1234\xF3\xE3\xF4\xE4",
                                   "\xFF\xFF\xFF\xFF",
                                   "1357\xE0",
                                   "13\xFF"
                                   "57"};
    // One different step is enough: 1112 goes 0, 0, +1. From 9 to 0 is no step of a run, so 7890
    // passes, and a single digit has no step at all.
    const std::string accepted[] = {
        "7890", "8901", "2468", "1112", "1121", "1232", "5", "5\xFF\xFF\xFF", "1357\xF3\xE3\xF4\xE4"};
    CMDPinPolicy_Tev policy;
    // The current PIN is simple on purpose. Only the new one is judged, and verifying accepts any
    // PIN, or users with an old simple PIN would be locked out.
    const Bytes simple = bytesOf("1111");
    const auto check = [&](const std::string& pin, bool expected) {
        SCOPED_TRACE(pin);
        const Bytes block = bytesOf(pin); // with nothing behind it that could be read
        EXPECT_EQ(expected, policy.CheckChangePin(simple.data(), simple.size(), block.data(), block.size()));
        EXPECT_EQ(expected, policy.CheckUnblockPin(nullptr, 0, block.data(), block.size()));
        EXPECT_TRUE(policy.CheckVerifyPin(block.data(), block.size()));
    };
    for (const std::string& pin : refused)
        check(pin, false);
    for (const std::string& pin : accepted)
        check(pin, true);
    // A null block is refused before the stated length is used.
    EXPECT_FALSE(CMDPinPolicy_Tev::CheckNewPin(nullptr, 4));
}
