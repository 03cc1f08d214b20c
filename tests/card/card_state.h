/// The lasting state of a simulated card as text: a title, then one `name=value` a line, values in hexadecimal.
#pragma once

#include "tests/card/bytes.h"

class CardState
{
public:
    struct Line
    {
        std::string name;
        Bytes value;
        int number = 0;
    };

    /// To be written.
    explicit CardState(const std::string& title) : m_text(title + "\n") {}
    /// Throws std::invalid_argument, which names the line, for another title or a bad line.
    CardState(const std::string& title, const std::string& text);

    void add(const std::string& name, const Bytes& value);
    const std::string& text() const { return m_text; }

    const std::vector<Line>& lines() const { return m_lines; }
    [[noreturn]] static void refuse(const Line& line);

private:
    std::string m_text;
    std::vector<Line> m_lines;
};
