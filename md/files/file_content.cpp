/// How the card wrapper reads and writes the content of files.
#include "common/log/log.h"
#include "ias/card/root_files.h"
#include "md/card_wrapper.h"
#include "md/files/access_rules.h"
#include "md/files/file_system.h"
#include "md/files/zlib_pack.h"
#include "md/notified_step.h"
#include "md/refusal.h"

#include <algorithm>

namespace {

/// More than a card takes for a file beside its content.
constexpr uint64_t kFileOverhead = 64;

void LogBytes(const md_file_path& path, const void* data, uint64_t length)
{
    if (path.IsSecret())
        LogPrint(LOG_DATA, "%lu bytes\n", length);
    else
        LogDump(LOG_DATA, data, length);
}

void LogContent(const md_file_path& path, const void* data, uint64_t length)
{
    LogPrint(LOG_DATA, "File (%s) data :\n", path.file);
    LogBytes(path, data, length);
}

void RequireAllocated(bool allocated, uint64_t size)
{
    if (!allocated)
        Refuse(kErrorNotEnoughMemory, "Can not allocate memory [%d ( 0x%.8lx )].\n", static_cast<int>(size), size);
}

void Decompress(const md_file_path& path, CBuffer& content)
{
    LogPrint(LOG_INFO, "File (%s) must be decompressed!\n", path.file);
    const c_zlib_pack pack(content.GetData(), content.GetLength(), false);
    if (pack.get_size() == 0) {
        LogBytes(path, content.GetData(), content.GetLength());
        throw c_ias_exception(kScardUnexpected);
    }
    RequireAllocated(content.Set(pack.get_data(), pack.get_size(), true), pack.get_size());
    LogPrint(LOG_DATA, "Decompressed file (%s) :\n", path.file);
    LogBytes(path, content.GetData(), content.GetLength());
}

/// What the card is to hold for this content: the content itself, or bytes that `pack` keeps.
CByteRun PrepareForStoring(const md_file_path& path, CByteRun content, c_zlib_pack& pack)
{
    if (!path.IsCompressed())
        return content;
    LogPrint(LOG_INFO, "File (%s) must be compressed!\n", path.file);
    require_ias(pack.compress(content.data, content.size), kScardUnexpected);
    return {pack.get_data(), pack.get_size()};
}

/// The same for content that is written at once.
CByteRun PrepareForWriting(const md_file_path& path, CByteRun content, c_zlib_pack& pack)
{
    const CByteRun stored = PrepareForStoring(path, content, pack);
    LogContent(path, content.data, content.size);
    if (path.IsCompressed()) {
        LogPrint(LOG_DATA, "Compressed file (%s) :\n", path.file);
        LogBytes(path, stored.data, stored.size);
    }
    require_ias(stored.size <= kMaxCardFileSize, kScardWriteTooMany); // random bytes grow in compression
    return stored;
}

/// For the selected file, which has the content's size. False, and nothing written, when the two differ in more than
/// one command can change: an interruption could then leave a mixture.
bool WriteAtOnce(c_ias_applet& applet, CByteRun content)
{
    const auto* bytes = static_cast<const uint8_t*>(content.data);
    uint64_t begin = 0;
    uint64_t end = content.size;
    if (content.size > kIasPiece) {
        CBuffer old;
        if (!applet.read_binary(0, content.size, old))
            return false;
        begin = std::mismatch(bytes, bytes + end, old.GetData()).first - bytes;
        while (end > begin && bytes[end - 1] == old.GetData()[end - 1])
            --end;
    }
    if (end - begin > kIasPiece)
        return false;
    require_ias(applet.update_binary(static_cast<uint32_t>(begin), end - begin, bytes + begin), applet);
    return true;
}

/// Gives the file's name to a new file of the same rules, once that is complete. The new file gets this id if it is
/// free.
void MoveToNewFile(CMDFileSystem& files, const md_file_path& path, uint16_t id, c_ias_fcp& fcp, CByteRun content)
{
    c_ias_applet& applet = files.Applet();
    const c_ias_file_info old = files.RequireFile(path);
    files.SelectDirectory(old.get_directory_id());
    require_ias(fcp.set_u16(kFcpSize, static_cast<uint16_t>(content.size)), kErrorNotEnoughMemory);
    const uint16_t newId = files.CreateWithFreeId(fcp, id);
    bool isOldListed = true;
    const unsigned long error = get_error_of([&] {
        require_ias(applet.update_binary(0, content.size, content.data), applet);
        files.ChangeId(files.RequireFile(path), newId);
        isOldListed = false;
        files.Commit();
    });
    // After any other failure of the last step nobody knows which of the two is listed.
    require_ias(error == 0 || isOldListed || error == kScardWriteTooMany, error);
    const uint16_t unlistedId = error == 0 ? old.get_file_id() : newId;
    if (get_error_of([&] { files.SelectDirectory(old.get_directory_id()); }) != 0 || !applet.delete_file(unlistedId))
        LogPrint(LOG_WARNING, "File[0x%.4x] is not listed and can't be deleted (0x%.8lx).\n", unlistedId,
                 applet.get_last_error());
    require_ias(error == 0, error);
}

/// A file that takes several commands to write, or that must change its size, could be lost on the way. So its name
/// goes to a new file. False, and the file as it was, when the card has no room for both. The list in memory may still
/// name the new file then, which is deleted, so it must not be committed any more.
bool ReplaceFile(CMDFileSystem& files, const md_file_path& path, c_ias_fcp& fcp, CByteRun content)
{
    const c_ias_file_info file = files.RequireFile(path);
    const uint16_t deliveredId = get_expected_file_id(file);
    const bool makesWay = deliveredId == file.get_file_id();
    const uint16_t id = deliveredId == kNoFileId || makesWay ? files.List().next_free_file_id() : deliveredId;
    const unsigned long error = get_error_of([&] { MoveToNewFile(files, path, id, fcp, content); });
    if (error == kScardWriteTooMany)
        return false;
    require_ias(error == 0, error);
    if (makesWay && get_error_of([&] { MoveToNewFile(files, path, deliveredId, fcp, content); }) != 0)
        LogPrint(LOG_WARNING, "File (%s) has not got its id 0x%.4x back.\n", path.file, deliveredId);
    return true;
}

/// The card can't resize a file, so the selected one is replaced. It keeps its id and its rules, and stays selected.
void Recreate(const CMDFileSystem& files, const c_ias_file_info& file, c_ias_fcp& fcp, uint16_t size)
{
    c_ias_applet& applet = files.Applet();
    require_ias(fcp.set_u16(kFcpSize, size), kErrorNotEnoughMemory);
    require_ias(applet.delete_file(0), applet);
    files.SelectDirectory(file.get_directory_id());
    require_ias(applet.create_file(fcp), applet);
    LogCreatedSize(size, files.SelectFile(file, fcp));
}

/// Asked before the old file is given up, when its rules have not told. A file that can't be read can't be tried out.
void RequireWritable(c_ias_applet& applet)
{
    CBuffer start;
    if (applet.read_binary(0, 1, start))
        require_ias(applet.update_binary(0, 1, start.GetData()), applet);
}

/// Asked before the old file is given up. A card that doesn't tell its free memory decides for itself.
void RequireRoom(CMDWrapper& wrapper, uint64_t growth)
{
    uint64_t free = 0;
    if (wrapper.GetFreeMemory(&free, false))
        require_ias(growth <= free, kScardWriteTooMany);
    else
        require_ias(wrapper.GetLastError() != kScardCommError, wrapper);
}

} // namespace

