#include "base/ground/trace_target.h"

#include "common/linux/process_info.h"
#include "common/log/log_writer.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace linux_log {
namespace {

/// A line travels as two datagrams, its header and its text.
class CUdpTarget final : public CTraceTarget
{
public:
    explicit CUdpTarget(std::unique_ptr<CLogWriter> writer) : m_writer(std::move(writer)) {}

    void Write(std::string_view header, std::string_view text) override
    {
        m_writer->Write(std::string(header), 0);
        m_writer->Write(std::string(text), 0);
    }

private:
    const std::unique_ptr<CLogWriter> m_writer;
};

class CFileTarget : public CTraceTarget
{
public:
    ~CFileTarget() override { Close(); }

    bool Open(const std::string& path, bool emptied)
    {
        Close();
        m_file = OpenLogDescriptor(path, O_WRONLY | O_APPEND | (emptied ? O_TRUNC : 0));
        return IsOpen();
    }

    /// With one call, so that no line of another program comes between header and text.
    void Write(std::string_view header, std::string_view text) override
    {
        const iovec pieces[] = {{const_cast<char*>(header.data()), header.size()},
                                {const_cast<char*>(text.data()), text.size()}};
        [[maybe_unused]] const ssize_t written = writev(m_file, pieces, std::size(pieces));
    }

protected:
    bool IsOpen() const { return m_file >= 0; }
    uint64_t GetSize() const { return static_cast<uint64_t>(lseek(m_file, 0, SEEK_END)); }

private:
    void Close()
    {
        if (IsOpen())
            close(m_file);
        m_file = -1;
    }

    int m_file = -1;
};

/// "p11.log" becomes "p11.1.log", "p11.2.log" and so on. When one is full, the next one is emptied.
class CRingTarget final : public CFileTarget
{
public:
    CRingTarget(const std::string& path, int files, uint64_t limit)
        : m_files(std::clamp(files, kFewestFiles, kMostFiles)), m_limit(limit)
    {
        const size_t dot = path.find_last_of("./\\");
        m_extension = dot != path.npos && path[dot] == '.' ? path.substr(dot) : "";
        const size_t room = kLongestName - std::min(m_extension.size(), kLongestName);
        m_stem = path.substr(0, std::min(path.size() - m_extension.size(), room));
    }

    /// Goes on in the first file that is not full.
    bool Start()
    {
        for (m_number = 1; m_number <= m_files; ++m_number)
            if (OpenCurrent(false) && GetSize() < m_limit)
                return true;
        m_number = 1;
        return OpenCurrent(true);
    }

    /// When the next file can't be opened, the log has ended for good.
    void Write(std::string_view header, std::string_view text) override
    {
        if (IsOpen() && !header.empty() && GetSize() >= m_limit) {
            m_number = m_number % m_files + 1;
            OpenCurrent(true);
        }
        CFileTarget::Write(header, text);
    }

private:
    static constexpr int kFewestFiles = 2;
    static constexpr int kMostFiles = 64;
    static constexpr size_t kLongestName = 508; // of stem and extension together

    bool OpenCurrent(bool emptied) { return Open(m_stem + "." + std::to_string(m_number) + m_extension, emptied); }

    const int m_files;
    const uint64_t m_limit;
    std::string m_stem;
    std::string m_extension;
    int m_number = 1;
};

std::unique_ptr<CTraceTarget> OpenUdp(const char* host)
{
    CLogTarget target;
    target.path = host;
    target.number = 9999; // the port; the setting can't name another
    std::unique_ptr<CLogWriter> writer = OpenLogUdp(target, 0);
    return writer ? std::make_unique<CUdpTarget>(std::move(writer)) : nullptr;
}

std::unique_ptr<CTraceTarget> OpenFile(const char* text)
{
    int files = 0;
    long limit = 0;
    if (sscanf(text, "(%i,%li)", &files, &limit) != 2) {
        auto file = std::make_unique<CFileTarget>();
        return file->Open(text, false) ? std::move(file) : nullptr;
    }
    const char* end = strchr(text, ')');
    if (end == nullptr)
        return nullptr;
    auto ring = std::make_unique<CRingTarget>(end + 1, files, static_cast<uint64_t>(limit));
    return ring->Start() ? std::move(ring) : nullptr;
}

} // namespace

std::unique_ptr<CTraceTarget> OpenTraceTarget(const std::string& text)
{
    constexpr struct
    {
        std::string_view prefix;
        std::unique_ptr<CTraceTarget> (*open)(const char* rest);
    } kKinds[] = {{"udp:", OpenUdp}, {"file:", OpenFile}};

    const std::string expanded = ExpandLogPath(text, HasRaisedRights());
    for (const auto& kind : kKinds)
        if (strncasecmp(expanded.c_str(), kind.prefix.data(), kind.prefix.size()) == 0)
            return kind.open(expanded.c_str() + kind.prefix.size());
    return nullptr;
}

} // namespace linux_log
