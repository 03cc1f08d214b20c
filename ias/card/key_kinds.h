/// The kinds of keys that a card can hold: their algorithm codes and their sizes.
#pragma once

#include <cstdint>
#include <iterator>

// Of a key's algorithm: the kind, and with it the number of its size.
constexpr uint8_t kKeyKindRsa = 0x10;
constexpr uint8_t kKeyKindEcc = 0x20;

struct s_ias_key_kind
{
    uint8_t algorithm;
    uint32_t bits;

    constexpr uint8_t get_family() const { return algorithm & (kKeyKindRsa | kKeyKindEcc); }
    /// Of the modulus, or of one coordinate.
    constexpr uint32_t get_bytes() const { return (bits + 7) / 8; }
    /// An EC signature is r and s.
    constexpr uint32_t get_signature_length() const
    {
        return get_family() == kKeyKindEcc ? 2 * get_bytes() : get_bytes();
    }
    /// Of the modulus, or of an uncompressed point.
    constexpr uint32_t get_public_length() const { return get_signature_length() + (get_family() == kKeyKindEcc); }
};

/// Callers count keys by the position in this table, from 1 on. In each family the largest comes last.
inline constexpr s_ias_key_kind kKeyKinds[] = {
    {0x11, 1024}, {0x12, 1536}, {0x13, 2048}, {0x14, 3072}, {0x15, 4096},
    {0x21, 224},  {0x22, 256},  {0x23, 384},  {0x24, 512},  {0x25, 521},
};

// Where no kind fits, these give one whose algorithm and size are 0.

/// The last that fits.
template <typename Test>
constexpr s_ias_key_kind find_key_kind(const Test& fits)
{
    s_ias_key_kind found{};
    for (const s_ias_key_kind& kind : kKeyKinds)
        if (fits(kind))
            found = kind;
    return found;
}

constexpr s_ias_key_kind key_kind_by_number(uint64_t number)
{
    return number >= 1 && number <= std::size(kKeyKinds) ? kKeyKinds[number - 1] : s_ias_key_kind{};
}

constexpr s_ias_key_kind key_kind_by_algorithm(uint8_t algorithm)
{
    return find_key_kind([=](const s_ias_key_kind& kind) { return kind.algorithm == algorithm; });
}

constexpr s_ias_key_kind key_kind_by_bits(uint64_t family, uint64_t bits)
{
    return find_key_kind([=](const s_ias_key_kind& kind) { return kind.get_family() == family && kind.bits == bits; });
}

constexpr s_ias_key_kind key_kind_by_public_length(uint64_t family, uint64_t length)
{
    return find_key_kind(
        [=](const s_ias_key_kind& kind) { return kind.get_family() == family && kind.get_public_length() == length; });
}

constexpr s_ias_key_kind largest_key_kind(uint64_t family)
{
    return find_key_kind([=](const s_ias_key_kind& kind) { return kind.get_family() == family; });
}
