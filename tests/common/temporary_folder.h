/// A folder for the files of one test, gone with it.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

class CTemporaryFolder
{
public:
    CTemporaryFolder() : m_path(std::filesystem::temp_directory_path() / "talvo.XXXXXX")
    {
        if (mkdtemp(m_path.data()) == nullptr)
            abort();
    }
    ~CTemporaryFolder() { std::filesystem::remove_all(m_path); }

    CTemporaryFolder(const CTemporaryFolder&) = delete;
    CTemporaryFolder& operator=(const CTemporaryFolder&) = delete;

    std::string GetPath(const std::string& name) const { return m_path + "/" + name; }

    std::string Write(const std::string& name, const std::string& text) const
    {
        std::ofstream(GetPath(name), std::ios::binary) << text;
        return GetPath(name);
    }
    /// Empty when there is no such file.
    std::string Read(const std::string& name) const
    {
        std::ifstream file(GetPath(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    std::string m_path;
};
