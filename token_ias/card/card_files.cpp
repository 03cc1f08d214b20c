#include "token_ias/card/card_files.h"

#include "md/files/file_path.h"
#include "md/files/zlib_pack.h"
#include "token/require.h"

#include <algorithm>
#include <cstring>

namespace {

/// What one UPDATE BINARY carries.
constexpr uint64_t kPieceSize = 220;

bool IsP11Directory(const char* directory) { return strcmp(directory, kP11Directory) == 0; }

/// The card may have a directory that its list of files lacks; the attempt to create it puts it there.
bool EnsureDirectory(CMDWrapper& wrapper, const char* directory)
{
    return wrapper.ExistDirectory(directory) || wrapper.CreateDirectory(directory, MD_DIRECTORY_USER) ||
           (wrapper.GetLastError() == kErrorFileExists && wrapper.ExistDirectory(directory));
}

} // namespace

std::optional<std::vector<std::string>> ListCardFiles(CMDWrapper& wrapper, const char* directory)
{
    CBuffer list;
    if (!wrapper.EnumFiles(directory, &list) &&
        !(IsP11Directory(directory) && wrapper.GetLastError() == kScardDirNotFound))
        return std::nullopt;
    std::vector<std::string> names;
    for (auto* name = reinterpret_cast<const char*>(list.GetData()); name && *name; name += strlen(name) + 1)
        names.emplace_back(name);
    return names;
}

EFileState ReadCardFile(CMDWrapper& wrapper, const char* directory, const char* name, CBuffer& content)
{
    if (wrapper.ReadFile(directory, name, &content))
        return EFileState::Read;
    const unsigned long error = wrapper.GetLastError();
    if (error == kScardFileNotFound || error == kScardDirNotFound)
        return EFileState::Missing;
    // An unexpected answer of the card has the same code as content that does not decompress.
    if (error != kScardUnexpected || !wrapper.ReadStoredFile(directory, name, &content))
        return EFileState::CardFailed;
    const c_zlib_pack unpacked(content.GetData(), content.GetLength(), false);
    return unpacked.get_size() == 0 && IsCompressedFile(directory, name) ? EFileState::Damaged : EFileState::CardFailed;
}

CSecureBytes ReadFileContent(CMDWrapper& wrapper, const char* directory, const char* name)
{
    CBuffer content;
    const EFileState state = ReadCardFile(wrapper, directory, name, content);
    Require(state != EFileState::CardFailed, CKR_DEVICE_ERROR, "File '%s' not read successfully.\n", name);
    if (state != EFileState::Read)
        content.Clear();
    return CSecureBytes(content.GetData(), content.GetData() + content.GetLength());
}

bool IsLastPieceUnwritten(const CBuffer& stored)
{
    const uint64_t size = stored.GetLength();
    const uint64_t lastPiece = size == 0 ? 0 : (size - 1) / kPieceSize * kPieceSize;
    return std::all_of(stored.GetData() + lastPiece, stored.GetData() + size, [](uint8_t byte) { return byte == 0; });
}

write_result CreateCardFile(CMDWrapper& wrapper, const char* directory, const char* name, CByteRun content,
                            unsigned long access)
{
    if (IsP11Directory(directory) && !EnsureDirectory(wrapper, directory))
        return {write_result::MakeDirectory, wrapper.GetLastError()};
    if (!wrapper.CreateFile(directory, name, content, access))
        return {write_result::MakeFile, wrapper.GetLastError()};
    return {};
}

write_result RewriteCardFile(CMDWrapper& wrapper, const char* directory, const char* name, CByteRun content,
                             unsigned long access)
{
    if (wrapper.WriteFile(directory, name, content.data, content.size))
        return {};
    const unsigned long error = wrapper.GetLastError();
    if (error == kScardFileNotFound && wrapper.ExistFile(directory, name))
        return CreateCardFile(wrapper, directory, name, content, access);
    return {write_result::WriteContent, error};
}
