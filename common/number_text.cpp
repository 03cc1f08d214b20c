/*
 * Turns decimal text, or hex text after "0x", into a 64-bit number and refuses it at the first
 * character that is no digit. The prefix picks base, sign and limit, then GetDigit feeds the value
 * digit by digit. The output is written only on success.
 */
#include "common/number_text.h"

#include <cstdlib>

namespace {

/// -1 when the character is no digit.
int GetDigit(char ch, int base)
{
    // A character that is no digit becomes the base itself, so the one test below refuses it just
    // as it refuses 'a' in decimal.
    int digit = ch >= '0' && ch <= '9'   ? ch - '0'
                : ch >= 'a' && ch <= 'f' ? ch - 'a' + 10
                : ch >= 'A' && ch <= 'F' ? ch - 'A' + 10
                                         : base;
    return digit < base ? digit : -1;
}

} // namespace

bool ParseNumber(std::string_view text, uint64_t* out)
{
    const bool hex = text.substr(0, 2) == "0x";
    const bool negative = text.substr(0, 1) == "-";
    // Decimal text keeps to the signed 32-bit range: 2147483648 is refused, but -2147483648
    // passes.
    const uint64_t limit = hex ? ~uint64_t{0} : negative ? 0x80000000 : 0x7FFFFFFF;
    text.remove_prefix(hex ? 2 : negative ? 1 : 0);
    if (text.empty() && !negative)
        return false;

    uint64_t value = 0;
    for (char ch : text) {
        int digit = GetDigit(ch, hex ? 16 : 10);
        if (digit < 0)
            return false;
        value = value * (hex ? 16 : 10) + static_cast<unsigned>(digit);
        if (value > limit)
            return false;
    }
    *out = negative ? -value : value;
    return true;
}
