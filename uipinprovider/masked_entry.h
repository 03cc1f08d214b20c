/// Entry fields show a mask for each character of their value; an edit of the field is carried over to the value.
/// Values are UTF-8 whatever the locale is, as programs hand them to C_Login.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// Nobody can type it: the key leaves the field.
constexpr wchar_t kMaskCharacter = L'\t';

/// The length of a value in its room, which is zero behind it.
size_t GetValueLength(const uint8_t* value, size_t room);

/// How many masks stand for the value.
size_t CountCharacters(const uint8_t* value, size_t room);

/// Changes the value as the user has just changed the field: `text` holds mask characters and what was typed or pasted.
/// Blanks and line ends behind what was pasted don't count. False when its bytes don't fit into the room or it holds a
/// control character; then the value stays as it was.
bool ApplyEdit(uint8_t* value, size_t room, std::wstring_view text, size_t cursor);