bool CMDWrapper::ReadWholeFile(const char* name, const char* directory, const char* file, CBuffer* content,
                               bool decompress)
{
    LogEnter("CMDWrapper::%s(%s,%s,%p)\n", name, OrNull(directory), OrNull(file), static_cast<void*>(content));
    CBuffer unused;
    CBuffer& out = content != nullptr ? *content : unused;
    out.Clear();
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfFile(directory, file); };
    return Run(name, checkArguments, [&] {
        const CMDFileSystem files = OpenFileSystem();
        const c_ias_file_info& entry = files.RequireFile(path);
        const c_ias_file_place place(entry.get_directory_id(), entry.get_file_id());
        const bool isKnown = content != nullptr && !BypassesCacheFile() && Applet().find_file(place, out);
        c_ias_fcp fcp;
        const uint64_t size = isKnown ? out.GetLength() : files.SelectFile(entry, fcp);
        const auto read = [&] {
            require_ias(isKnown || Applet().read_binary(0, size, out), Applet());
            const CBuffer stored = out;
            if (decompress && path.IsCompressed())
                Decompress(path, out);
            else
                LogContent(path, out.GetData(), out.GetLength());
            if (!isKnown && MayEveryoneRead(fcp))
                Applet().learn_file(place, stored);
        };

        CMDNotify notify(m_card);
        const bool isCertificate = IsCertificateFileName(path.directory, path.file);
        if (isCertificate)
            notify.OnFileReadBegin(path.directory, path.file);
        const unsigned long error = size > 0 && content != nullptr ? get_error_of(read) : 0;
        if (error != 0)
            out.Clear();
        if (isCertificate)
            notify.OnFileReadEnd(out.GetData(), out.GetLength(), error);
        require_ias(error == 0, error);
    });
}

bool CMDWrapper::ReadFile(const char* directory, const char* file, CBuffer* content)
{
    return ReadWholeFile(__func__, directory, file, content, true);
}

bool CMDWrapper::ReadStoredFile(const char* directory, const char* file, CBuffer* stored)
{
    return ReadWholeFile(__func__, directory, file, stored, false);
}

