/*
 * Runs the openssl program through a shell in a temporary folder and hands files to and from it. A
 * failing command is reported as a failure of the running test, with what the program wrote to its
 * error stream.
 */
#include "tests/crypto/openssl.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

COpenssl::COpenssl()
{
    std::string folder = std::filesystem::temp_directory_path() / "openssl-XXXXXX";
    // mkdtemp replaces the X characters in place. When it fails, m_folder stays empty, and the
    // destructor then removes nothing.
    if (mkdtemp(folder.data()) != nullptr)
        m_folder = folder;
}

COpenssl::~COpenssl()
{
    // Taking the error code keeps remove_all from throwing out of a destructor.
    std::error_code ignored;
    if (!m_folder.empty())
        std::filesystem::remove_all(m_folder, ignored);
}

std::string COpenssl::Run(const std::string& arguments) const
{
    const std::string command = "cd '" + m_folder + "' && openssl " + arguments + " 2>errors";
    FILE* pipe = popen(command.c_str(), "r");
    if (pipe == nullptr) {
        ADD_FAILURE() << "cannot run openssl";
        return {};
    }
    std::string output;
    std::array<char, 4096> part;
    for (size_t size; (size = fread(part.data(), 1, part.size(), pipe)) > 0;)
        output.append(part.data(), size);
    // pclose waits for the command to end, so its messages are complete when they are read.
    if (pclose(pipe) != 0) {
        const std::vector<uint8_t> errors = ReadFile("errors");
        ADD_FAILURE() << "openssl " << arguments << "\n" << std::string(errors.begin(), errors.end());
    }
    return output;
}

std::vector<uint8_t> COpenssl::ReadFile(const std::string& name) const
{
    std::ifstream file(m_folder + "/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void COpenssl::WriteFile(const std::string& name, const std::vector<uint8_t>& data) const
{
    WriteFile(name, std::string(data.begin(), data.end()));
}

void COpenssl::WriteFile(const std::string& name, const std::string& text) const
{
    std::ofstream(m_folder + "/" + name, std::ios::binary) << text;
}
