#include "tests/card/simcard/state_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <stdexcept>

namespace {

[[noreturn]] void fail(const std::string& path) { throw std::runtime_error(path + ": " + std::strerror(errno)); }

} // namespace

std::string StateFile::read()
{
    std::ifstream file(m_path);
    if (!file && errno != ENOENT)
        fail(m_path);
    m_written.assign(std::istreambuf_iterator<char>(file), {});
    return m_written;
}

void StateFile::write(const SimulatedCard& card)
{
    if (m_path.empty())
        return;
    std::string text = card.save();
    if (text == m_written)
        return;

    // A half-written file never takes the place of a whole one.
    const std::string temporary = m_path + ".new";
    unlink(temporary.c_str());
    const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0)
        fail(temporary);
    const bool isWritten = ::write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    if (close(file) != 0 || !isWritten || std::rename(temporary.c_str(), m_path.c_str()) != 0)
        fail(temporary);
    m_written = std::move(text);
}
