/// When a token doesn't send the PIN that it holds.
#pragma once

#include <cstdint>

/// Not every change of a PIN raises the card's counter, and each program that still sends the old one spends a try. So
/// the last one is left to the holder. A PIN that never has more than one is not on its last; where the card doesn't
/// tell the most that it can have, that is 0, and it may have more.
constexpr bool IsOnLastTry(uint64_t triesLeft, uint64_t mostTries) { return triesLeft == 1 && mostTries != 1; }
