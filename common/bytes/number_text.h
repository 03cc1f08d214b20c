/// Numbers as the settings write them.
#pragma once

#include <cstdint>
#include <string_view>

/// "0x" and hexadecimal digits, of which the last 16 count, or an optional "-" and decimal digits, whose number is at
/// most the limit. A lone "-" is 0. The output changes only on success.
bool ParseNumber(std::string_view text, uint64_t* out, uint64_t decimalLimit = INT32_MAX);
