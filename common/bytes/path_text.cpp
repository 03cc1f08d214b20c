#include "common/bytes/path_text.h"

#include "common/bytes/utf_text.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>
#include <wordexp.h>

int WideToUtf8(unsigned, unsigned long, const uint16_t* source, int count, char* destination, int size, const char*,
               int*)
{
    if (source == nullptr)
        return 0;
    size_t units = count < 0 ? 0 : static_cast<size_t>(count);
    while (count < 0 && source[units] != 0)
        ++units;
    const size_t needed = Utf16ToUtf8(source, units * sizeof *source, nullptr);
    if (size > 0) {
        if (static_cast<size_t>(size) < needed)
            return 0;
        memset(destination, 0, static_cast<size_t>(size));
        Utf16ToUtf8(source, units * sizeof *source, destination);
    }
    return static_cast<int>(needed);
}

int Utf8ToWide(unsigned, unsigned long, const char* source, int length, uint16_t* destination, int size)
{
    if (source == nullptr)
        return 0;
    const size_t bytes = length < 0 ? strlen(source) : static_cast<size_t>(length);
    const size_t needed = Utf8ToUtf16(source, bytes, nullptr);
    const size_t capacity = static_cast<size_t>(size) * sizeof *destination;
    if (size <= 0 || needed == 0 || needed > capacity)
        return size <= 0 ? static_cast<int>(needed) : 0;
    memset(destination, 0, capacity);
    return static_cast<int>(Utf8ToUtf16(source, bytes, destination));
}

const char* GetFileName(const char* path)
{
    const char* name = path;
    for (const char* ch = path; ch != nullptr && *ch != 0; ++ch)
        if (strchr("\\/:", *ch) && strchr("\\/", ch[1]) == nullptr) // strchr finds the NUL too
            name = ch + 1;
    return name;
}

const char* GetFileExtension(const char* path)
{
    const char* dot = path ? strrchr(path, '.') : nullptr;
    return dot ? dot + 1 : path;
}

namespace {

/// The first characters and "..." in exactly `length` characters.
std::string Cut(const char* text, size_t length)
{
    return length <= 3 ? std::string(length, '.') : std::string(text, length - 3) + "...";
}

std::string Shorten(const char* path, size_t length)
{
    const char* name = GetFileName(path);
    if (name == path)
        return Cut(name, length);
    const std::string tail(name - 1); // with the separator
    if (length >= tail.size() + 3)
        return Cut(path, length - tail.size()) + tail;
    return length <= 3 ? Cut(path, length) : "..." + tail.substr(0, 1) + Cut(name, length - 4);
}

/// wordexp crashes on some arithmetic, on "${NAME?}" and on "${#NAME-}". An assignment would change the environment of
/// the host.
bool IsUnsafeToExpand(const std::string& path)
{
    for (size_t start = path.find("${"); start != path.npos; start = path.find("${", start + 1)) {
        const size_t operation = path.find_first_of("=-+?%}", start);
        if (operation != path.npos && (path[operation] == '=' || path[operation] == '?'))
            return true;
    }
    return path.find("$[") != path.npos || path.find("$((") != path.npos || path.find("${#") != path.npos;
}

} // namespace

bool ShortenPath(char* destination, const char* source, uint32_t size, unsigned long)
{
    if (destination == nullptr || source == nullptr)
        return false;
    if (size > 0) {
        std::string text = strlen(source) < size ? source : Shorten(source, size - 1);
        memcpy(destination, text.c_str(), text.size() + 1);
    }
    return true;
}

std::string ExpandPath(const std::string& path, size_t longest)
{
    if (IsUnsafeToExpand(path))
        return path;
    wordexp_t words{};
    const int error = wordexp(path.c_str(), &words, WRDE_NOCMD);
    std::string expanded = error == 0 && words.we_wordc == 1 ? words.we_wordv[0] : "";
    if (error == 0 || error == WRDE_NOSPACE)
        wordfree(&words);
    return expanded.empty() || expanded.size() > longest ? path : expanded;
}

bool FileExists(const char* path)
{
    return path != nullptr && *path != 0 && (access(path, X_OK) == 0 || errno != ENOENT);
}

bool CheckFileAccess(const char* path, bool read, bool write, bool execute, bool* granted)
{
    if (granted == nullptr || !FileExists(path))
        return false;
    *granted = access(path, (read ? R_OK : 0) | (write ? W_OK : 0) | (execute ? X_OK : 0)) == 0;
    return true;
}

bool ContainsAnyNoCase(const char* name, const char* const* patterns, int count)
{
    if (name == nullptr || patterns == nullptr)
        return false;
    std::string text(name);
    ToLowerAscii(text.data());
    for (int i = 0; i < count; ++i) {
        std::string pattern(patterns[i]);
        if (!pattern.empty() && text.find(ToLowerAscii(pattern.data())) != std::string::npos)
            return true;
    }
    return false;
}

char* ToLowerAscii(char* text)
{
    for (char* ch = text; ch != nullptr && *ch != 0; ++ch)
        if (*ch >= 'A' && *ch <= 'Z')
            *ch += 'a' - 'A';
    return text;
}
