/*
 * Runs the openssl program in a temporary folder, with Write and Read to exchange files with it.
 * Failure of a command is left to the caller as a result of false.
 */
#include "tests/crypto/openssl_program.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

COpenSsl::COpenSsl()
{
    std::string folder = (std::filesystem::temp_directory_path() / "openssl.XXXXXX").string();
    if (mkdtemp(folder.data()) == nullptr)
        throw std::runtime_error("no temporary folder");
    m_folder = folder;
}

COpenSsl::~COpenSsl() { std::filesystem::remove_all(m_folder); }

void COpenSsl::Write(const std::string& file, const void* data, size_t size) const
{
    std::ofstream(m_folder + "/" + file, std::ios::binary)
        .write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
}

COpenSsl::Bytes COpenSsl::Read(const std::string& file) const
{
    std::ifstream stream(m_folder + "/" + file, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(stream), {});
}

bool COpenSsl::Run(const std::string& arguments) const
{
    // Both output streams go to the file messages in the folder, where Read can fetch them.
    return system(("cd " + m_folder + " && openssl " + arguments + " >messages 2>&1").c_str()) == 0;
}
