#include "md/files/file_path.h"

#include "common/bytes/hex_text.h"
#include "common/bytes/path_text.h"
#include "common/log/log.h"
#include "md/card_wrapper.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

namespace {

constexpr std::string_view kForbiddenCharacters = "\"*/:<>?\\|";

// Each is followed by two digits.
constexpr std::string_view kExchangeCertificate = "kxc";
constexpr std::string_view kSignatureCertificate = "ksc";
constexpr std::string_view kContainerExtension = "cont";
constexpr std::string_view kDataObject = "data";
constexpr size_t kIndexDigits = 2;

bool IsAllowedInName(char ch)
{
    return static_cast<uint8_t>(ch) >= ' ' && kForbiddenCharacters.find(ch) == std::string_view::npos;
}

bool StartsWith(std::string_view name, std::string_view prefix) { return name.substr(0, prefix.size()) == prefix; }

bool IsIndexedName(std::string_view name, std::string_view prefix)
{
    return StartsWith(name, prefix) && name.size() == prefix.size() + kIndexDigits;
}

void ConstructName(const char* operation, std::string_view prefix, bool isDecimal, uint8_t index, card_file_name& name)
{
    LogEnter("CMDWrapper::%s(%d,%p)\n", operation, index, static_cast<void*>(name));
    memset(name, 0, sizeof name);
    const size_t length = prefix.copy(name, sizeof name - 1);
    snprintf(name + length, sizeof name - length, isDecimal ? "%.2d" : "%.2x", index);
    LogLeave("CMDWrapper::%s() [ %s ]\n", operation, name);
}

} // namespace

void CheckName(const char* name, card_file_name& field)
{
    memset(field, 0, sizeof field);
    if (name == nullptr)
        return;
    const size_t length = strnlen(name, sizeof field);
    require_ias(length > 0 && length < sizeof field && std::all_of(name, name + length, IsAllowedInName),
                kScardInvalidParameter);
    memcpy(field, name, length);
    ToLowerAscii(field);
}

bool IsCompressedFile(const char* directory, const char* file)
{
    if (strcmp(directory, kP11Directory) == 0)
        return file[0] != 0;
    // The two kinds of certificates differ in this, and cards in use hold their files so.
    return strcmp(directory, kMscpDirectory) == 0 &&
           (StartsWith(file, kExchangeCertificate) || IsIndexedName(file, kSignatureCertificate) ||
            strcmp(file, kRootStoreFile) == 0);
}

md_file_path md_file_path::OfDirectory(const char* name)
{
    require_ias(name != nullptr, kScardInvalidParameter);
    md_file_path path;
    CheckName(name, path.directory);
    return path;
}

md_file_path md_file_path::OfFile(const char* directory, const char* file)
{
    require_ias(file != nullptr, kScardInvalidParameter);
    md_file_path path;
    CheckName(directory, path.directory);
    CheckName(file, path.file);
    return path;
}

bool md_file_path::IsSecret() const
{
    return strcmp(directory, kP11Directory) == 0 && IsIndexedName(file, kDataObject);
}

void CMDWrapper::ConstructContainerFileName(uint8_t index, card_file_name& name)
{
    ConstructName(__func__, kContainerExtension, false, index, name);
}

void CMDWrapper::ConstructCertificateFileName(uint8_t index, bool exchange, card_file_name& name)
{
    ConstructName(__func__, exchange ? kExchangeCertificate : kSignatureCertificate, false, index, name);
}

void CMDWrapper::ConstructDataFileName(uint8_t index, card_file_name& name)
{
    ConstructName(__func__, kDataObject, true, index, name);
}

bool CMDWrapper::IsCertificateFileName(const char* directory, const char* file, uint8_t* index)
{
    LogEnter("CMDWrapper::IsCertificateFileName(%s,%s,%p)\n", OrNull(directory), OrNull(file),
             static_cast<void*>(index));
    const bool isCertificate =
        directory != nullptr && file != nullptr && strcmp(directory, kMscpDirectory) == 0 &&
        (IsIndexedName(file, kExchangeCertificate) || IsIndexedName(file, kSignatureCertificate));
    if (isCertificate && index != nullptr) {
        const char* digits = file + strlen(file) - kIndexDigits;
        *index = static_cast<uint8_t>(std::max(GetHexDigit(digits[0]), 0) << 4 | std::max(GetHexDigit(digits[1]), 0));
    }
    return Leave(__func__, isCertificate);
}
