/// The card wrapper's operations on directories.
#include "common/log/log.h"
#include "ias/card/root_files.h"
#include "md/card_wrapper.h"
#include "md/files/access_rules.h"
#include "md/files/file_system.h"
#include "md/refusal.h"

namespace {

bool ExistsOnCard(const CMDFileSystem& files, const c_ias_file_info& entry)
{
    CBuffer path;
    if (entry.is_directory() || entry.get_directory_id() != get_expected_file_id(kLayoutMasterFile))
        path.AppendUInt16(entry.get_directory_id(), true);
    if (!entry.is_directory())
        path.AppendUInt16(entry.get_file_id(), true);
    return files.IsFound(files.Applet().select_file_path(path.GetData(), path.GetLength()));
}

/// An interrupted creation or deletion leaves a directory that the list lacks, and whose files could never be read.
void ListIfUnlisted(CMDFileSystem& files, const char* name)
{
    if (files.List().find(name) != nullptr)
        return;
    files.SelectMasterFile();
    require_ias(files.Add({files.RequireDirectoryId(name), kNoFileId, name}), kScardUnexpected);
    files.Commit();
}

/// No directory and no file has the name. An entry that the card no longer has anything for is dropped. Leaves the
/// master file selected.
void RequireUnusedName(CMDFileSystem& files, const char* name)
{
    files.SelectMasterFile();
    if (files.TrySelectDirectory(name)) {
        ListIfUnlisted(files, name);
        Refuse(kErrorFileExists, "Directory [%s] exist\n", name);
    }
    files.SelectMasterFile();
    if (const c_ias_file_info* entry = files.List().find_by_name(name)) {
        LogPrint(LOG_WARNING, "Directory [%s] name is not unique in file list.\n", name);
        require_ias(!ExistsOnCard(files, *entry), kErrorFileExists);
        files.Remove(entry);
        files.SelectMasterFile();
    }
}

uint16_t ChooseDirectoryId(CMDFileSystem& files, const char* name)
{
    uint16_t id = files.List().next_free_file_id();
    if (const c_ias_file_info* entry = files.List().find(name)) {
        LogPrint(LOG_WARNING, "Directory [%s] exist in file list.\n", name);
        id = entry->get_directory_id();
        files.Remove(entry);
    }
    LogPrint(LOG_INFO, "Directory [%s] id : 0x%.4x\n", name, id);
    return id;
}

void AppendFileNames(const c_ias_file_info_list& list, uint16_t directoryId, CBuffer& names)
{
    bool hasFiles = false;
    int cursor = -1;
    while (const c_ias_file_info* file = list.find_file_in_dir(cursor, directoryId)) {
        hasFiles = true;
        const char* name = file->get_name();
        if (name[0] == 0) // one of the card's own
            continue;
        require_ias(names.Append(name, strlen(name) + 1), kErrorNotEnoughMemory);
        LogPrint(LOG_INFO, "   File(0x%.4x) -> '%s'.\n", file->get_file_id(), name);
    }
    require_ias(!hasFiles || names.AppendByte(0), kErrorNotEnoughMemory);
}

} // namespace

bool CMDWrapper::CreateDirectory(const char* name, unsigned long role)
{
    LogEnter("CMDWrapper::CreateDirectory(%s,0x%.8lx)\n", OrNull(name), role);
    md_file_path path;
    const auto checkArguments = [&] {
        require_ias(role == MD_DIRECTORY_USER || role == MD_DIRECTORY_ADMIN, kScardInvalidParameter);
        path = md_file_path::OfDirectory(name);
    };
    return Run(__func__, checkArguments, [&] {
        CMDFileSystem files = OpenFileSystem();
        RequireUnusedName(files, path.directory);
        const uint16_t wantedId = ChooseDirectoryId(files, path.directory);

        c_ias_amb_df rules;
        c_ias_fcp_df fcp;
        require_ias(BuildDirectoryAccess(*m_card, role, rules), kScardUnexpected);
        SetAccessRules(fcp, rules);
        require_ias(fcp.set_byte(kFcpDescriptor, kDescriptorDirectory) &&
                        fcp.set_bytes(kFcpName, path.directory, c_ias_file_info::kMaxName),
                    kScardUnexpected);
        const uint16_t id = files.CreateWithFreeId(fcp, wantedId);

        require_ias(files.Add({id, kNoFileId, path.directory}), kScardUnexpected);
        files.Commit();
    });
}

bool CMDWrapper::DeleteDirectory(const char* name)
{
    LogEnter("CMDWrapper::DeleteDirectory(%s)\n", OrNull(name));
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfDirectory(name); };
    return Run(__func__, checkArguments, [&] {
        CMDFileSystem files = OpenFileSystem();
        const c_ias_file_info* entry = files.FindDirectory(path.directory);
        files.SelectMasterFile();
        if (!files.TrySelectDirectory(path.directory))
            Refuse(kScardDirNotFound, "Directory [%s] not exist\n", path.directory);
        require_ias(files.List().count_files(path.directory) == 0, kErrorDirNotEmpty);
        // The entry goes first: a directory that only the card knows is found again, one that only the list knows not.
        if (entry != nullptr) {
            files.Remove(entry);
            files.Commit();
        }
        const unsigned long error = get_error_of([&] {
            files.SelectDirectoryByName(path.directory);
            require_ias(Applet().delete_file(0), Applet());
        });
        if (error != 0)
            (void)get_error_of([&] { ListIfUnlisted(files, path.directory); });
        require_ias(error == 0, error);
    });
}

bool CMDWrapper::ExistDirectory(const char* name)
{
    LogEnter("CMDWrapper::ExistDirectory(%s)\n", OrNull(name));
    md_file_path path;
    const auto checkArguments = [&] { path = md_file_path::OfDirectory(name); };
    return Run(__func__, checkArguments,
               [&] { require_ias(OpenFileSystem().FindDirectory(path.directory) != nullptr, kScardDirNotFound); });
}

bool CMDWrapper::EnumFiles(const char* directory, CBuffer* names)
{
    LogEnter("CMDWrapper::EnumFiles(%s,%p)\n", OrNull(directory), static_cast<void*>(names));
    if (names != nullptr)
        names->Clear();
    card_file_name field;
    const auto checkArguments = [&] {
        if (const unsigned long error = get_error_of([&] { CheckName(directory, field); }))
            Refuse(error, "Invalid parameter [pszDirectoryName=%s].\n", OrNull(directory));
        if (names == nullptr)
            Refuse(kScardInvalidParameter, "Invalid parameter [pData=%p].\n", static_cast<void*>(names));
    };
    return Run(__func__, checkArguments, [&] {
        const CMDFileSystem files = OpenFileSystem();
        const uint16_t id = files.RequireDirectoryId(field);
        LogPrint(LOG_INFO, "Dir(0x%.4x) -> '%s'.\n", id, field);
        AppendFileNames(files.List(), id, *names);
    });
}
