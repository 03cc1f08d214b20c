#include "uipinprovider/masked_entry.h"

#include "common/bytes/secure_bytes.h"
#include "common/bytes/utf_text.h"

#include <algorithm>
#include <cstring>

namespace {

static_assert(sizeof(wchar_t) == sizeof(uint32_t), "the text of a field is taken for UCS-4");

bool IsControl(wchar_t character) { return character < 0x20 || (character >= 0x7F && character <= 0x9F); }

bool BeginsCharacter(uint8_t byte) { return (byte & 0xC0) != 0x80; }

/// Where the character with this index begins; the length when there are not so many.
size_t FindCharacter(const uint8_t* value, size_t length, size_t index)
{
    return std::find_if(value, value + length, [&](uint8_t byte) { return BeginsCharacter(byte) && index-- == 0; }) -
           value;
}

CSecureBytes Encode(std::wstring_view text)
{
    if (text.empty())
        return {};
    const size_t size = text.size() * sizeof(wchar_t);
    CSecureBytes bytes(Ucs4ToUtf8(text.data(), size, nullptr));
    bytes.resize(Ucs4ToUtf8(text.data(), size, reinterpret_cast<char*>(bytes.data())));
    return bytes;
}

} // namespace

size_t GetValueLength(const uint8_t* value, size_t room) { return std::find(value, value + room, 0) - value; }

size_t CountCharacters(const uint8_t* value, size_t room)
{
    return std::count_if(value, value + GetValueLength(value, room), BeginsCharacter);
}

bool ApplyEdit(uint8_t* value, size_t room, std::wstring_view text, size_t cursor)
{
    size_t start = text.find_first_not_of(kMaskCharacter);
    if (start == text.npos)
        start = std::min(cursor, text.size());
    const size_t end = std::min(text.find(kMaskCharacter, start), text.size());
    std::wstring_view typed = text.substr(start, end - start);

    // When there are more masks than characters, or characters in two places, a mask character was pasted.
    const size_t oldCount = CountCharacters(value, room);
    if (text.size() > oldCount + typed.size() || text.find_first_not_of(kMaskCharacter, end) != text.npos)
        return false;
    if (typed.size() > 1) // pasted, and copied with what stood behind it
        typed = typed.substr(0, typed.find_last_not_of(L" \r\n") + 1);
    if (std::any_of(typed.begin(), typed.end(), IsControl))
        return false;

    // The masks before and behind the typed text stand for the first and the last characters of the value.
    const size_t oldLength = GetValueLength(value, room);
    const size_t headLength = FindCharacter(value, oldLength, start);
    const size_t tailLength = oldLength - FindCharacter(value, oldLength, oldCount - (text.size() - end));
    const CSecureBytes bytes = Encode(typed);
    const size_t newLength = headLength + bytes.size() + tailLength;
    if (newLength > room)
        return false;

    std::memmove(value + newLength - tailLength, value + oldLength - tailLength, tailLength);
    std::copy(bytes.begin(), bytes.end(), value + headLength);
    std::fill(value + newLength, value + room, 0);
    return true;
}
