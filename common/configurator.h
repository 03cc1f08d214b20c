/// Reads settings from text files of key=value lines.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>

class CConfigurator
{
public:
    explicit CConfigurator(const char* path = nullptr);
    /// Opens the path made of the parts, joined by the separator.
    CConfigurator(int count, const char* const* parts, const char* separator);
    virtual ~CConfigurator();

    CConfigurator(const CConfigurator&) = delete;
    CConfigurator& operator=(const CConfigurator&) = delete;

    bool Open(const char* path);
    bool IsOpen() const { return m_file != nullptr; }
    bool Close();

    /// Decimal, or hexadecimal after "0x". Use the output only after true.
    bool GetNumber(const char* key, uint64_t* out);

    /// Nothing when the key is not there.
    std::optional<std::string> GetText(const char* key);
    /// Without a buffer: whether the key is there, and the size with the terminating NUL.
    bool GetString(const char* key, char* buffer, uint64_t* size);

    // The first file that has the key answers; a list is NUL-terminated paths, ended by an empty one.
    static bool GetNumberFromFiles(int count, const char* const* paths, const char* key, uint64_t* out);
    static bool GetStringFromFiles(int count, const char* const* paths, const char* key, char* buffer, uint64_t* size);
    static bool GetNumberFromList(const char* list, const char* key, uint64_t* out);
    static bool GetStringFromList(const char* list, const char* key, char* buffer, uint64_t* size);
    static std::optional<std::string> GetTextFromList(const char* list, const char* key);

private:
    /// Remembers its last answer: a size query and the read after it scan the file once.
    const std::optional<std::string>& FindValue(const char* key);

    FILE* m_file = nullptr;
    std::optional<std::string> m_cachedKey;
    std::optional<std::string> m_cachedValue;
};
