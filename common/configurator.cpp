#include "common/configurator.h"

#include "common/bytes/number_text.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

std::string_view Trim(std::string_view text)
{
    constexpr const char* kBlanks = " \t\r";
    size_t start = text.find_first_not_of(kBlanks);
    if (start == std::string_view::npos)
        return {};
    return text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

/// The value, when this line sets the key to something.
std::string_view GetValueOf(std::string_view key, std::string_view line)
{
    size_t equals = line.find('=');
    if (key.empty() || line.substr(0, 1) == "#" || equals == std::string_view::npos ||
        Trim(line.substr(0, equals)) != key)
        return {};
    return Trim(line.substr(equals + 1));
}

/// Asks one file after the other until one answers.
template <typename Lookup>
bool AskFiles(int count, const char* const* paths, const Lookup& lookup)
{
    for (int i = 0; i < count; ++i) {
        CConfigurator file(paths[i]);
        if (file.IsOpen() && lookup(file))
            return true;
    }
    return false;
}

template <typename Lookup>
bool AskList(const char* list, const Lookup& lookup)
{
    for (; list != nullptr && *list != 0; list += strlen(list) + 1)
        if (AskFiles(1, &list, lookup))
            return true;
    return false;
}

} // namespace

CConfigurator::CConfigurator(const char* path)
{
    if (path != nullptr)
        Open(path);
}

CConfigurator::CConfigurator(int count, const char* const* parts, const char* separator)
{
    std::string path;
    for (int i = 0; i < count; ++i) {
        if (parts[i] == nullptr)
            continue;
        path += parts[i];
        if (separator != nullptr && i + 1 < count)
            path += separator;
    }
    if (!path.empty())
        Open(path.c_str());
}

CConfigurator::~CConfigurator() { Close(); }

bool CConfigurator::Open(const char* path)
{
    Close();
    m_file = path ? fopen(path, "re") : nullptr;
    return m_file != nullptr;
}

bool CConfigurator::Close()
{
    if (m_file == nullptr)
        return false;
    fclose(m_file);
    m_file = nullptr;
    m_cachedKey.reset();
    m_cachedValue.reset();
    return true;
}

const std::optional<std::string>& CConfigurator::FindValue(const char* key)
{
    if (m_cachedKey == key)
        return m_cachedValue;
    m_cachedKey = key;
    m_cachedValue.reset();

    rewind(m_file);
    char* line = nullptr;
    size_t capacity = 0;
    for (ssize_t length; !m_cachedValue && (length = getline(&line, &capacity, m_file)) > 0;) {
        if (line[length - 1] == '\n')
            --length;
        std::string_view value = GetValueOf(key, {line, static_cast<size_t>(length)});
        if (!value.empty())
            m_cachedValue = value;
    }
    free(line);
    return m_cachedValue;
}

bool CConfigurator::GetNumber(const char* key, uint64_t* out)
{
    if (key == nullptr || out == nullptr || !IsOpen())
        return false;
    const std::optional<std::string>& value = FindValue(key);
    return value && ParseNumber(*value, out);
}

std::optional<std::string> CConfigurator::GetText(const char* key)
{
    return key != nullptr && IsOpen() ? FindValue(key) : std::nullopt;
}

bool CConfigurator::GetString(const char* key, char* buffer, uint64_t* size)
{
    if (key == nullptr || size == nullptr || !IsOpen())
        return false;
    const std::optional<std::string>& value = FindValue(key);
    const uint64_t capacity = *size;
    *size = value ? value->size() + 1 : 0;
    if (!value || (buffer != nullptr && capacity < *size))
        return false;
    if (buffer != nullptr)
        memcpy(buffer, value->c_str(), *size);
    return true;
}

bool CConfigurator::GetNumberFromFiles(int count, const char* const* paths, const char* key, uint64_t* out)
{
    return AskFiles(count, paths, [=](CConfigurator& file) { return file.GetNumber(key, out); });
}

bool CConfigurator::GetNumberFromList(const char* list, const char* key, uint64_t* out)
{
    return AskList(list, [=](CConfigurator& file) { return file.GetNumber(key, out); });
}

namespace {

/// Each file is offered the whole buffer, whatever size the one before it has answered.
auto AskForString(const char* key, char* buffer, uint64_t* size)
{
    return [=, capacity = size ? *size : 0](CConfigurator& file) {
        if (size != nullptr)
            *size = capacity;
        return file.GetString(key, buffer, size);
    };
}

} // namespace

bool CConfigurator::GetStringFromFiles(int count, const char* const* paths, const char* key, char* buffer,
                                       uint64_t* size)
{
    return AskFiles(count, paths, AskForString(key, buffer, size));
}

bool CConfigurator::GetStringFromList(const char* list, const char* key, char* buffer, uint64_t* size)
{
    return AskList(list, AskForString(key, buffer, size));
}

std::optional<std::string> CConfigurator::GetTextFromList(const char* list, const char* key)
{
    std::optional<std::string> text;
    AskList(list, [&](CConfigurator& file) { return (text = file.GetText(key)).has_value(); });
    return text;
}
