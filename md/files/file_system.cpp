#include "md/files/file_system.h"

#include "common/log/log.h"
#include "ias/card/root_files.h"
#include "md/card_wrapper.h"
#include "md/refusal.h"

namespace {

constexpr uint16_t kStatusFileExists = 0x6A89;
/// Each unlisted file is left from one interrupted operation. A card that refuses more ids than this refuses all.
constexpr int kMaxUnlistedFiles = 256;

bool IsMasterFile(uint16_t id) { return id == get_expected_file_id(kLayoutMasterFile); }

/// The card knows a directory by its name with zeros behind it.
bool SelectByName(c_ias_applet& applet, const char* name, c_ias_fcp* fcp)
{
    char field[c_ias_file_info::kMaxName] = {};
    memcpy(field, name, strnlen(name, sizeof field));
    return applet.select_file_name(field, sizeof field, fcp);
}

} // namespace

CMDFileSystem CMDWrapper::OpenFileSystem()
{
    return {*m_card, !BypassesCacheFile(), [this] { PrepareSecureChannel(nullptr); }};
}

CMDFileSystem::CMDFileSystem(c_ias_card& card, bool trustsCacheFile, std::function<void()> repairStaticKeys)
    : m_card(card), m_repairStaticKeys(std::move(repairStaticKeys))
{
    require_ias(card.file_list_read(trustsCacheFile), card);
}

CMDFileSystem::~CMDFileSystem()
{
    if (m_committed)
        *m_card.get_file_info_list() = std::move(*m_committed);
}

c_ias_file_info_list& CMDFileSystem::ChangeList()
{
    if (!m_committed)
        m_committed = List();
    return *m_card.get_file_info_list();
}

void CMDFileSystem::Commit()
{
    if (!m_card.file_info_prepare()) {
        require_ias(m_card.get_last_error() == kScardWrongChv, m_card);
        m_repairStaticKeys();
        require_ias(m_card.file_info_prepare(), m_card);
    }
    m_committed.reset();
}

const c_ias_file_info* CMDFileSystem::FindDirectory(const char* name) const
{
    const c_ias_file_info* entry = List().find(name);
    if (entry == nullptr)
        LogPrint(LOG_ERROR, "Can not resolve dir[%s] to id.\n", name);
    return entry;
}

const c_ias_file_info& CMDFileSystem::RequireFile(const md_file_path& path) const
{
    require_ias(path.IsInRoot() || FindDirectory(path.directory) != nullptr, kScardDirNotFound);
    const c_ias_file_info* entry = List().find(path.directory, path.file);
    if (entry == nullptr)
        Refuse(kScardFileNotFound, "Can not resolve file[%s/%s] to id.\n", path.directory, path.file);
    return *entry;
}

uint16_t CMDFileSystem::RequireDirectoryId(const char* name) const
{
    if (const c_ias_file_info* entry = FindDirectory(name))
        return entry->get_directory_id();
    c_ias_fcp fcp;
    uint16_t id = 0;
    SelectDirectoryByName(name, &fcp);
    require_ias(fcp.get_u16(kFcpIdentifier, &id), kErrorNotFound);
    return id;
}

bool CMDFileSystem::IsFound(bool selected) const
{
    require_ias(selected || Applet().get_last_error() == kScardFileNotFound, Applet());
    return selected;
}

void CMDFileSystem::SelectMasterFile() const { select_master_file(Applet()); }

void CMDFileSystem::SelectDirectory(uint16_t id) const
{
    SelectMasterFile();
    require_ias(IsMasterFile(id) || Applet().select_file(id), Applet());
}

bool CMDFileSystem::TrySelectDirectory(const char* name) const
{
    return IsFound(SelectByName(Applet(), name, nullptr));
}

void CMDFileSystem::SelectDirectoryByName(const char* name, c_ias_fcp* fcp) const
{
    if (!SelectByName(Applet(), name, fcp))
        Refuse(kScardDirNotFound, "Can not find dir[%s] on card.\n", name);
}

bool CMDFileSystem::TrySelectFile(const c_ias_file_info& file, c_ias_fcp* fcp) const
{
    return IsFound(Applet().select_file_in(file.get_directory_id(), file.get_file_id(), fcp));
}

uint16_t CMDFileSystem::SelectFile(const c_ias_file_info& file, c_ias_fcp& fcp) const
{
    uint16_t size = 0;
    require_ias(TrySelectFile(file, &fcp), kScardFileNotFound);
    require_ias(fcp.get_u16(kFcpSize, &size), kErrorNotFound);
    return size;
}

uint16_t CMDFileSystem::CreateWithFreeId(c_ias_fcp& fcp, uint16_t id) const
{
    c_ias_file_info_list taken = List();
    for (int refusals = 0;; ++refusals) {
        require_ias(fcp.set_u16(kFcpIdentifier, id), kErrorNotEnoughMemory);
        if (Applet().create_file(fcp))
            return id;
        require_ias(Applet().get_last_sw() == kStatusFileExists && refusals < kMaxUnlistedFiles, Applet());
        LogPrint(LOG_WARNING, "File id 0x%.4x is in use, but not in the file list.\n", id);
        taken.add({id, kNoFileId, nullptr});
        id = taken.next_free_file_id();
    }
}

void LogCreatedSize(uint64_t expected, uint64_t created)
{
    LogPrint(LOG_INFO, "Expected size : (0x%.4lx)\n", expected);
    LogPrint(LOG_INFO, "Created size  : (0x%.4lx)\n", created);
}