bool CMDWrapper::ReadFile(const char* directory, const char* file, void* bytes, uint64_t length)
{
    LogEnter("CMDWrapper::ReadFile(%s,%s,%p,0x%.8lx)\n", OrNull(directory), OrNull(file), bytes, length);
    const auto checkArguments = [&] { require_ias(bytes != nullptr && length > 0, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        CBuffer content;
        require_ias(ReadFile(directory, file, &content), *this);
        require_ias(content.GetLength() >= length, kScardUnexpected);
        memcpy(bytes, content.GetData(), length);
    });
}

bool CMDWrapper::IsPublicFile(const char* directory, const char* file)
{
    LogEnter("CMDWrapper::IsPublicFile(%s,%s)\n", OrNull(directory), OrNull(file));
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfFile(directory, file); };
    return Run(__func__, checkArguments, [&] {
        const CMDFileSystem files = OpenFileSystem();
        c_ias_fcp fcp;
        files.SelectFile(files.RequireFile(path), fcp);
        require_ias(MayEveryoneRead(fcp), kScardSecurityViolation);
    });
}

bool CMDWrapper::CreateFile(const char* directory, const char* file, CByteRun content, unsigned long access)
{
    LogEnter("CMDWrapper::CreateFile(%s,%s,0x%.8lx,0x%.8lx)\n", OrNull(directory), OrNull(file), content.size, access);
    md_file_path path;
    const auto checkArguments = [&] {
        path = md_file_path::OfFile(directory, file);
        require_ias(IsKnownFileAccess(access) && content.data != nullptr && content.size > 0, kScardInvalidParameter);
        require_ias(content.size <= kMaxCardFileSize, kScardWriteTooMany);
    };
    return Run(__func__, checkArguments, [&] {
        c_zlib_pack pack;
        const CByteRun stored = PrepareForWriting(path, content, pack);
        AddFile(path, static_cast<uint16_t>(stored.size), stored.data, access);
    });
}

bool CMDWrapper::WriteFile(const char* directory, const char* file, const void* data, uint64_t length)
{
    LogEnter("CMDWrapper::WriteFile(%s,%s,%p,0x%.8lx)\n", OrNull(directory), OrNull(file), data, length);
    md_file_path path;
    const auto checkArguments = [&] {
        path = md_file_path::OfFile(directory, file);
        require_ias(data != nullptr && length > 0, kScardInvalidParameter);
        require_ias(length <= kMaxCardFileSize, kScardWriteTooMany);
    };
    return Run(__func__, checkArguments, [&] {
        CMDFileSystem files = OpenFileSystem();
        const c_ias_file_info entry = files.RequireFile(path);
        c_ias_fcp fcp;
        const uint16_t size = files.SelectFile(entry, fcp);
        require_ias(fcp.has(kFcpAccessRules), kErrorNotFound);

        c_zlib_pack pack;
        const CByteRun stored = PrepareForWriting(path, {data, length}, pack);

        CMDNotify notify(m_card);
        require_ias(notify.OnFileWriteBegin(path.directory, path.file, stored.data, stored.size), notify);
        RunAndTell(notify, &CMDNotify::OnFileWriteEnd, [&] {
            if (stored.size == size && WriteAtOnce(Applet(), stored))
                return;
            // The new file gets the old one's rules. Whoever they keep out could neither fill nor delete it.
            const bool mayReplace = MayWriteAndDelete(*m_card, fcp);
            if (mayReplace && ReplaceFile(files, path, fcp, stored))
                return;
            if (stored.size > size)
                RequireRoom(*this, stored.size - size);
            files.SelectFile(entry, fcp);
            if (stored.size != size) {
                if (!mayReplace)
                    RequireWritable(Applet());
                Recreate(files, entry, fcp, static_cast<uint16_t>(stored.size));
            }
            require_ias(Applet().update_binary(0, stored.size, stored.data), Applet());
        });
    });
}

bool CMDWrapper::HasRoomToReplaceFile(uint64_t growth)
{
    LogEnter("CMDWrapper::HasRoomToReplaceFile(0x%.8lx)\n", growth);
    return Run(__func__, [&] {
        CBuffer list;
        require_ias(OpenFileSystem().List().encode(0, list), kErrorInvalidData);
        RequireRoom(*this, growth + list.GetLength() + kFileOverhead);
    });
}

bool CMDWrapper::ComputeFileSize(const char* directory, const char* file, const void* data, uint64_t length,
                                 uint64_t* size)
{
    LogEnter("CMDWrapper::ComputeFileSize(%s,%s,%p,0x%.8lx,%p)\n", OrNull(directory), OrNull(file), data, length,
             static_cast<void*>(size));
    return RunWithoutCard(__func__, [&] {
        require_ias(m_card != nullptr, kScardInvalidParameter);
        const md_file_path path = md_file_path::OfFile(directory, file);
        uint64_t stored = 0;
        if (length > 0) {
            require_ias(data != nullptr, kScardInvalidParameter);
            c_zlib_pack pack;
            stored = PrepareForStoring(path, {data, length}, pack).size;
            LogPrint(LOG_INFO, "File (%s) new size : %d (0x%.8lx)\n", path.file, static_cast<int>(stored), stored);
        }
        if (size != nullptr)
            *size = stored;
    });
}
