/// The steps that the operations on files and directories share: finding, selecting, creating, listing.
#pragma once

#include "ias/card/ias_card.h"
#include "md/files/file_path.h"

/// The card's files for the length of one operation. The card knows them by ids, and its list of files gives the ids of
/// names. Failures are thrown as c_ias_exception.
class CMDFileSystem
{
public:
    /// Reads the list; with `trustsCacheFile` only when the cache file tells that it has changed. The repair is for a
    /// card that refuses the static keys, without which its list can't be written.
    CMDFileSystem(c_ias_card& card, bool trustsCacheFile, std::function<void()> repairStaticKeys);
    /// Takes back the changes that were not committed, so that the list in memory is the card's again.
    ~CMDFileSystem();

    CMDFileSystem(const CMDFileSystem&) = delete;
    CMDFileSystem& operator=(const CMDFileSystem&) = delete;

    c_ias_applet& Applet() const { return *m_card.get_applet(); }

    // The list. A pointer to an entry is good until the list changes.

    const c_ias_file_info_list& List() const { return *m_card.get_file_info_list(); }
    /// Null when there is none, which is logged.
    const c_ias_file_info* FindDirectory(const char* name) const;
    /// Throws kScardDirNotFound or kScardFileNotFound.
    const c_ias_file_info& RequireFile(const md_file_path& path) const;
    /// From the list, or else from the card; throws kScardDirNotFound.
    uint16_t RequireDirectoryId(const char* name) const;

    [[nodiscard]] bool Add(const c_ias_file_info& entry) { return ChangeList().add(entry); }
    void Remove(const c_ias_file_info* entry) { ChangeList().remove(entry); }
    void ChangeId(const c_ias_file_info& entry, uint16_t id) { ChangeList().change_file_id(&entry, id); }
    /// Writes the list to the card, which leaves the master file selected.
    void Commit();

    // The card. The functions with a result return false for what is not there, and throw for any other failure.

    void SelectMasterFile() const;
    void SelectDirectory(uint16_t id) const;
    [[nodiscard]] bool TrySelectDirectory(const char* name) const;
    /// Throws kScardDirNotFound when it fails.
    void SelectDirectoryByName(const char* name, c_ias_fcp* fcp = nullptr) const;
    [[nodiscard]] bool TrySelectFile(const c_ias_file_info& file, c_ias_fcp* fcp = nullptr) const;
    /// Returns its size, which `fcp` holds too.
    uint16_t SelectFile(const c_ias_file_info& file, c_ias_fcp& fcp) const;
    /// Whether a selection has found what it asked for.
    [[nodiscard]] bool IsFound(bool selected) const;

    /// Creates a file or directory in the selected directory and returns its id: the one given, unless the card has
    /// something of that id which the list lacks.
    uint16_t CreateWithFreeId(c_ias_fcp& fcp, uint16_t id) const;

private:
    c_ias_file_info_list& ChangeList();

    c_ias_card& m_card;
    const std::function<void()> m_repairStaticKeys;
    std::optional<c_ias_file_info_list> m_committed; // while the list has been changed
};

/// How large a file was asked for, and how large the card has made it.
void LogCreatedSize(uint64_t expected, uint64_t created);
