/// The names and ids of the card's files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

class CBuffer;

/// In place of a file id: of a directory, or of nothing.
constexpr uint16_t kNoFileId = 0xFFFF;

/// A file, or with kNoFileId a directory, and the name that it goes by.
class c_ias_file_info
{
public:
    static constexpr size_t kMaxName = 8;

    /// A null name counts as an empty one; a longer one is cut.
    c_ias_file_info(uint16_t directory_id, uint16_t file_id, const char* name);

    /// Of the directory itself, or of the one that holds the file.
    uint16_t get_directory_id() const { return m_directory_id; }
    uint16_t get_file_id() const { return m_file_id; }
    const char* get_name() const { return m_name.c_str(); }
    bool is_directory() const { return m_file_id == kNoFileId; }

private:
    uint16_t m_directory_id;
    uint16_t m_file_id;
    std::string m_name;
};

/// Entries are found by position or by name. What is returned is good until the list changes.
class c_ias_file_info_list
{
public:
    /// Refused when there is an entry with these ids.
    bool add(const c_ias_file_info& entry);
    bool remove(const c_ias_file_info* entry);
    /// The file's name stands for another file from then on. The entry keeps its place.
    bool change_file_id(const c_ias_file_info* entry, uint16_t file_id);

    /// The directory's entry, or that of a file in it. The master file goes by an empty name.
    const c_ias_file_info* find(const char* directory, const char* file = nullptr) const;
    /// The first entry of either kind.
    const c_ias_file_info* find_by_name(const char* name) const;
    // Start with an index of -1; null at the end.
    const c_ias_file_info* next(int& index) const;
    const c_ias_file_info* find_file_in_dir(int& index, uint16_t directory_id) const;

    uint32_t get_count() const { return static_cast<uint32_t>(m_entries.size()); }
    uint32_t count_files(const char* directory) const;
    /// The lowest id that names neither a directory nor a file; kNoFileId when all do.
    uint16_t next_free_file_id() const;

    // The card's file. Its header comes first and is written last; the sequence number grows with each file.
    static constexpr uint64_t kHeaderSize = 4;
    bool encode(uint8_t sequence, CBuffer& out) const;
    /// False, and the list unchanged, for anything else.
    bool decode(const CBuffer& content);
    /// Of a file of this size that begins so; -1 when it is no complete list.
    static int get_sequence(const CBuffer& start, uint64_t size);

    void dump() const;

private:
    std::vector<c_ias_file_info> m_entries;
};
