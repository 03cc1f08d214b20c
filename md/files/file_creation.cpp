/// How the card wrapper creates and deletes files. Each is two changes, of the card and of its list, and the card may
/// be pulled between them: so a file can be unlisted, and an entry can be without its file.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/files/access_rules.h"
#include "md/files/file_system.h"
#include "md/notified_step.h"

namespace {

/// Makes the file on the card, and knows whether it is there.
class CNewFile
{
public:
    CNewFile(const CMDFileSystem& files, CMDNotify& notify, const md_file_path& path, uint16_t directoryId)
        : m_files(files), m_notify(notify), m_path(path), m_directoryId(directoryId)
    {}

    c_ias_file_info GetEntry() const { return {m_directoryId, m_id, m_path.file}; }

    /// Leaves the new file selected.
    void Create(c_ias_fcp& fcp, uint16_t size)
    {
        m_files.SelectDirectory(m_directoryId);
        require_ias(m_notify.OnFileCreateBegin(m_path.directory, m_path.file, 0), m_notify);
        RunAndTell(m_notify, &CMDNotify::OnFileCreateEnd, [&] {
            m_id = m_files.CreateWithFreeId(fcp, m_files.List().next_free_file_id());
            m_exists = true;
            c_ias_fcp created;
            const uint16_t createdSize = m_files.SelectFile(GetEntry(), created);
            LogCreatedSize(size, createdSize);
            if (createdSize != size)
                CreateAgain(fcp);
        });
    }

    /// After a failure. That the card refuses it is only logged.
    void Undo()
    {
        if (!m_exists)
            return;
        require_ias(m_notify.OnFileDeleteBegin(m_path.directory, m_path.file, nullptr, 0), m_notify);
        const unsigned long error = get_error_of([&] {
            m_files.SelectDirectory(m_directoryId);
            require_ias(m_files.Applet().delete_file(m_id), m_files.Applet());
        });
        if (error != 0)
            LogPrint(LOG_ERROR, "File [%s/%s], id(0x%.4x) not deleted.\n", m_path.directory, m_path.file, m_id);
        m_notify.OnFileDeleteEnd(error);
    }

private:
    void CreateAgain(const c_ias_fcp& fcp)
    {
        c_ias_applet& applet = m_files.Applet();
        require_ias(applet.delete_file(0), applet);
        m_exists = false;
        m_files.SelectDirectory(m_directoryId);
        require_ias(applet.create_file(fcp), applet);
        m_exists = true;
    }

    const CMDFileSystem& m_files;
    CMDNotify& m_notify;
    const md_file_path& m_path;
    const uint16_t m_directoryId;
    uint16_t m_id = kNoFileId;
    bool m_exists = false;
};

/// Files in the root and directories share their names.
void RequireNoSuchDirectory(CMDFileSystem& files, const char* name)
{
    if (const c_ias_file_info* entry = files.List().find(name)) {
        LogPrint(LOG_INFO, "Dir [%s] resolved.\n", name);
        require_ias(!files.TrySelectDirectory(name), kErrorFileExists);
        files.Remove(entry);
    }
}

/// A directory that only the card knows is listed too: without its entry the new file could never be found.
uint16_t ProvideDirectory(CMDFileSystem& files, const char* name)
{
    const uint16_t id = files.RequireDirectoryId(name);
    require_ias(files.List().find(name) != nullptr || files.Add({id, kNoFileId, name}), kErrorNotEnoughMemory);
    return id;
}

void RequireNoSuchFile(CMDFileSystem& files, const md_file_path& path)
{
    const c_ias_file_info* entry = files.List().find(path.directory, path.file);
    if (entry == nullptr)
        return;
    LogPrint(LOG_INFO, "File [%s/%s] resolved.\n", path.directory, path.file);
    if (path.IsInRoot())
        files.SelectMasterFile();
    else
        files.SelectDirectoryByName(path.directory);
    require_ias(!files.IsFound(files.Applet().select_file(entry->get_file_id())), kErrorFileExists);
    files.Remove(entry);
}

void DescribeFile(c_ias_card& card, uint16_t size, unsigned long access, c_ias_fcp_ef& fcp)
{
    c_ias_amb_ef rules;
    require_ias(BuildFileAccess(card, access, rules), kScardUnexpected);
    SetAccessRules(fcp, rules);
    require_ias(fcp.set_byte(kFcpDescriptor, kDescriptorFile) && fcp.set_u16(kFcpSize, size) &&
                    fcp.set_byte(kFcpLifeCycle, kLifeCycleActive),
                kErrorNotEnoughMemory);
}

} // namespace

bool CMDWrapper::CreateFile(const char* directory, const char* file, uint64_t size, unsigned long access)
{
    LogEnter("CMDWrapper::CreateFile(%s,%s,0x%.8lx,0x%.8lx)\n", OrNull(directory), OrNull(file), size, access);
    md_file_path path;
    const auto checkArguments = [&] {
        path = md_file_path::OfFile(directory, file);
        require_ias(IsKnownFileAccess(access) && size <= kMaxCardFileSize, kScardInvalidParameter);
    };
    return Run(__func__, checkArguments, [&] { AddFile(path, static_cast<uint16_t>(size), nullptr, access); });
}

void CMDWrapper::AddFile(const md_file_path& path, uint16_t size, const void* content, unsigned long access)
{
    RequireFileCreator(Applet(), access);
    CMDFileSystem files = OpenFileSystem();
    if (path.IsInRoot())
        RequireNoSuchDirectory(files, path.file);
    const uint16_t directoryId = ProvideDirectory(files, path.directory);
    RequireNoSuchFile(files, path);
    c_ias_fcp_ef fcp;
    DescribeFile(*m_card, size, access, fcp);

    CMDNotify notify(m_card);
    CNewFile newFile(files, notify, path, directoryId);
    try {
        newFile.Create(fcp, size);
        if (content != nullptr) {
            require_ias(notify.OnFileWriteBegin(path.directory, path.file, content, size), notify);
            RunAndTell(notify, &CMDNotify::OnFileWriteEnd,
                       [&] { require_ias(Applet().update_binary(0, size, content), Applet()); });
        }
        require_ias(files.Add(newFile.GetEntry()), kErrorNotEnoughMemory);
        files.Commit();
    } catch (const c_ias_exception&) {
        newFile.Undo();
        throw;
    }
}

bool CMDWrapper::DeleteFile(const char* directory, const char* file)
{
    LogEnter("CMDWrapper::DeleteFile(%s,%s)\n", OrNull(directory), OrNull(file));
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfFile(directory, file); };
    return Run(__func__, checkArguments, [&] {
        CMDFileSystem files = OpenFileSystem();
        require_ias(files.FindDirectory(path.directory) != nullptr, kScardDirNotFound);
        const c_ias_file_info& entry = files.RequireFile(path);
        if (files.TrySelectFile(entry)) { // else only its entry is left to delete
            CMDNotify notify(m_card);
            require_ias(notify.OnFileDeleteBegin(path.directory, path.file, nullptr, 0), notify);
            RunAndTell(notify, &CMDNotify::OnFileDeleteEnd, [&] { require_ias(Applet().delete_file(0), Applet()); });
        }
        files.Remove(&entry);
        files.Commit();
    });
}

bool CMDWrapper::ExistFile(const char* directory, const char* file)
{
    LogEnter("CMDWrapper::ExistFile(%s,%s)\n", OrNull(directory), OrNull(file));
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfFile(directory, file); };
    return Run(__func__, checkArguments, [&] { OpenFileSystem().RequireFile(path); });
}
