#include "base/cardlib/files/file_copies.h"

#include "base/cardlib/files/stored_file_format.h"

#include <algorithm>
#include <string>

using namespace cardlib;

namespace {

constexpr uint8_t kReadableWithoutLogin = 0x01; // in the access byte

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

/// Without one, because the card has no room for it or makes no second file, the file can still be rewritten. Not so
/// when the card refuses to write the copy: it would drop the file's content and then refuse the new one as well.
BKMD_RESULT StoreCopy(BKMD_CARD_DATA& card, const file_path& path, const CCardBuffer& content, bool& hasCopy)
{
    hasCopy = false;
    if (content.IsEmpty()) { // it needs no copy, but it must not have an older one
        hasCopy = DeleteCopy(card, path) == 0;
        return 0;
    }
    BKMD_FILE_INFO info{};
    if (GetFileInfo(card, path, info) != 0)
        return 0;
    const file_path copy = NameCopy(path);
    // The copy must be deletable, which the issuer's own files need not be.
    const uint8_t access = info.access & kReadableWithoutLogin ? BK_MD_ACCESS_PUBLIC : BK_MD_ACCESS_PRIVATE;
    const auto create = [&] { return CreateEmptyFile(card, copy, access, content.GetLength()); };
    BKMD_RESULT result = create();
    if (result == kErrorFileExists) {
        // An interruption has left it. When it stands in for the file, the content was read from it.
        hasCopy = HasContent(card, copy, content);
        if (hasCopy)
            return 0;
        // One that nobody may delete is written over.
        result = DeleteOneFile(card, copy) == SCARD_W_SECURITY_VIOLATION ? 0 : create();
    }
    if (result != 0)
        return 0;
    const auto write = [&] { return WriteWholeFile(card, copy, content.GetData(), content.GetLength(), false); };
    result = write();
    if (result != 0 && result != SCARD_E_WRITE_TOO_MANY)
        result = write(); // one refusal is not the card's last word
    hasCopy = result == 0;
    if (!hasCopy)
        (void)DeleteCopy(card, path);
    return result == SCARD_E_WRITE_TOO_MANY ? 0 : result;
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
    BKMD_RESULT result = DeleteOneFile(card, NameCopy(path));
    // Earlier versions have left copies that nobody may delete. No reader heeds an empty one.
    if (result == SCARD_W_SECURITY_VIOLATION)
        result = WriteWholeFile(card, NameCopy(path), nullptr, 0, false);
    return IgnoreAbsence(result);
}

BKMD_RESULT BKMD_RewriteFile(BKMD_CARD_DATA& card, const char* directory, const char* file, const void* data,
                             size_t length, const CCardBuffer& previous)
{
    const file_path path{directory, file};
    bool hasCopy = false;
    if (BKMD_RESULT result = StoreCopy(card, path, previous, hasCopy))
        return result;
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
