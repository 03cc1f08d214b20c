#include "uipinprovider/masked_entry.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <cwchar>

namespace {

/// The first byte of the character's encoding; 0 when the locale has none for it.
uint8_t Encode(wchar_t character)
{
    char bytes[MB_LEN_MAX];
    std::mbstate_t state{};
    return std::wcrtomb(bytes, character, &state) != static_cast<size_t>(-1) ? static_cast<uint8_t>(bytes[0]) : 0;
}

} // namespace

size_t GetValueLength(const uint8_t* value, size_t room) { return std::find(value, value + room, 0) - value; }

bool ApplyEdit(uint8_t* value, size_t room, std::wstring_view text, size_t cursor)
{
    const size_t oldLength = GetValueLength(value, room);
    const size_t newLength = text.size();
    size_t start = text.find_first_not_of(kMaskCharacter);
    if (start == text.npos)
        start = std::min(cursor, newLength);
    const size_t end = std::min(text.find(kMaskCharacter, start), newLength);
    const std::wstring_view typed = text.substr(start, end - start);

    // More masks than bytes, or characters in two places: a mask character was pasted.
    if (newLength > room || newLength > oldLength + typed.size() ||
        text.find_first_not_of(kMaskCharacter, end) != text.npos)
        return false;
    if (std::any_of(typed.begin(), typed.end(), [](wchar_t character) { return Encode(character) == 0; }))
        return false;

    const size_t removed = oldLength + typed.size() - newLength;
    std::memmove(value + end, value + start + removed, newLength - end);
    std::transform(typed.begin(), typed.end(), value + start, Encode);
    std::fill(value + newLength, value + room, 0);
    return true;
}
