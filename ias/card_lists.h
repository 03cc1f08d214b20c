/// What the card keeps in lists of its own: its files, its keys, and which key belongs to which container. Also the
/// PINs and environments that have been read from it.
#pragma once

#include "ias/applet_object.h"

#include <map>
#include <string>
#include <vector>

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

/// Bytes of a key's record.
enum e_ias_key_attribute
{
    kKeyReference = 1,
    kKeyAlgorithm = 2,
    kKeyUsage = 3,
    kKeyEnvironment = 4,
    kKeySignEnvironment = 5, // of the signature PIN; 0xFF for none, and absent on older cards
};

// Of a key's algorithm: the kind, and with it the number of its size.
constexpr uint8_t kKeyKindRsa = 0x10;
constexpr uint8_t kKeyKindEcc = 0x20;

// Bits of a key's usage.
constexpr uint8_t kKeyMaySign = 0x01;
constexpr uint8_t kKeyMayDecipher = 0x02;
constexpr uint8_t kKeyNonRepudiation = 0x08;
constexpr uint8_t kKeyMayBeGenerated = 0x10;
constexpr uint8_t kKeyMayBeImported = 0x20;

/// A place for a key on the card: what may come there, and who may use it.
class c_ias_key_info
{
public:
    static constexpr size_t kMaxAttributes = 5;

    c_ias_key_info(const uint8_t* attributes, size_t count);

    /// False when the record has no such byte.
    bool get_byte(int attribute, uint8_t* value) const;
    /// For keys that the signature PIN guards, where there is one.
    bool is_signature_key() const;

private:
    uint8_t m_attributes[kMaxAttributes] = {};
    size_t m_count;
};

/// Fixed when the card is made. A cursor starts at -1; null at the end.
class c_ias_key_info_list
{
public:
    /// The contents of the card's file; false, and the list empty, for anything else.
    bool decode(const CBuffer& content);

    /// 2 for cards that know signature PINs, 1 for older ones, 0 before anything was read.
    uint8_t get_version() const { return m_version; }
    uint32_t get_count() const { return static_cast<uint32_t>(m_entries.size()); }
    const c_ias_key_info* get_at(uint32_t position) const;
    const c_ias_key_info* next(int& cursor) const;
    const c_ias_key_info* find_by_key_reference(uint8_t reference) const;
    /// Codes 16, 32 and 64 stand for all that contain them.
    const c_ias_key_info* find_by_algorithm(int& cursor, uint8_t code) const;
    const c_ias_key_info* find_by_algorithm_and_usage(int& cursor, uint8_t code, uint8_t usage) const;

    /// In bits, of the keys of a kind that may be used so; 0 when there are none. Where all have one size, they also
    /// take smaller keys.
    void key_sizes(uint8_t kind, uint8_t usage, uint32_t* smallest, uint32_t* largest) const;

private:
    uint8_t m_version = 0;
    std::vector<c_ias_key_info> m_entries;
};

// Flags of a container's key. Without any the container has none.
constexpr uint8_t kKeyMapValid = 0x80;
constexpr uint8_t kKeyMapSignature = 0x01;
constexpr uint8_t kKeyMapExchange = 0x02;
constexpr uint8_t kKeyMapRemapped = 0x04; // smaller than its place

/// By the container's index.
struct s_ias_key_map_item
{
    uint8_t key_reference;
    uint8_t flags;
};

/// Copies of PIN objects, by their reference. What is returned is good until the PIN is replaced.
class c_ias_pin_list
{
public:
    /// Null when there is none.
    const c_ias_applet_pin* find(uint8_t reference) const;
    /// Refused when there is a PIN with this reference, or when it has none.
    bool add(const c_ias_applet_pin& pin);
    /// Also adds one that is new.
    bool replace(const c_ias_applet_pin& pin);

private:
    std::map<uint8_t, c_ias_applet_pin> m_pins;
};
