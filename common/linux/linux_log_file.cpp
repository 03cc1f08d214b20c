/// The log in a file: without limit, circular, or rotated through numbered older files.
#include "common/log/log_writer.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr uint64_t kSmallestLimit = 4096;
constexpr int kMostFiles = 1000;

class CLogFile : public CLogWriter
{
public:
    explicit CLogFile(const CLogTarget& target) : m_target(target), m_path(target.path) {}
    ~CLogFile() override { Close(); }

    bool Open(bool truncate);
    bool Write(const std::string& text, uint64_t colour) override;

private:
    bool Close();
    uint64_t GetSize() const;
    bool WriteAll(const std::string& text);
    bool Append(const std::string& text);

    bool WriteRotated(const std::string& text, uint64_t limit, int files);
    bool Rotate(int files);
    std::string GetOlderPath(int number) const { return m_path + "." + std::to_string(number); }

    bool WriteCircular(const std::string& text, uint64_t limit);
    bool WriteAt(uint64_t position, const std::string& text);
    uint64_t FindLineEnd(uint64_t position) const;

    const CLogTarget& m_target;
    const std::string m_path; // the target's may change before this file is closed
    int m_file = -1;
    uint64_t m_next = 0; // where a circular file goes on
};

bool CLogFile::Open(bool truncate)
{
    m_file = OpenLogDescriptor(m_path, O_RDWR | (truncate ? O_TRUNC : 0));
    m_next = GetSize();
    return m_file >= 0;
}

bool CLogFile::Close()
{
    const int file = m_file;
    m_file = -1; // gone, whatever the answer
    return file < 0 || close(file) == 0;
}

uint64_t CLogFile::GetSize() const
{
    struct stat status;
    return fstat(m_file, &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
}

bool CLogFile::Write(const std::string& text, uint64_t)
{
    if (m_target.number == CLogTarget::kNoLimit)
        return Append(text);
    const uint64_t limit = std::max(m_target.number, kSmallestLimit);
    if (text.size() > limit)
        return false;
    const int files = std::clamp(static_cast<int>(m_target.rotationCount), 0, kMostFiles);
    return files > 0 ? WriteRotated(text, limit, files) : WriteCircular(text, limit);
}

bool CLogFile::WriteAll(const std::string& text)
{
    for (size_t written = 0; written < text.size();) {
        ssize_t count = write(m_file, text.data() + written, text.size() - written);
        if (count < 0 && errno != EINTR)
            return false;
        written += count > 0 ? static_cast<size_t>(count) : 0;
    }
    return true;
}

/// At the end as it is now: other programs may log to the same file.
bool CLogFile::Append(const std::string& text)
{
    fcntl(m_file, F_SETFL, O_APPEND);
    m_next = UINT64_MAX; // the end, should the file become a circular one
    return WriteAll(text);
}

bool CLogFile::WriteRotated(const std::string& text, uint64_t limit, int files)
{
    return (GetSize() + text.size() <= limit || Rotate(files)) && Append(text);
}

bool CLogFile::Rotate(int files)
{
    if (!Close()) {
        Open(false);
        return false;
    }
    const int oldest = std::max(files - 1, 1);
    remove(GetOlderPath(oldest).c_str());
    for (int number = oldest - 1; number >= 1; --number)
        rename(GetOlderPath(number).c_str(), GetOlderPath(number + 1).c_str());
    rename(m_path.c_str(), GetOlderPath(1).c_str());
    return Open(true);
}

/// Starts over at the limit. What is left of an older line behind the new text becomes blanks.
bool CLogFile::WriteCircular(const std::string& text, uint64_t limit)
{
    const uint64_t size = GetSize();
    if (size > limit && ftruncate(m_file, 0) != 0) // the limit was higher once
        return false;
    m_next = size > limit ? 0 : std::min(m_next, size);
    if (m_next + text.size() > limit) {
        WriteAt(m_next, std::string(size - m_next, ' '));
        m_next = 0;
    }
    if (!WriteAt(m_next, text))
        return false;
    m_next += text.size();
    return WriteAt(m_next, std::string(FindLineEnd(m_next) - m_next, ' '));
}

bool CLogFile::WriteAt(uint64_t position, const std::string& text)
{
    fcntl(m_file, F_SETFL, 0);
    lseek(m_file, static_cast<off_t>(position), SEEK_SET);
    return WriteAll(text);
}

uint64_t CLogFile::FindLineEnd(uint64_t position) const
{
    char piece[256];
    for (ssize_t count; (count = pread(m_file, piece, sizeof piece, static_cast<off_t>(position))) > 0;) {
        const char* end = std::find_if(piece, piece + count, [](char ch) { return ch == '\r' || ch == '\n'; });
        position += static_cast<uint64_t>(end - piece);
        if (end != piece + count)
            break;
    }
    return position;
}

} // namespace

/// Only its owner may read a new log, because signed data may stand in it. One that is there keeps its mode, which
/// somebody may have chosen so that several users can write to it. In a folder that others can write to, anything may
/// have been put in the log's place: a link to another file of this user, or a FIFO that nobody reads.
int OpenLogDescriptor(const std::string& path, int flags)
{
    const int file = open(path.c_str(), flags | O_CREAT | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW | O_NONBLOCK, 0600);
    struct stat status;
    if (file < 0 || (fstat(file, &status) == 0 && S_ISREG(status.st_mode)))
        return file;
    close(file);
    return -1;
}

std::unique_ptr<CLogWriter> OpenLogFile(const CLogTarget& target)
{
    auto file = std::make_unique<CLogFile>(target);
    return file->Open((target.formatFlags & CLogTarget::kTruncate) != 0) ? std::move(file) : nullptr;
}
