/*
 * Keeps the names and ids of files in memory and turns them into the content of the card's own
 * file and back. Searches walk the entries in their order, and the file searches are built on
 * next(), whose index remembers the position between calls. The encoded form is a header of 4
 * bytes and entries of 12. get_sequence() checks that header against the file's size, and decode()
 * relies on this check.
 */
#include "ias/card/file_info_list.h"

#include "common/bytes/byte_buffer.h"
#include "common/log/log.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint8_t kFormat = 1;
constexpr uint64_t kEntrySize = 4 + c_ias_file_info::kMaxName;
// The whole file must fit a size of 16 bits: (65535 - 4) / 12 gives 5460 entries, or 65524 bytes.
constexpr uint64_t kMaxEntries = (0xFFFF - c_ias_file_info_list::kHeaderSize) / kEntrySize;

// A null name to look for matches an empty one, such as that of the master file.
bool is_same(const char* name, const char* other) { return strcmp(name, other != nullptr ? other : "") == 0; }

} // namespace

// strnlen() stops after 8 characters, so decode() can pass a name that fills its field and has no
// terminating zero.
c_ias_file_info::c_ias_file_info(uint16_t directory_id, uint16_t file_id, const char* name)
    : m_directory_id(directory_id), m_file_id(file_id), m_name(name, name != nullptr ? strnlen(name, kMaxName) : 0)
{}

bool c_ias_file_info_list::add(const c_ias_file_info& entry)
{
    // Only the pair of ids has to be unique. The same file id may occur in two directories, and
    // names may repeat.
    for (const c_ias_file_info& known : m_entries)
        if (known.get_directory_id() == entry.get_directory_id() && known.get_file_id() == entry.get_file_id())
            return false;
    m_entries.push_back(entry);
    return true;
}

bool c_ias_file_info_list::remove(const c_ias_file_info* entry)
{
    // Entries are compared by address: the pointer must come from this list, and a copy with the
    // same ids isn't found.
    for (auto known = m_entries.begin(); known != m_entries.end(); ++known)
        if (&*known == entry) {
            m_entries.erase(known);
            return true;
        }
    return false;
}

bool c_ias_file_info_list::change_file_id(const c_ias_file_info* entry, uint16_t file_id)
{
    for (c_ias_file_info& known : m_entries)
        if (&known == entry) {
            // The new entry copies the name before the assignment replaces the old one.
            known = {known.get_directory_id(), file_id, known.get_name()};
            return true;
        }
    return false;
}

const c_ias_file_info* c_ias_file_info_list::find(const char* directory, const char* file) const
{
    for (const c_ias_file_info& entry : m_entries)
        if (entry.is_directory() && is_same(entry.get_name(), directory)) {
            if (file == nullptr)
                return &entry;
            int index = -1;
            while (const c_ias_file_info* found = find_file_in_dir(index, entry.get_directory_id()))
                if (is_same(found->get_name(), file))
                    return found;
            // The first directory of this name decides; a later one with the same name isn't
            // searched.
            return nullptr;
        }
    return nullptr;
}

const c_ias_file_info* c_ias_file_info_list::find_by_name(const char* name) const
{
    for (const c_ias_file_info& entry : m_entries)
        if (is_same(entry.get_name(), name))
            return &entry;
    return nullptr;
}

const c_ias_file_info* c_ias_file_info_list::next(int& index) const
{
    // The index moves before it is tested: -1 leads to the first entry, and with 3 entries an
    // index of 2 leads to null.
    return ++index < static_cast<int>(m_entries.size()) ? &m_entries[index] : nullptr;
}

const c_ias_file_info* c_ias_file_info_list::find_file_in_dir(int& index, uint16_t directory_id) const
{
    while (const c_ias_file_info* entry = next(index))
        if (!entry->is_directory() && entry->get_directory_id() == directory_id)
            return entry;
    return nullptr;
}

uint32_t c_ias_file_info_list::count_files(const char* directory) const
{
    const c_ias_file_info* entry = find(directory);
    uint32_t count = 0;
    for (int index = -1; entry != nullptr && find_file_in_dir(index, entry->get_directory_id()) != nullptr;)
        ++count;
    return count;
}

uint16_t c_ias_file_info_list::next_free_file_id() const
{
    // One flag for each 16-bit id. Zero is never given out. With just the files of
    // expected_file_table, 1 to 9 are taken and the answer is 0x000A.
    std::vector<bool> used(kNoFileId + 1);
    used[0] = true;
    for (const c_ias_file_info& entry : m_entries)
        used[entry.get_directory_id()] = used[entry.get_file_id()] = true;
    // A directory's entry has marked this one through its file id.
    used[kNoFileId] = false; // the answer when there is no other
    return static_cast<uint16_t>(std::find(used.begin(), used.end(), false) - used.begin());
}

bool c_ias_file_info_list::encode(uint8_t sequence, CBuffer& out) const
{
    if (m_entries.size() > kMaxEntries)
        return false;
    CBuffer content(kFormat, false);
    content.AppendByte(sequence);
    // The count has its high byte first, as get_sequence() reads it. Two entries with sequence 5
    // begin with 01 05 00 02 and make 28 bytes.
    content.AppendUInt16(static_cast<uint16_t>(m_entries.size()), true);
    for (const c_ias_file_info& entry : m_entries) {
        // Short names are filled up with zeros, so that each entry has the same size. The
        // constructor has cut longer ones to fit.
        char name[c_ias_file_info::kMaxName] = {};
        memcpy(name, entry.get_name(), strlen(entry.get_name()));
        content.AppendUInt16(entry.get_directory_id(), true);
        content.AppendUInt16(entry.get_file_id(), true);
        content.Append(name, sizeof name);
    }
    return out.Set(content);
}

int c_ias_file_info_list::get_sequence(const CBuffer& start, uint64_t size)
{
    const uint8_t* bytes = start.GetData();
    // The size is passed separately because the start may be just the header. A count of 2 is
    // accepted only with a size of 28.
    const bool is_list = start.GetLength() >= kHeaderSize && bytes[0] == kFormat &&
                         size == kHeaderSize + kEntrySize * (bytes[2] << 8 | bytes[3]);
    return is_list ? bytes[1] : -1;
}

bool c_ias_file_info_list::decode(const CBuffer& content)
{
    if (get_sequence(content, content.GetLength()) < 0)
        return false;
    m_entries.clear();
    const uint8_t* end = content.GetData() + content.GetLength();
    // The size has been checked against the count, so steps of 12 bytes end exactly at the end.
    for (const uint8_t* entry = content.GetData() + kHeaderSize; entry < end; entry += kEntrySize)
        m_entries.emplace_back(entry[0] << 8 | entry[1], entry[2] << 8 | entry[3],
                               reinterpret_cast<const char*>(entry + 4));
    return true;
}

void c_ias_file_info_list::dump() const
{
    for (const c_ias_file_info& entry : m_entries)
        if (entry.is_directory())
            LogPrint(LOG_INFO, "Dir[0x%.4x] -> [ %s ]\n", entry.get_directory_id(), entry.get_name());
        else
            LogPrint(LOG_INFO, "File[0x%.4x/0x%.4x] -> [ %s ]\n", entry.get_directory_id(), entry.get_file_id(),
                     entry.get_name());
}
