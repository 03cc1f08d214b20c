#include "tests/card/card_state.h"

#include "common/bytes/hex_text.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace {

/// The number behind the first dot of a name; further dots don't count.
Bytes idIn(const std::string& name)
{
    std::string digits = name.substr(std::min(name.find('.'), name.size() - 1) + 1);
    digits.erase(std::remove(digits.begin(), digits.end(), '.'), digits.end());
    return FromHexText((digits.size() == 1 ? "0" + digits : digits).c_str());
}

} // namespace

CardState::CardState(const std::string& title, const std::string& text) : m_text(text)
{
    std::istringstream input(text);
    std::string content;
    for (int number = 1; std::getline(input, content); ++number) {
        if (number == 1) {
            if (content != title)
                throw std::invalid_argument("line 1: '" + title + "' expected");
            continue;
        }
        const size_t equals = content.find('=');
        const std::string hex = equals == std::string::npos ? "" : content.substr(equals + 1);
        Line line{content.substr(0, equals), Bytes(hex.size() / 2), number};
        const bool isKnown =
            std::any_of(m_lines.begin(), m_lines.end(), [&](const Line& known) { return known.name == line.name; });
        if (equals == std::string::npos || isKnown || hex.size() % 2 != 0 ||
            HexToBytes(hex.data(), hex.size(), line.value.data(), line.value.size(), "") < 0)
            refuse(line);
        m_lines.push_back(std::move(line));
    }
}

void CardState::add(const std::string& name, const Bytes& value)
{
    m_text += name + "=" + ToHexText(value.data(), value.size()) + "\n";
}

void CardState::load(const Loaders& loaders) const
{
    for (const Line& line : m_lines) {
        const std::string kind = line.name.substr(0, line.name.find('.'));
        const auto loader = loaders.find(kind);
        if (kind != "profile" && (loader == loaders.end() || !loader->second(idIn(line.name), line.value)))
            refuse(line);
    }
}

void CardState::refuse(const Line& line)
{
    throw std::invalid_argument("line " + std::to_string(line.number) + ": '" + line.name +
                                "' is unknown, there twice, or has a bad value");
}
