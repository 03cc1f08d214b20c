#include "common/bytes/number_text.h"

#include "common/bytes/hex_text.h"

bool ParseNumber(std::string_view text, uint64_t* out, uint64_t decimalLimit)
{
    const bool hex = text.substr(0, 2) == "0x";
    const bool negative = text.substr(0, 1) == "-";
    text.remove_prefix(hex ? 2 : negative ? 1 : 0);
    if (text.empty() && !negative)
        return false;

    const unsigned base = hex ? 16 : 10;
    const uint64_t limit = decimalLimit + negative;
    uint64_t value = 0;
    for (char ch : text) {
        const auto digit = static_cast<unsigned>(GetHexDigit(ch)); // no digit: above every base
        if (digit >= base || (!hex && value > (limit - digit) / base))
            return false;
        value = value * base + digit;
    }
    *out = negative ? -value : value;
    return true;
}
