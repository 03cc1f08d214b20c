/// The openssl program, to make test data and to compare results with.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Runs commands in a folder of its own, which goes away with the object.
class COpenssl
{
public:
    COpenssl();
    ~COpenssl();
    COpenssl(const COpenssl&) = delete;
    COpenssl& operator=(const COpenssl&) = delete;

    /// What "openssl ARGUMENTS" prints; the test fails when the command does.
    std::string Run(const std::string& arguments) const;

    std::vector<uint8_t> ReadFile(const std::string& name) const;
    void WriteFile(const std::string& name, const std::vector<uint8_t>& data) const;
    void WriteFile(const std::string& name, const std::string& text) const;

private:
    std::string m_folder;
};
