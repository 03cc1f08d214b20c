/// Where the card program keeps its card from one start to the next.
#pragma once

#include "tests/card/simulated_card.h"

class StateFile
{
public:
    /// Without a path nothing is kept.
    explicit StateFile(std::string path) : m_path(std::move(path)) {}

    /// Empty when there is no card in it yet. Throws std::runtime_error for a file that can't be read.
    std::string read();
    /// Writes when the card has changed since the last time. Throws std::runtime_error.
    void write(const SimulatedCard& card);

    const std::string& path() const { return m_path; }

private:
    const std::string m_path;
    std::string m_written;
};
