/// The `openssl` program as a second opinion: it works in a folder of its own, which goes when the object does.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class COpenSsl
{
public:
    using Bytes = std::vector<uint8_t>;

    COpenSsl();
    ~COpenSsl();
    COpenSsl(const COpenSsl&) = delete;
    COpenSsl& operator=(const COpenSsl&) = delete;

    void Write(const std::string& file, const void* data, size_t size) const;
    void Write(const std::string& file, const Bytes& data) const { Write(file, data.data(), data.size()); }
    Bytes Read(const std::string& file) const;

    /// Runs "openssl" with the arguments, as a shell splits them; files are named without a folder. True when the
    /// program reports success.
    bool Run(const std::string& arguments) const;

private:
    std::string m_folder;
};
