#include "base/cardlib/files/file_copies.h"

#include "base/cardlib/files/stored_file_format.h"

#include <algorithm>
#include <string>

using namespace cardlib;

namespace {

/// No reader takes such a name for that of a container or a data object. Both root stores have the same name.
file_path NameCopy(const file_path& path)
{
    const char* prefix = path.directory == BK_MD_DIR_VENDOR ? "~" : "-";
    return {BK_MD_DIR_VENDOR, (std::string(prefix) + path.file.GetText()).c_str()};
}

/// An interrupted write leaves zeros at the end, also in the place of the checksum. A plain file has that checksum once
/// in 256 times; UnpackFile finds out about a compressed one.
bool MayBeUnfinished(const file_path& path, const CCardBuffer& data)
{
    return !BKMD_IsCompressedFile(path.directory.GetText(), path.file.GetText()) && !data.IsEmpty() &&
           data.end()[-1] == 0 && GetChecksum(data.GetData(), data.GetLength()) == 0;
}

bool HasContent(BKMD_CARD_DATA& card, const file_path& path, const CCardBuffer& content)
{
    CCardBuffer data;
    return ReadWholeFile(card, path, data) == 0 && std::equal(data.begin(), data.end(), content.begin(), content.end());
}

/// An empty file needs no copy, but it must not have an older one.
BKMD_RESULT StoreCopy(BKMD_CARD_DATA& card, const file_path& path, const CCardBuffer& content)
{
    if (content.IsEmpty())
        return DeleteCopy(card, path);
    BKMD_FILE_INFO info{};
    if (BKMD_RESULT result = GetFileInfo(card, path, info))
        return result;
    const file_path copy = NameCopy(path);
    const auto create = [&] {
        if (BKMD_RESULT result = CreateEmptyFile(card, copy, info.access, content.GetLength()))
            return result;
        const BKMD_RESULT result = WriteWholeFile(card, copy, content.GetData(), content.GetLength(), false);
        if (result != 0)
            (void)DeleteOneFile(card, copy);
        return result;
    };
    const BKMD_RESULT result = create();
    if (result != kErrorFileExists)
        return result;
    // An interruption has left it. When it stands in for the file, the content was read from it.
    if (HasContent(card, copy, content))
        return 0;
    if (BKMD_RESULT failure = DeleteOneFile(card, copy))
        return failure;
    return create();
}

BKMD_RESULT Restore(BKMD_CARD_DATA& card, const file_path& path, const CCardBuffer& content)
{
    if (HasContent(card, path, content))
        return 0;
    return WriteWholeFile(card, path, content.GetData(), content.GetLength(), false);
}

} // namespace

BKMD_RESULT cardlib::ReadFileOrCopy(BKMD_CARD_DATA& card, const file_path& path, CCardBuffer& data)
{
    const BKMD_RESULT result = ReadWholeFile(card, path, data);
    const bool isUnfinished = result == 0 ? MayBeUnfinished(path, data) : BKMD_IsFileDamaged(card, result);
    if (!isUnfinished || path.directory == BK_MD_DIR_ROOT)
        return result;

    CCardBuffer copy;
    const BKMD_RESULT ofCopy = IgnoreAbsence(ReadWholeFile(card, NameCopy(path), copy));
    if (ofCopy != 0)
        return BKMD_IsFileDamaged(card, ofCopy) ? result : ofCopy;
    if (copy.IsEmpty())
        return result;
    data = std::move(copy);
    return 0;
}

BKMD_RESULT cardlib::DeleteCopy(BKMD_CARD_DATA& card, const file_path& path)
{
    return IgnoreAbsence(DeleteOneFile(card, NameCopy(path)));
}

BKMD_RESULT BKMD_RewriteFile(BKMD_CARD_DATA& card, const char* directory, const char* file, const void* data,
                             size_t length, const CCardBuffer& previous)
{
    const file_path path{directory, file};
    bool hasCopy = StoreCopy(card, path, previous) == 0;
    for (;;) {
        BKMD_RESULT result = BKMD_WriteFile(card, directory, file, data, length);
        if (result == 0 && hasCopy)
            result = DeleteCopy(card, path); // a reader may prefer it to a file that is whole
        if (result == 0 || Restore(card, path, previous) != 0 || !hasCopy)
            return result;
        if (DeleteCopy(card, path) != 0 || result != SCARD_E_WRITE_TOO_MANY)
            return result;
        hasCopy = false; // the card has no room for both
    }
}
