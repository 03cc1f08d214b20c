/// The numbers of a card's data files, "data00" and upwards: which are in use, and how a name tells its number.
#pragma once

#include <bitset>
#include <optional>
#include <string>
#include <string_view>

class CP11Object;

/// Nothing for a name that is not "data" and two decimal digits.
[[nodiscard]] std::optional<unsigned> ParseDataFileName(std::string_view name);

/// The name that a data object keeps in CKA_USER_ID, up to its first NUL and never beyond the attribute's length.
[[nodiscard]] std::string GetDataFileName(const CP11Object& object);

/// A card may have files with higher numbers than the token gives out; they have no entry here.
class CDataNumbers
{
public:
    /// The token gives out the numbers below this count, which is at most 100.
    explicit CDataNumbers(unsigned count) : m_count(count) {}

    /// The lowest free number from `first` on; logs and throws CKR_DEVICE_MEMORY when all are in use.
    [[nodiscard]] unsigned FindFree(unsigned first = 0) const;

    void Mark(unsigned number, bool used);
    void MarkUsed(unsigned number) { Mark(number, true); }
    void MarkFree(unsigned number) { Mark(number, false); }
    void FreeAll() { m_used.reset(); }

private:
    const unsigned m_count;
    std::bitset<100> m_used;
};
