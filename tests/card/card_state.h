/// The lasting state of a simulated card as text: a title, then one `name=value` a line, values in hexadecimal.
#pragma once

#include "common/bytes/hex_text.h"
#include "tests/card/bytes.h"

#include <functional>
#include <map>

class CardState
{
public:
    struct Line
    {
        std::string name;
        Bytes value;
        int number = 0;
    };

    /// By the first part of a line's name; the id is the rest of the name, a number in hexadecimal. False refuses the
    /// line.
    using Loaders = std::map<std::string, std::function<bool(const Bytes& id, const Bytes& value)>>;

    /// To be written.
    explicit CardState(const std::string& title) : m_text(title + "\n") {}
    /// Throws std::invalid_argument, which names the line, for another title or a bad line.
    CardState(const std::string& title, const std::string& text);

    void add(const std::string& name, const Bytes& value);
    const std::string& text() const { return m_text; }

    /// Hands each line to its loader, but for those of the profile.
    void load(const Loaders& loaders) const;

    const std::vector<Line>& lines() const { return m_lines; }
    [[noreturn]] static void refuse(const Line& line);

private:
    std::string m_text;
    std::vector<Line> m_lines;
};

/// For a loader: takes a value of the same size.
inline bool replace(Bytes& bytes, const Bytes& value)
{
    if (value.size() != bytes.size())
        return false;
    bytes = value;
    return true;
}

/// The profile with the fields that the saved card has kept, if there is one.
template <typename Profile>
Profile restoreProfile(Profile profile, const std::string& title, const std::string& state)
{
    if (state.empty())
        return profile;
    const std::string prefix = "profile.";
    const CardState saved(title, state);
    for (const CardState::Line& line : saved.lines())
        if (line.name.compare(0, prefix.size(), prefix) == 0 &&
            !setProfileField(profile, line.name.substr(prefix.size()), ToHexText(line.value.data(), line.value.size())))
            CardState::refuse(line);
    return profile;
}
