/// How the card wrapper reads and writes the content of files.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/files/file_system.h"
#include "md/files/zlib_pack.h"
#include "md/notified_step.h"
#include "md/refusal.h"

namespace {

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
    require(pack.compress(content.data, content.size), kScardUnexpected);
    return {pack.get_data(), pack.get_size()};
}

/// The card can't resize a file, so the selected one is replaced. It keeps its id and its rules, and stays selected.
void Recreate(const CMDFileSystem& files, const c_ias_file_info& file, c_ias_fcp& fcp, uint16_t size)
{
    c_ias_applet& applet = files.Applet();
    require(fcp.set_u16(kFcpSize, size), kErrorNotEnoughMemory);
    require(applet.delete_file(0), applet);
    files.SelectDirectory(file.get_directory_id());
    require(applet.create_file(fcp), applet);
    LogCreatedSize(size, files.SelectFile(file, fcp));
}

/// Asked before the old file is given up. A card that doesn't tell its free memory decides for itself.
void RequireRoom(CMDWrapper& wrapper, uint64_t growth)
{
    uint64_t free = 0;
    if (wrapper.GetFreeMemory(&free, false))
        require(growth <= free, kScardWriteTooMany);
    else
        require(wrapper.GetLastError() != kScardCommError, wrapper);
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
    const auto readSelected = [&](uint16_t size) {
        require(Applet().read_binary(0, size, out), Applet());
        if (decompress && path.IsCompressed())
            Decompress(path, out);
        else
            LogContent(path, out.GetData(), out.GetLength());
    };
    return Run(name, checkArguments, [&] {
        const CMDFileSystem files = OpenFileSystem();
        c_ias_fcp fcp;
        const uint16_t size = files.SelectFile(files.RequireFile(path), fcp);

        CMDNotify notify(m_card);
        const bool isCertificate = IsCertificateFileName(path.directory, path.file);
        if (isCertificate)
            notify.OnFileReadBegin(path.directory, path.file);
        const unsigned long error = size > 0 && content != nullptr ? get_error_of([&] { readSelected(size); }) : 0;
        if (error != 0)
            out.Clear();
        if (isCertificate)
            notify.OnFileReadEnd(out.GetData(), out.GetLength(), error);
        require(error == 0, error);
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
    const auto checkArguments = [&] { require(bytes != nullptr && length > 0, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        CBuffer content;
        require(ReadFile(directory, file, &content), *this);
        require(content.GetLength() >= length, kScardUnexpected);
        memcpy(bytes, content.GetData(), length);
    });
}

bool CMDWrapper::WriteFile(const char* directory, const char* file, const void* data, uint64_t length)
{
    LogEnter("CMDWrapper::WriteFile(%s,%s,%p,0x%.8lx)\n", OrNull(directory), OrNull(file), data, length);
    md_file_path path;
    const auto checkArguments = [&] {
        path = md_file_path::OfFile(directory, file);
        require(data != nullptr && length > 0, kScardInvalidParameter);
        require(length <= kMaxCardFileSize, kScardWriteTooMany);
    };
    return Run(__func__, checkArguments, [&] {
        const CMDFileSystem files = OpenFileSystem();
        const c_ias_file_info& entry = files.RequireFile(path);
        c_ias_fcp fcp;
        const uint16_t size = files.SelectFile(entry, fcp);
        require(fcp.has(kFcpAccessRules), kErrorNotFound);

        c_zlib_pack pack;
        const CByteRun stored = PrepareForStoring(path, {data, length}, pack);
        LogContent(path, data, length);
        if (path.IsCompressed()) {
            LogPrint(LOG_DATA, "Compressed file (%s) :\n", path.file);
            LogBytes(path, stored.data, stored.size);
        }
        require(stored.size <= kMaxCardFileSize, kScardWriteTooMany); // random bytes grow in compression
        if (stored.size > size)
            RequireRoom(*this, stored.size - size);

        CMDNotify notify(m_card);
        require(notify.OnFileWriteBegin(path.directory, path.file, stored.data, stored.size), notify);
        if (stored.size != size)
            Recreate(files, entry, fcp, static_cast<uint16_t>(stored.size));
        RunAndTell(notify, &CMDNotify::OnFileWriteEnd,
                   [&] { require(Applet().update_binary(0, stored.size, stored.data), Applet()); });
    });
}

bool CMDWrapper::ComputeFileSize(const char* directory, const char* file, const void* data, uint64_t length,
                                 uint64_t* size)
{
    LogEnter("CMDWrapper::ComputeFileSize(%s,%s,%p,0x%.8lx,%p)\n", OrNull(directory), OrNull(file), data, length,
             static_cast<void*>(size));
    return RunWithoutCard(__func__, [&] {
        require(m_card != nullptr, kScardInvalidParameter);
        const md_file_path path = md_file_path::OfFile(directory, file);
        uint64_t stored = 0;
        if (length > 0) {
            require(data != nullptr, kScardInvalidParameter);
            c_zlib_pack pack;
            stored = PrepareForStoring(path, {data, length}, pack).size;
            LogPrint(LOG_INFO, "File (%s) new size : %d (0x%.8lx)\n", path.file, static_cast<int>(stored), stored);
        }
        if (size != nullptr)
            *size = stored;
    });
}
