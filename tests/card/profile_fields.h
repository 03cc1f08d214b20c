/// The fields of a card's profile as a table, by which they are set from text, saved and described.
#pragma once

#include "common/bytes/hex_text.h"
#include "tests/card/bytes.h"

#include <cstdio>
#include <map>
#include <variant>

/// `Member` is a variant of pointers to members of the profile.
template <typename Member>
struct ProfileField
{
    const char* name;
    Member member;
    bool lasting; // the others only shape the contents of a new card
    const char* meaning;
};

// Numbers and bytes are hexadecimal. A profile with further types declares parseField for them.

inline bool parseField(const std::string& text, Bytes& value)
{
    value = FromHexText((text.size() % 2 == 1 ? "0" + text : text).c_str());
    return !value.empty();
}

inline bool parseField(const std::string& text, uint8_t& value)
{
    Bytes bytes;
    if (!parseField(text, bytes) || bytes.size() != 1)
        return false;
    value = bytes[0];
    return true;
}

inline bool parseField(const std::string& text, uint16_t& value)
{
    Bytes bytes;
    if (!parseField(text, bytes) || bytes.size() > 2)
        return false;
    value = bytes.size() == 2 ? twoBytesAt(bytes, 0) : bytes[0];
    return true;
}

inline bool parseField(const std::string& text, bool& value)
{
    uint8_t byte = 0;
    if (!parseField(text, byte) || byte > 1)
        return false;
    value = byte == 1;
    return true;
}

inline bool parseField(const std::string& text, std::string& value)
{
    value = text;
    return true;
}

inline Bytes fieldBytes(const Bytes& value) { return value; }
inline Bytes fieldBytes(const std::string& value) { return bytesOf(value); }

/// Big-endian.
template <typename Number>
Bytes fieldBytes(Number value)
{
    Bytes bytes;
    for (size_t i = sizeof value; i-- > 0;)
        bytes.push_back(static_cast<uint8_t>(static_cast<uint64_t>(value) >> 8 * i));
    return bytes;
}

/// Changes nothing unless there is such a field, the value fits it, and the profile stays sound.
template <typename Fields, typename Profile>
bool setField(const Fields& fields, bool (*isSound)(const Profile&), Profile& profile, const std::string& name,
              const std::string& value)
{
    for (const auto& field : fields)
        if (name == field.name) {
            Profile changed = profile;
            if (!std::visit([&](auto member) { return parseField(value, changed.*member); }, field.member) ||
                !isSound(changed))
                return false;
            profile = changed;
            return true;
        }
    return false;
}

template <typename Fields, typename Profile>
std::map<std::string, Bytes> lastingFields(const Fields& fields, const Profile& profile)
{
    std::map<std::string, Bytes> values;
    for (const auto& field : fields)
        if (field.lasting)
            values[field.name] = std::visit([&](auto member) { return fieldBytes(profile.*member); }, field.member);
    return values;
}

/// A line for each field, its name behind the prefix.
template <typename Fields>
std::string describeFields(const Fields& fields, const std::string& prefix = "")
{
    std::string text;
    char line[200];
    for (const auto& field : fields) {
        std::snprintf(line, sizeof line, "  %-24s %s\n", (prefix + field.name).c_str(), field.meaning);
        text += line;
    }
    return text;
}
