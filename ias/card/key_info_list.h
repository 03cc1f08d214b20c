/// The card's places for keys, and which of them belongs to which container.
#pragma once

#include "ias/card/key_kinds.h"

#include <cstddef>
#include <cstdint>
#include <vector>

class CBuffer;

/// Bytes of a key's record.
enum e_ias_key_attribute
{
    kKeyReference = 1,
    kKeyAlgorithm = 2,
    kKeyUsage = 3,
    kKeyEnvironment = 4,
    kKeySignEnvironment = 5, // of the signature PIN; 0xFF for none, and absent on older cards
};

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
